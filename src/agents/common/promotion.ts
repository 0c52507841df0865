// Finds rules that forbid promoting one's own products. The usual wordings are known here. The model finds
// the others when it reads the rules (`place-rules.ts`, and `reddit-post/writing.ts` before each post).

const PROMOTION = [
  'self[ -]?promo\\w*',
  '(?:shameless )?plug(?:s|ging)?',
  'shilling',
  'ads?',
  'advert\\w*',
  'solicit\\w*',
  'marketing',
  'selling',
  'sales pitch(?:es)?',
  'commercial (?:posts?|content|use)',
  'promot(?:e|es|ing|ion|ional)',
  '(?:your|their) own (?:products?|services?|business|startups?|apps?|sites?)',
].join('|');
const BANNED =
  '(?:not (?:allowed|permitted|welcome|tolerated|ok)|prohibited|forbidden|banned|removed|deleted|(?:a |permanent )*ban\\b)';
const NEVER =
  "(?:do not|don['’]?t|never|must not|may not|cannot|can['’]?t|should not|shouldn['’]?t|avoid|refrain from|not (?:a|the) place (?:to|for)|not for|zero tolerance (?:for|of|to))";

const FORBIDS = new RegExp(
  [
    `\\bno (?:[\\w/]+,? ){0,3}?(?:${PROMOTION})\\b`,
    `\\b${NEVER} (?:\\w+ ){0,3}?(?:${PROMOTION})\\b`,
    `\\b(?:${PROMOTION})(?: \\w+| =){0,3}? ${BANNED}`,
    `\\bpromot(?:es?|ing|ion|ional)(?: \\w+){0,6}? ${BANNED}`,
    // A rule that sends promotion to a thread of its own forbids it elsewhere.
    `\\b(?:${PROMOTION})(?: \\w+){0,4} (?:in|into|to) (?:the|our) (?:\\w+ ){0,3}thread\\b`,
  ].join('|'),
);
/** Wordings that forbid nothing, such as "Keep self-promotion to a minimum" or "No job ads". */
const ALLOWS =
  /\b(?:job ad\w*|to a minimum|no need|no problem|no limits?|feel free|are fine|is fine|is ok(?:ay)?)\b/;

/** In other languages, a word for advertising and a "no" in the same sentence are enough. */
const ELSEWHERE = [
  [/werbung|reklame/, /\bkein|verboten|nicht|unerwünscht|untersagt/],
  [/publicidad|auto ?promoci[oó]n|promocionar/, /\bno\b|prohibid|\bsin\b|\bnada de\b/],
  [/\bpub\b|publicit[ée]|auto-?promo/, /\bpas d|interdi|aucune|\bni\b|\bsans\b/],
  [/pubblicit[àa]|autopromozione/, /vietat|niente|\bnon\b|\bno\b/],
  [/propaganda|autopromo[çc][ãa]o|publicidade/, /proibid|\bn[ãa]o\b|\bsem\b/],
  [/reclame|zelfpromotie/, /\bgeen\b|verboden|\bniet\b/],
  [/reklam|autopromoc/, /zakaz|\bbez\b|\bnie\b|yasak|f[öo]rbjud|\bingen\b/],
] as const;

/** The rule against promotion, as the community wrote it. */
export function ruleAgainstPromotion(rules: string[]): string | undefined {
  return rules.find((rule) => sentencesOf([rule]).some(forbids));
}

function forbids(sentence: string): boolean {
  if (FORBIDS.test(sentence) && !ALLOWS.test(sentence)) return true;
  return ELSEWHERE.some(([word, no]) => word.test(sentence) && no.test(sentence));
}

/** Phrases with the word "link" that are not about links in posts. */
const ABOUT_OTHERS =
  /\blinks?[ -](?:flairs?|shorteners?|posts?)\b|\burl shorteners?\b|\blinks? in (?:the )?titles?\b/g;

export function sentencesOf(rules: string[]): string[] {
  return rules
    .flatMap((rule) => rule.toLowerCase().split(/(?<=[.!?;])\s+|\n+/))
    .map((sentence) => sentence.replace(/\s+/g, ' ').replace(ABOUT_OTHERS, ' ').trim());
}
