// Reads a pasted list of people for a do-not-contact list, separated by line breaks or commas.

/** Around names and addresses, right-to-left texts have invisible marks, with which they would match nobody. */
const AT_THE_EDGES = /^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu;

export interface Paste<Entry> {
  entries: Entry[];
  /** Entries that could not be read, unchanged. */
  invalid: string[];
}

export function parsePaste<Entry>(
  raw: unknown,
  keyOf: (part: string) => string | null | undefined,
  entryOf: (key: string) => Entry,
): Paste<Entry> {
  const keys = new Set<string>();
  const invalid: string[] = [];
  for (const typed of String(raw ?? '').split(/[\r\n,،、，]/)) {
    const part = typed.replace(AT_THE_EDGES, '');
    if (!part) continue;
    const key = keyOf(part);
    if (key) keys.add(key);
    else invalid.push(part);
  }
  return { entries: [...keys].map(entryOf), invalid };
}
