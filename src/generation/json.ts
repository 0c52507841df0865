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
  const value = parseJson(span) ?? parseJson(span.replace(/"(?:[^"\\]|\\.)*"/gs, withEscapedBreaks));
  return (value as Record<string, unknown> | undefined) ?? null;
}

/** Small models break lines inside a text, which JSON does not allow. */
function withEscapedBreaks(text: string): string {
  return text.replace(/[\n\r\t]/g, (mark) => JSON.stringify(mark).slice(1, -1));
}
