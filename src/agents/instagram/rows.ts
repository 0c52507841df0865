/** The list in a model's answer; undefined when there is none. Throws when it is no JSON. */
export function readRows(answer: string): Record<string, unknown>[] | undefined {
  const [list] = /\[.*\]/s.exec(answer) ?? [];
  const rows: unknown = list && JSON.parse(list);
  return Array.isArray(rows) ? rows.filter((row) => typeof row === 'object' && row !== null) : undefined;
}

/** Enough for a line on each of so many things. */
export const tokensFor = (count: number) => ({ maxTokens: 60 * count + 200 });
