// Checks a post against the rules of its community: once when it was written, and again right before it is
// sent.

import type { LinkPolicy } from '../../shared/shared.ts';
import { containsUrl, normalizeProductUrl } from './links.ts';

const MAX_TITLE = 300;

export interface DraftText {
  title?: string;
  content: string;
  flairId?: string;
  flairName?: string;
}

export interface Demands {
  /**
   * Takes the whole policy or just its mode. Without either, the draft is checked as if links were
   * allowed.
   */
  linkPolicy?: LinkPolicy | LinkPolicy['mode'];
  productUrl?: string;
  flairRequired?: boolean;
}

export interface DraftValidation {
  ok: boolean;
  /** Sentences for the user. */
  errors: string[];
}

/**
 * Lists every broken rule, in the order of the table below, so that a single retry can mend them
 * all. An unset title counts as blank and gets an error of its own.
 */
export function validateDraft(draft: DraftText, demands: Demands = {}): DraftValidation {
  const { title = '', content, flairId, flairName } = draft;
  const { linkPolicy, flairRequired } = demands;
  const mode = (typeof linkPolicy === 'object' ? linkPolicy.mode : linkPolicy) ?? 'allowed';
  const productUrl = normalizeProductUrl(demands.productUrl);
  // Title and body are searched together, so a URL in the title counts as well.
  const text = `${title}\n${content}`;
  const hasUrl = containsUrl(text);
  const mayLink = hasUrl && mode !== 'prohibited';
  // Rules are independent, so one draft can break several: with mode 'required', a body without a
  // URL and no product URL, both the missing link and the missing setting are reported. For
  // required flair, an id or a name is enough.
  const rules: [isBroken: boolean, error: string][] = [
    [!title.trim(), 'Title is required.'],
    [!content.trim(), 'Post body is required.'],
    [mode === 'prohibited' && hasUrl, 'This subreddit prohibits links or URLs in posts.'],
    [mode === 'required' && !hasUrl, 'This subreddit requires a relevant URL in every post.'],
    [
      mode === 'required' && !productUrl,
      'Add the product URL to this Reddit Post agent before drafting for this subreddit.',
    ],
    [
      mayLink && !productUrl,
      'The draft contains a URL, but this agent has no verified product URL configured.',
    ],
    [mayLink && !text.includes(productUrl), `Use only the configured product URL (${productUrl}).`],
    [title.length > MAX_TITLE, 'Reddit titles cannot exceed 300 characters.'],
    [flairRequired === true && !flairId && !flairName, 'This subreddit requires post flair.'],
  ];
  const errors = rules.filter(([isBroken]) => isBroken).map(([, error]) => error);
  return { ok: errors.length === 0, errors };
}
