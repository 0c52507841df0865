// Links in posts: whether a text holds one, whether a community wants them, and how its best posts use them.

import type { LinkPolicy, PostExample } from '../../shared/shared.ts';

const URL_RE =
  /https?:\/\/|www\.|\[[^\][]+\]\([^)]{0,2000}\)|[a-z\d]-*\.(com|net|org|io|ai|co|app|dev|me|ly)/i;

export function containsUrl(text: string): boolean {
  return URL_RE.test(text);
}

/** The user's product as it may stand in a post; empty when the setting is no web address. */
export function normalizeProductUrl(address = ''): string {
  const text = address.trim();
  const url = text ? URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`) : null;
  if (!url?.hostname.includes('.')) return '';
  url.hash = '';
  return url.href.replace(/\/$/, '');
}

const LINK = '(?:urls?|links?|websites?)';
/** Nothing about links in posts: how they are tagged, shortened, or named in titles. */
const ABOUT_OTHERS =
  /\blinks?[ -](?:flairs?|shorteners?|posts?)\b|\burl shorteners?\b|\blinks? in (?:the )?titles?\b/g;

const PROMOTION =
  '(?:self[ -]?promo(?:tion|ting|te)?|shilling|advert\\w*|solicit\\w*|promotion(?:al (?:posts?|content))?)';
const BANNED = '(?:not (?:allowed|permitted|welcome|ok)|prohibited|forbidden|banned|removed|deleted)';
const NEVER =
  "(?:do not|don['’]?t|never|must not|may not|cannot|can['’]?t|should not|shouldn['’]?t|avoid|refrain from)";
const NO_PROMOTION = new RegExp(
  [
    `\\bno (?:\\w+ )?${PROMOTION}`,
    `\\b${PROMOTION}(?: \\w+){0,3} ${BANNED}`,
    `\\b${NEVER} (?:\\w+ )?(?:${PROMOTION}|promote)`,
    `\\b${PROMOTION}(?: \\w+){0,4} (?:a |permanent )*ban\\b|\\bzero tolerance (?:for|of|to) ${PROMOTION}|\\bnot (?:a|the) place (?:to|for) (?:${PROMOTION}|promote)`,
    // What has a thread of its own is wanted nowhere else.
    `\\b${PROMOTION}(?: \\w+){0,4} (?:in|into|to) (?:the|our) (?:\\w+ ){0,3}thread\\b`,
    '\\bkeine? (?:eigen)?werbung|\\bpas de (?:pub|auto-?promo)|\\bno (?:se permite |hacer )?(?:la )?(?:auto ?promoci[oó]n|publicidad)',
  ].join('|'),
);
const NO_LINKS = new RegExp(
  [
    `\\bno (?:(?:external|outside|direct|promotional|personal|clickable) )?(?:${LINK}\\b|linking)(?! (?:is |are )?(?:required|needed|necessary))`,
    `\\b${LINK}(?: \\w+){0,4} ${BANNED}|\\b${LINK} (?:only )?in (?:the )?comments only|\\b${LINK} (?:only|belong|go) in(?:to)? the comments`,
    `\\b${NEVER} (?:\\w+ ){0,3}(?:includ|post|shar|add|drop|contain|submit|us|leav)\\w* (?:\\w+ ){0,3}${LINK}\\b(?! without)`,
  ].join('|'),
);

const HAVE = '(?:include|contain|have|provide|add|share|post|carry|come with|give)';
const DEMAND = new RegExp(
  [
    `\\b(?:must|shall|required to|have to|has to|needs? to) (?:\\w+ )?${HAVE}:? (?:[\\w,:/-]+ ){0,12}?${LINK}\\b`,
    `\\b${LINK}(?: \\w+){0,6}? (?:is|are) (?:required|mandatory)`,
    `\\b(?:requires?|mandatory|required)\\b:? (?:\\w+ ){0,4}${LINK}\\b|\\b${LINK} required\\b`,
    `(?:^|: )(?:\\d+\\W+)?(?:please )?(?:always )?${HAVE} (?:an?|the|your) (?:\\w+ ){0,3}${LINK}\\b`,
    `\\bwithout an? (?:\\w+ ){0,2}${LINK}(?: \\w+){0,3} (?:removed|deleted|rejected)`,
  ].join('|'),
);
/** Such a sentence demands nothing of every post. */
const NO_DEMAND =
  /\b(?:not|no|never|before|if|when|unless|sources?|articles?|news|jobs?|hiring|surveys?|images?|videos?)\b|n['’]t\b/;

const SPEAKS_OF_LINKS = new RegExp(`\\b(?:${LINK}|${PROMOTION})\\b`);

/** What the rules say, sentence by sentence, else what successful posts there do. */
export function inferLinkPolicy(
  rules: string[],
  posts: Pick<PostExample, 'body' | 'outboundUrls'>[],
): LinkPolicy {
  const sentences = sentencesOf(rules);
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
  const isPromotionForbidden = forbidsPromotion(rules);
  if (!isPromotionForbidden && sentences.some((one) => DEMAND.test(one) && !NO_DEMAND.test(one))) {
    return policy('required', 'rules', 'The subreddit requires a relevant URL.');
  }
  if (isPromotionForbidden || sentences.some((one) => NO_LINKS.test(one))) {
    return policy('prohibited', 'rules', 'The subreddit rules prohibit links or self-promotion.');
  }
  // A rule that neither demands nor forbids one is for the writer to read: the habits of others do not overrule it.
  const isSpokenOf = sentences.some((one) => SPEAKS_OF_LINKS.test(one));
  if (!isSpokenOf && studied >= 2 && linkedExamples === studied) {
    const reason = `All ${studied} studied top posts used an external URL, so links are treated as a required community pattern.`;
    return policy('required', 'top_posts', reason);
  }
  const used = linkedExamples > 0 ? linkedExamples : 'None';
  const reason = `${used} of ${linkedExamples > 0 ? '' : 'the '}${studied} studied top posts used an external URL.`;
  return policy('allowed', linkedExamples > 0 ? 'top_posts' : 'default', reason);
}

/** Whether posts there must not even name the product. */
export function forbidsPromotion(rules: string[]): boolean {
  return sentencesOf(rules).some((one) => NO_PROMOTION.test(one));
}

function sentencesOf(rules: string[]): string[] {
  return rules
    .flatMap((rule) => rule.toLowerCase().split(/(?<=[.!?;])\s+|\n+/))
    .map((sentence) => sentence.replace(/\s+/g, ' ').replace(ABOUT_OTHERS, ' ').trim());
}

/** The shape of a post, without what it says. */
export interface PostPattern {
  hasUrl: boolean;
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
  const at = lines.findIndex((line) => containsUrl(line) || outboundUrls.some((url) => line.includes(url)));
  const hasUrl = at >= 0 || outboundUrls.length > 0;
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

function placeOf(line: number, lines: number): 'opening' | 'middle' | 'closing' {
  if (line < 2) return 'opening';
  return line >= Math.max(2, lines - 2) ? 'closing' : 'middle';
}
