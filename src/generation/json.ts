/** Undefined when the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The object between the first and the last brace of a model's answer; null when there is none. */
export function readJsonObject(answer: string): Record<string, unknown> | null {
  const span = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1);
  if (!span.startsWith('{')) return null;
  const value = parseJson(span) ?? parseJson(tidied(span));
  return (value as Record<string, unknown> | undefined) ?? null;
}

/** What was complete of an object whose end is missing: the budget cut it off, or the model forgot it. */
export function readCutObject(text: string): Record<string, unknown> | null {
  const start = text.indexOf('{');
  if (start < 0) return null;
  const rest = text.slice(start);
  let depth = 0;
  let end = 0;
  for (const { 0: mark, index } of rest.matchAll(/"(?:[^"\\]|\\.)*"|[{}[\],]/gs)) {
    if (mark === '{' || mark === '[') depth++;
    else if (mark === '}' || mark === ']') depth--;
    else if (mark === ',' && depth === 1) end = index;
  }
  return readJsonObject(`${rest.slice(0, end)}}`);
}

const tidied = (json: string) =>
  json
    .replace(/"(?:[^"\\]|\\.)*"/gs, withEscapedBreaks)
    .replace(/("(?:[^"\\]|\\.)*")|,(?=\s*[}\]])/g, (_, text = '') => text);

/** Small models break lines inside a text, which JSON does not allow. */
function withEscapedBreaks(text: string): string {
  return text.replace(/[\n\r\t]/g, (mark) => JSON.stringify(mark).slice(1, -1));
}
