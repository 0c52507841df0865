// Reads a message as the Gmail API describes it.

import { parseDeliveryStatus, returnedMessageId } from '../inbox/delivery-report.ts';
import type { InboundMessage } from '../inbox/message.ts';
import {
  AUTOMATIC_HEADERS,
  firstAddress,
  MAX_PART,
  MAX_PARTS,
  READ_TYPES,
  textOfHtml,
} from '../inbox/reader.ts';

export interface GmailMessage {
  id: string;
  threadId?: string;
  labelIds?: string[];
  payload?: GmailPart;
}

export interface GmailPart {
  mimeType?: string;
  filename?: string;
  headers?: { name: string; value: string }[];
  body?: GmailBody;
  parts?: GmailPart[];
}

/**
 * `data` is base64url. Without it, the text must be loaded by its `attachmentId`, which is common in bounces.
 */
interface GmailBody {
  size?: number;
  data?: string;
  attachmentId?: string;
}

/**
 * Expects the bodies from `missingBodies` to be filled in beforehand. After a metadata read, only
 * the fields taken from headers are meaningful.
 */
export async function normalize({ id, payload = {} }: GmailMessage): Promise<InboundMessage> {
  // Header names are matched in lower case. If a header occurs twice, the last value wins.
  const headers = new Map((payload.headers ?? []).map(({ name, value }) => [name.toLowerCase(), value]));
  const message: InboundMessage = {
    providerId: id,
    from: firstAddress(headers.get('from')),
    references: [headers.get('references') ?? ''],
    inReplyTo: headers.get('in-reply-to'),
    messageId: headers.get('message-id'),
    autoSubmitted: AUTOMATIC_HEADERS.map((name) => headers.get(name)).find(Boolean),
    precedence: headers.get('precedence'),
    listUnsubscribe: headers.get('list-unsubscribe'),
    subject: headers.get('subject') ?? '',
    date: headers.get('date'),
    text: '',
    dsn: [],
    isReport: /multipart\/report/i.test(headers.get('content-type') ?? ''),
  };
  let html = '';
  // Collects header lines of the returned mail, in the form that `returnedMessageId` parses after
  // the walk.
  let returned = '';

  const read = (part: GmailPart): void => {
    const { mimeType, body, parts = [] } = part;
    if (mimeType === 'message/rfc822') {
      // The ID may be in the headers of the nested mail or of the part that wraps it. Returning
      // afterwards keeps the nested mail's text out of `message.text`, where it would pass for the
      // sender's words.
      const returnedId = headerOf(parts[0], 'message-id') ?? headerOf(part, 'message-id');
      if (returnedId) returned += `Message-ID: ${returnedId}\n`;
      return;
    }
    if (part.filename) return;
    // Text without `data` may have a size of 0 at most: an empty part is read as '', but one of
    // size 500 that was never loaded marks the mail.
    const isText = mimeType === 'text/plain' || mimeType === 'text/html';
    // The text is too long to be read here and could say anything. Marked as automatic, the mail is left to
    // the user.
    if (isText && (body?.size ?? 0) > (body?.data ? MAX_PART : 0)) message.autoSubmitted = 'auto-generated';
    else {
      const text = Buffer.from(body?.data ?? '', 'base64url').toString();
      if (mimeType === 'text/plain') message.text += text;
      if (mimeType === 'text/html') html += text;
      if (mimeType === 'message/delivery-status') message.dsn.push(...parseDeliveryStatus(text));
      if (mimeType === 'text/rfc822-headers') returned += `${text}\n`;
    }
    parts.forEach(read);
  };
  read(payload);

  if (!message.text.trim() && html) message.text = await textOfHtml(html);
  // Must follow the whole walk, since the returned mail can come after the status part. An ID that
  // the report states itself is kept.
  for (const report of message.dsn) report.originalMessageId ??= returnedMessageId(returned);
  return message;
}

/** Parts that are worth reading but were not included in the message. */
export function missingBodies({ payload = {} }: GmailMessage): GmailBody[] {
  // Returns the message's own body objects, not copies, so that `receive` can put the loaded
  // `data` into them before `normalize` runs.
  const missing = ({ mimeType = '', filename, body = {}, parts = [] }: GmailPart): GmailBody[] => {
    if (filename || mimeType === 'message/rfc822') return [];
    const { size = 0, data, attachmentId } = body;
    const isMissing = READ_TYPES.includes(mimeType) && attachmentId && !data && size <= MAX_PART;
    return [...(isMissing ? [body] : []), ...parts.flatMap(missing)];
  };
  // Text parts beyond this limit stay without `data`, so `normalize` marks the mail as automatic
  // if their size is above 0.
  return missing(payload).slice(0, MAX_PARTS);
}

function headerOf(part: GmailPart | undefined, wanted: string): string | undefined {
  return part?.headers?.find(({ name }) => name.toLowerCase() === wanted)?.value;
}
