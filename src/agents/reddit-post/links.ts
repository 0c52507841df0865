// Links in posts: whether a text holds one, whether a community wants them, and how its best posts use them.

import type { LinkPolicy, PostExample } from '../../shared/shared.ts';

const URL_RE =
  /https?:\/\/|www\.|\[[^\]]+\]\([^)]*\)|\b[a-z\d-]+\.(com|net|org|io|ai|co|app|dev|me|ly)(\/\S*)?/i;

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

const LINK = '\\b(url|link|website)\\b';
const DEMAND = '\\b(must|required|requires?|mandatory)\\b';
/** Within one sentence. */
const NEAR = '[^.]{0,120}?';
const REQUIREMENT = new RegExp(`${DEMAND}${NEAR}${LINK}|${LINK}${NEAR}${DEMAND}`);
const NO_REQUIREMENT = /(no|not) (url|link|website) (is )?required/;
const PROHIBITION = new RegExp(
  [
    '\\bno (external )?(urls?|links?|websites?)\\b(?! (is |are )?required)',
    '(urls?|links?|websites?) (are )?(not allowed|prohibited|forbidden)',
    'do not (include|post|share) (an? )?(url|link|website)',
    'self[ -]?promotion (is )?(not allowed|prohibited|forbidden)',
  ].join('|'),
);

/** What the rules say, else what successful posts there do. */
export function inferLinkPolicy(
  rules: string[],
  posts: Pick<PostExample, 'body' | 'outboundUrls'>[],
): LinkPolicy {
  const text = rules.join('\n').replace(/\s+/g, ' ').toLowerCase();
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
  if (REQUIREMENT.test(text) && !NO_REQUIREMENT.test(text)) {
    return policy('required', 'rules', 'The subreddit requires a relevant URL.');
  }
  if (PROHIBITION.test(text)) {
    return policy('prohibited', 'rules', 'The subreddit rules prohibit links or self-promotion.');
  }
  if (studied >= 2 && linkedExamples === studied) {
    const reason = `All ${studied} studied top posts used an external URL, so links are treated as a required community pattern.`;
    return policy('required', 'top_posts', reason);
  }
  const used = linkedExamples > 0 ? linkedExamples : 'None';
  const reason = `${used} of ${linkedExamples > 0 ? '' : 'the '}${studied} studied top posts used an external URL.`;
  return policy('allowed', linkedExamples > 0 ? 'top_posts' : 'default', reason);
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
