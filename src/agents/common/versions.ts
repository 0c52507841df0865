// Asks the model for several versions of a post in one answer, so that the user can choose.

const SEPARATOR = '@@@---@@@';

/** Models number their texts although asked not to: "Version 2:", "**POST 1**" above the text. */
const LABEL =
  /^[#*\s]*\b(?:version|option|post|variant|tweet)\b\s*#?\s*\d+\**(?:\s*[:.)\-–—]+[ \t]*\**|[ \t]*[\r\n]+|$)\s*/i;

const NUMBERED =
  /(?:^[#* \t]*|(?<=[.!?"”] ))(?:version|option|post|variant|tweet)\b\s*#?\s*\d+\b[^\n:]{0,30}[:*\n][:* \t]*/gim;
/** The longest text before the first number. More is part of a post that contains a list. */
const LONGEST_LEAD = 80;

/** Ends the prompt for more than one version; empty for one. */
export function askForVersions(count: number): string {
  if (count < 2) return '';
  return `

IMPORTANT: Write exactly ${count} distinct versions of the post. Each needs an angle, a hook and an opening of its own; the same thought in other words does not count. Put a line with exactly ${SEPARATOR} and nothing else between them. No numbers, no labels, and nothing but the ${count} posts.`;
}

/** At most `count` texts. An answer without separators is one text, unless the model numbered several. */
export function readVersions(answer: string, count: number): string[] {
  const numbered = answer.split(NUMBERED);
  const separated =
    answer.includes(SEPARATOR) || numbered.length < 3 || numbered[0].length > LONGEST_LEAD
      ? answer.split(SEPARATOR)
      : numbered.slice(1);
  const parts = separated.map(withoutLabel).filter(Boolean);
  return (parts.length > 1 ? parts : [withoutLabel(answer)].filter(Boolean)).slice(0, count);
}

function withoutLabel(text: string): string {
  return text.trim().replace(LABEL, '').trim();
}

/**
 * The prompt's rule on links, for a post about a web page. `link` is added after the text when readers should
 * find that page.
 */
export function linkRule(link: string | undefined): string {
  return link
    ? 'The application puts a link to the source right behind your text. Its room is taken off your limit already: write no URL yourself.'
    : 'Write no URL.';
}
