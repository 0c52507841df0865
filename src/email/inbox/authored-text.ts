// Extracts what a person wrote in a reply, without the quoted mails below or between it. This matters because
// the footer of our own e-mails contains "unsubscribe": quoted back, it is not a request.

const QUOTE_BEGINS = [
  /^\s*[-_]{2,}\s*(?:original|forwarded) message/i,
  /^\s*(?:from|sent):\s/i,
  /^\s*begin forwarded message:/i,
];
const OWN_FOOTER = /^\s*if you.?d rather not hear from me, just reply/i;
const QUOTED = /^\s*>/;

export function authoredText(text: string): string {
  // Around names and addresses, right-to-left mails have invisible marks.
  const lines = text.replace(/[\r\p{Cf}]/gu, '').split('\n');
  const own: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const introduces = introductionAt(lines, at);
    // If the quoted lines are marked one by one, the answer may follow below them, so reading continues.
    if (introduces > 0 && isMarked(lines, at + introduces)) at += introduces - 1;
    else if (introduces > 0 || beginsQuote(lines, at)) break;
    else if (!QUOTED.test(lines[at]) && !OWN_FOOTER.test(lines[at])) own.push(lines[at]);
  }
  return own.join('\n').trim();
}

/** Whether the next non-empty line is marked as quoted. */
function isMarked(lines: string[], from: number): boolean {
  let at = from;
  while (at < lines.length && !lines[at].trim()) at++;
  return at < lines.length && QUOTED.test(lines[at]);
}

/**
 * How many lines the introduction of a quote takes, such as "On Monday, Ada wrote:". Long ones are broken
 * into two.
 */
function introductionAt(lines: string[], at: number): number {
  if (!lines[at].trim() || QUOTED.test(lines[at])) return 0;
  return [1, 2].find((count) => isAttribution(lines.slice(at, at + count).join(' '))) ?? 0;
}

function beginsQuote(lines: string[], at: number): boolean {
  if (!lines[at].trim()) return false;
  return QUOTE_BEGINS.some((pattern) => pattern.test(`${lines[at]}\n`)) || isHeaderBlock(lines, at);
}

/**
 * Matches "Am 5. Januar 2027 um 10:00 schrieb Ada <ada@shop.example>:" and similar lines in every language.
 */
function isAttribution(line: string): boolean {
  return (
    /^\s*on .{0,300}?wrote:/i.test(line) ||
    (line.length < 300 &&
      /[:：]\s*$/.test(line) &&
      /[<(][^<>()\s]+@[^<>()\s]+[)>]/.test(line) &&
      hasYear(line))
  );
}

/**
 * Matches "Von: …", "Gesendet: …", "An: …": header names in any language that include an address and a date. Outlook
 * leaves out the addresses of people whom it knows, but not the time and the subject.
 */
function isHeaderBlock(lines: string[], at: number): boolean {
  const isBlock = (length: number, sign: RegExp) => {
    const block = lines.slice(at, at + length);
    const text = block.join('\n');
    return block.length === length && block.every(isHeader) && sign.test(text) && hasYear(text);
  };
  return isBlock(3, /@/) || isBlock(4, /\d:\d\d/);
}

const isHeader = (line: string) => /^\s*\*?\p{L}[^:：@\d]{0,24}[:：]\*?\s*\S/u.test(line);
/** Arabic mails may have digits of their own. */
const hasYear = (text: string) => /(?<!\p{Nd})(?:20\d\d|٢٠[٠-٩]{2})(?!\p{Nd})/u.test(text);
