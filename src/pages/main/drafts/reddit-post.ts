// What a Reddit post needs in addition to its text: a title, a flair, and sometimes a link.

import { html, nothing } from 'lit-html';
import { type Agent, type PendingDraft, webAddress } from '../../../shared/shared.ts';

/**
 * The functions here take only these four fields, so a caller can pass a small object instead of a
 * whole pending draft.
 */
type Post = Pick<PendingDraft, 'type' | 'content' | 'title' | 'context'>;

const LINK = /https?:\/\/|www\.|(^|\s)[a-z\d-]+\.(com|net|org|io|ai|co|app|dev)(\b|\/)/i;

export function isRedditPost({ platform }: Pick<Agent, 'platform'>, { type }: Pick<Post, 'type'>): boolean {
  return platform === 'reddit-post' && type === 'post';
}

/**
 * Why the post cannot be published in its current form; empty when it can. The main process checks this
 * again.
 */
export function redditPostDraftError(agent: Pick<Agent, 'platform' | 'productUrl'>, draft: Post): string {
  // An empty result also covers drafts to which these rules do not apply, so this can be called
  // for a draft of any platform and type.
  if (!isRedditPost(agent, draft)) return '';
  const { context, content } = draft;
  // A title in the context wins over the one on the draft itself. A title of nothing but spaces
  // counts as missing.
  const title = (context.title || draft.title || '').trim();
  if (!title) return 'Add a Reddit post title first.';
  // A link in the title counts as well. The line break is white space, so LINK still finds a bare
  // domain that opens the content.
  const text = `${title}\n${content}`;
  const { mode } = linkPolicy(draft);
  const hasLink = LINK.test(text);
  if (mode === 'prohibited' && hasLink) return 'This subreddit prohibits links or URLs in posts.';
  // Only "required" has further checks. Any other mode, even an unknown one, lets the post through
  // here.
  if (mode !== 'required') return '';
  if (!hasLink) return 'This subreddit requires a relevant URL in every post.';
  // Without a product address in the context, any link satisfies the rule.
  if (!context.productUrl) return '';
  // The user may have changed the product's address since the draft was written.
  const hosts = [webAddress(agent.productUrl), context.productUrl].flatMap(hostOf);
  if (hosts.length === 0) return 'Add a valid product URL to this Reddit Post agent.';
  const isThere = hosts.some((host) => text.toLowerCase().includes(host));
  return isThere ? '' : `Include the configured product URL (${hosts[0]}).`;
}

/**
 * An address that cannot be parsed gives an empty array, which flatMap drops, so the list of hosts
 * has no gaps.
 */
const hostOf = (url = '') => URL.parse(url)?.hostname.replace(/^www\./, '') ?? [];

/** Earlier versions only stored the mode. */
function linkPolicy({ context }: Post): { mode: string; reason?: string } {
  const policy: unknown = context.linkPolicy;
  if (typeof policy === 'string' && policy) return { mode: policy };
  // A missing policy, or an object without a mode, counts as "allowed".
  const { mode = 'allowed', reason } = (policy as { mode?: string; reason?: string } | undefined) ?? {};
  return { mode, reason };
}

export interface RedditFields {
  /** The title as currently typed. */
  title: string;
  /**
   * Runs on every input event with the raw text, while saveTitle gets the trimmed text once the
   * field reports a change.
   */
  type(title: string): void;
  saveTitle(title: string): void;
  saveFlair(flair: { flairId: string; flairName: string }): void;
}

export function redditFields(draft: Post, { title, type, saveTitle, saveFlair }: RedditFields) {
  const { allowedFlairs = [], flairName = '', rationale } = draft.context;
  const { mode, reason } = linkPolicy(draft);
  const entered = (event: Event) => (event.target as HTMLInputElement | HTMLSelectElement).value;
  const choose = (event: Event) => {
    // "No flair" has the value -1, which no array index matches, so both fields are saved as empty
    // strings and the earlier flair is cleared.
    const flair = allowedFlairs[Number(entered(event))];
    saveFlair({ flairId: flair?.id ?? '', flairName: flair?.name ?? '' });
  };
  return html`<div class="reddit-fields">
    <label class="field"><span>Title</span><input
      class="input"
      maxlength="300"
      .value=${title}
      @input=${(event: Event) => type(entered(event))}
      @change=${(event: Event) => saveTitle(entered(event).trim())}
    /></label>
    <label class="field"><span>Flair</span><select class="select" ?disabled=${allowedFlairs.length === 0} @change=${choose}>
      <option value="-1">${allowedFlairs.length > 0 ? 'No flair' : 'No flair available'}</option>
      ${allowedFlairs.map(
        ({ name }, index) =>
          html`<option value=${index} ?selected=${flairName !== '' && name === flairName}>${name}</option>`,
      )}
    </select></label>
    ${draft.context.linkPolicy ? html`<p>URL policy: ${mode}.${reason ? ` ${reason}` : ''}</p>` : nothing}
    ${rationale ? html`<p>Why this draft was generated: ${rationale}</p>` : nothing}
  </div>`;
}
