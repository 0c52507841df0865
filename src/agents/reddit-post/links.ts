// Finds out whether a text has a link, whether a community wants links, and how its best posts use them.

import type { LinkPolicy, PostExample } from '../../shared/shared.ts';
import { ruleAgainstPromotion, sentencesOf } from '../common/common.ts';

/**
 * The last branch catches bare domains such as `acme.io`. The bound of 2000 limits how far an
 * unclosed Markdown link is followed. There must be no `g` flag: with it, `test` would keep its
 * position between calls and miss links.
 */
const URL_RE =
  /https?:\/\/|www\.|\[[^\][]+\]\([^)]{0,2000}\)|[a-z\d]-*\.(com|net|org|io|ai|co|app|dev|me|ly)/i;

export function containsUrl(text: string): boolean {
  return URL_RE.test(text);
}

/** The address of the user's product as it is written in a post; empty when the setting is no web address. */
export function normalizeProductUrl(address = ''): string {
  const text = address.trim();
  const url = text ? URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`) : null;
  if (!url?.hostname.includes('.')) return '';
  url.hash = '';
  return url.href.replace(/\/$/, '');
}

/**
 * The patterns built from these parts have no `i` flag, so they match only sentences in lower
 * case.
 */
const LINK = '(?:urls?|links?|websites?)';
const BANNED = '(?:not (?:allowed|permitted|welcome|ok)|prohibited|forbidden|banned|removed|deleted)';
const NEVER =
  "(?:do not|don['’]?t|never|must not|may not|cannot|can['’]?t|should not|shouldn['’]?t|avoid|refrain from)";
/**
 * The lookaheads keep out two kinds of sentences: “no link required” bans nothing, and “do not
 * post links without context” bans only some links.
 */
const NO_LINKS = new RegExp(
  [
    `\\bno (?:(?:external|outside|direct|promotional|personal|clickable) )?(?:${LINK}\\b|linking)(?! (?:is |are )?(?:required|needed|necessary))`,
    `\\b${LINK}(?: \\w+){0,4} ${BANNED}|\\b${LINK} (?:only )?in (?:the )?comments only|\\b${LINK} (?:only|belong|go) in(?:to)? the comments`,
    `\\b${NEVER} (?:\\w+ ){0,3}(?:includ|post|shar|add|drop|contain|submit|us|leav)\\w* (?:\\w+ ){0,3}${LINK}\\b(?! without)`,
    `\\b${NEVER} link(?:ing)? (?:to )?(?:your|any|other|outside|external)\\b|\\bkeep (?:\\w+ ){0,2}links out\\b`,
    '\\bkeine (?:\\w+ )?links\\b|\\blinks (?:\\w+ )?(?:nicht erlaubt|verboten|unerwünscht)',
  ].join('|'),
);

const HAVE = '(?:include|contain|have|provide|add|share|post|carry|come with|give)';
/**
 * “posts must include a link to your website” fits the first branch. A match alone is not enough:
 * `inferLinkPolicy` also wants a word of `OF_PRODUCT` and none of `NO_DEMAND` in the same
 * sentence.
 */
const DEMAND = new RegExp(
  [
    `\\b(?:must|shall|required to|have to|has to|needs? to) (?:\\w+ )?${HAVE}:? (?:[\\w,:/-]+ ){0,12}?${LINK}\\b`,
    `\\b${LINK}(?: \\w+){0,6}? (?:is|are) (?:required|mandatory)`,
    `\\b(?:requires?|mandatory|required)\\b:? (?:\\w+ ){0,4}${LINK}\\b|\\b${LINK} required\\b`,
    `(?:^|: )(?:\\d+\\W+)?(?:please )?(?:always )?${HAVE} (?:an?|the|your) (?:\\w+ ){0,3}${LINK}\\b`,
    `\\bwithout an? (?:\\w+ ){0,2}${LINK}(?: \\w+){0,6} (?:removed|deleted|rejected)`,
  ].join('|'),
);
/** Sentences with these words do not ask every post for a link. */
const NO_DEMAND =
  /\b(?:not|no|never|before|if|when|unless|sources?|articles?|news|jobs?|hiring|surveys?|images?|videos?)\b|n['’]t\b/;
/** Only these ask for a link to a product. Others want a picture, a recipe or a repository. */
const OF_PRODUCT =
  /\b(?:products?|sites?|websites?|launch(?:es)?|startups?|apps?|landing pages?|business(?:es)?|compan(?:y|ies))\b/;

/** The community's rule on links. Links in its best posts make a link allowed, never required. */
export function inferLinkPolicy(
  rules: string[],
  posts: Pick<PostExample, 'body' | 'outboundUrls'>[],
): LinkPolicy {
  const studied = posts.length;
  const linkedExamples = posts.filter(
    ({ outboundUrls, body }) => outboundUrls.length > 0 || containsUrl(body),
  ).length;
  const policy = (mode: LinkPolicy['mode'], source: LinkPolicy['source'], reason: string): LinkPolicy => ({
    mode,
    source,
    reason,
    linkedExamples,
    studied,
  });
  // Tests sentence by sentence, so that an “if” in one does not cancel a demand in the next, but
  // returns the whole rule for the quotation.
  const ruleWith = (isMeant: (sentence: string) => boolean) =>
    rules.find((rule) => sentencesOf([rule]).some(isMeant));

  // The order settles conflicts between rules: a ban on promotion beats a demand for a link, and a
  // demand beats a ban on links.
  const promotion = ruleAgainstPromotion(rules);
  if (promotion) return policy('prohibited', 'rules', quoted(promotion));
  const demand = ruleWith((one) => DEMAND.test(one) && OF_PRODUCT.test(one) && !NO_DEMAND.test(one));
  if (demand) return policy('required', 'rules', quoted(demand));
  const noLinks = ruleWith((one) => NO_LINKS.test(one));
  if (noLinks) return policy('prohibited', 'rules', quoted(noLinks));
  const used = linkedExamples > 0 ? linkedExamples : 'None';
  const reason = `${used} of ${linkedExamples > 0 ? '' : 'the '}${studied} studied top posts used an external URL.`;
  return policy('allowed', linkedExamples > 0 ? 'top_posts' : 'default', reason);
}

const QUOTED = 240;

/** A rule as it is quoted to the user beside the draft. */
export const quoted = (rule: string): string => {
  const text = rule.replace(/\s+/g, ' ').trim();
  return `The rules say: “${text.length > QUOTED ? `${text.slice(0, QUOTED)}…` : text}”`;
};

/** The shape of a post, without its content. */
export interface PostPattern {
  hasUrl: boolean;
  /**
   * The last value is for a link that is known from `outboundUrls` but stands in no line of the
   * body.
   */
  placement: 'none' | 'opening' | 'middle' | 'closing' | 'present, position unavailable';
  framing: 'founder-built disclosure' | 'direct product disclosure' | 'problem-first or non-promotional';
  close: 'ends with a question' | 'ends with a feedback ask' | 'no explicit discussion ask';
}

const BUILT = /\b(i|we) (built|made|launched|created|am building|are building|have been building)\b/i;
const OWN = /\b(my|our) (product|startup|saas|app|tool|project)\b/i;
const ASK = /\b(feedback|thoughts|advice|support|looking for)\b/i;

export function postPattern({ body, outboundUrls }: Pick<PostExample, 'body' | 'outboundUrls'>): PostPattern {
  const lines = body
    .split(/\n+/)
    .map((line) => line.trim())
    .filter(Boolean);
  // Blank lines are already gone, so the index counts lines with text. The URLs of `outboundUrls`
  // are also searched for literally, since `URL_RE` knows only some endings of bare domains.
  const at = lines.findIndex((line) => containsUrl(line) || outboundUrls.some((url) => line.includes(url)));
  const hasUrl = at >= 0 || outboundUrls.length > 0;
  // Earlier cases win: “we built our app” is founder-built although `OWN` matches too, and a
  // question mark at the very end outranks an ask for feedback in the last line.
  return {
    hasUrl,
    placement: at >= 0 ? placeOf(at, lines.length) : hasUrl ? 'present, position unavailable' : 'none',
    framing: BUILT.test(body)
      ? 'founder-built disclosure'
      : OWN.test(body)
        ? 'direct product disclosure'
        : 'problem-first or non-promotional',
    close: /\?\s*$/.test(body)
      ? 'ends with a question'
      : ASK.test(lines.at(-1) ?? '')
        ? 'ends with a feedback ask'
        : 'no explicit discussion ask',
  };
}

/**
 * Lines count from 0, and the opening wins in short posts: of 3 lines, 0 and 1 are the opening and
 * 2 is the closing. Of 6 lines, 2 and 3 are the middle, and 4 and 5 the closing, since
 * `Math.max(2, 4)` is 4.
 */
function placeOf(line: number, lines: number): 'opening' | 'middle' | 'closing' {
  if (line < 2) return 'opening';
  return line >= Math.max(2, lines - 2) ? 'closing' : 'middle';
}
