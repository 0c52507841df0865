// Several versions of a post from one answer of the model, for the user to choose from.

const SEPARATOR = '@@@---@@@';

/** Models number their texts although asked not to: "Version 2:", "**POST 1**" above the text. */
const LABEL =
  /^[#*\s]*\b(?:version|option|post|variant|tweet)\b\s*#?\s*\d+\**(?:\s*[:.)\-–—]+[ \t]*\**|[ \t]*[\r\n]+|$)\s*/i;

/** Ends the prompt for more than one version; empty for one. */
export function askForVersions(count: number): string {
  if (count < 2) return '';
  return `

IMPORTANT: Write exactly ${count} distinct versions of the post. Each needs an angle, a hook and an opening of its own; the same thought in other words does not count. Put a line with exactly ${SEPARATOR} and nothing else between them. No numbers, no labels, and nothing but the ${count} posts.`;
}

/** At most `count` texts; a whole answer without separators is one. */
export function readVersions(answer: string, count: number): string[] {
  const parts = answer.split(SEPARATOR).map(withoutLabel).filter(Boolean);
  return (parts.length > 1 ? parts : [withoutLabel(answer)].filter(Boolean)).slice(0, count);
}

function withoutLabel(text: string): string {
  return text.trim().replace(LABEL, '').trim();
}
