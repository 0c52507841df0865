// Text files of other programs, in the encoding that each of them writes.

import { inOldEncoding } from './old-encodings.ts';

const MARKED: [bytes: number[], encoding: string][] = [
  [[0xef, 0xbb, 0xbf], 'utf-8'],
  [[0xff, 0xfe], 'utf-16le'],
  [[0xfe, 0xff], 'utf-16be'],
];

/** A character that no text has in the middle. */
const NUL = '\0';
const LOOKED_AT = 1_000;

/** Undefined for what is no text, such as a workbook or a picture whatever its name says. */
export function decodeText(bytes: Uint8Array): string | undefined {
  const text = decoded(bytes);
  return text.slice(0, LOOKED_AT).includes(NUL) ? undefined : text;
}

/** Without a mark it is UTF-8, or what spreadsheets write that are older or set so. */
function decoded(bytes: Uint8Array): string {
  const as = (encoding: string) => new TextDecoder(encoding).decode(bytes);
  const marked = MARKED.find(([mark]) => mark.every((byte, at) => bytes[at] === byte));
  if (marked) return as(marked[1]);
  const [first, second, third, fourth] = bytes;
  if (first && second === 0 && third && fourth === 0) return as('utf-16le');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // Files that were put together of several hold a few broken letters among many whole ones.
    const text = as('utf-8');
    const count = (signs: RegExp) => text.match(signs)?.length ?? 0;
    return count(/\uFFFD/g) * 2 < count(/\P{ASCII}/gu) ? text : inOldEncoding(bytes);
  }
}
