// Decodes text files of other programs, whatever their encoding.

import { inOldEncoding } from './old-encodings.ts';

const MARKED: [bytes: number[], encoding: string][] = [
  [[0xef, 0xbb, 0xbf], 'utf-8'],
  [[0xff, 0xfe], 'utf-16le'],
  [[0xfe, 0xff], 'utf-16be'],
];

/** A character that never occurs within a text. */
const NUL = '\0';
const LOOKED_AT = 1_000;

/** Undefined for files that are not text, such as workbooks or pictures, whatever their name says. */
export function decodeText(bytes: Uint8Array): string | undefined {
  const text = decoded(bytes);
  return text.slice(0, LOOKED_AT).includes(NUL) ? undefined : text;
}

/** Without a byte order mark, the text is in UTF-8 or in the older encoding that many spreadsheets write. */
function decoded(bytes: Uint8Array): string {
  const as = (encoding: string) => new TextDecoder(encoding).decode(bytes);
  const marked = MARKED.find(([mark]) => mark.every((byte, at) => bytes[at] === byte));
  if (marked) return as(marked[1]);
  const [first, second, third, fourth] = bytes;
  if (first && second === 0 && third && fourth === 0) return as('utf-16le');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // In files that were combined from several others, a few characters may be broken. That is still UTF-8 if
    // most are fine.
    const text = as('utf-8');
    const count = (signs: RegExp) => text.match(signs)?.length ?? 0;
    return count(/\uFFFD/g) * 2 < count(/\P{ASCII}/gu) ? text : inOldEncoding(bytes);
  }
}
