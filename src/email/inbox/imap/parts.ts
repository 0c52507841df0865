// Decides which parts of a mail are worth reading: its texts, and the report of a bounce. Never attachments;
// of a returned mail, only the header.

import type { MessageStructureObject } from 'imapflow';
import { type Part, READ_TYPES } from '../reader.ts';

export interface ListedPart extends Part {
  /** The part's number in the mail. */
  part: string;
  size: number;
}

export function partsToRead(node: MessageStructureObject): ListedPart[] {
  const { type, part = '1', parameters = {}, dispositionParameters = {} } = node;
  if (type === 'message/rfc822') return [{ part: `${part}.HEADER`, type: 'text/rfc822-headers', size: 0 }];
  if (node.disposition === 'attachment' || dispositionParameters.filename || parameters.name) return [];
  const { size = 0, encoding } = node;
  const own = READ_TYPES.includes(type)
    ? [{ part, type, size, encoding, charset: parameters.charset ?? 'utf-8' }]
    : [];
  return [...own, ...(node.childNodes ?? []).flatMap(partsToRead)];
}
