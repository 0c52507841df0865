// What a draft answers or is about, in the words of its site.

import { type Agent, type PendingDraft, platformChannel } from '../../../shared/shared.ts';

type About = Pick<PendingDraft, 'context'>;

/** The person as the site writes it; names of people and communities stay as they are. */
export function personName({ platform }: Pick<Agent, 'platform'>, name: string | undefined): string {
  if (!name) return '';
  if (/^(@|r\/|u\/)|\s/.test(name)) return name;
  return (platformChannel(platform) === 'reddit' ? 'u/' : '@') + name;
}

/** Of the post. */
export function postAuthor({ context }: About): string {
  return context.postAuthor || context.author || '';
}

/** Under one of the user's own posts. */
export function isOnOwnPost({ context }: About): boolean {
  return context.sourceType === 'owned-post-reply';
}

/** About a reply that should promise nothing. */
export const COMMITMENT =
  'They asked about pricing, support, a call, or a DM. The draft is told not to promise any of those. Make sure it does not before you approve.';

/** On Reddit the title says half of it. */
export function postText({ context }: About, between = ' — '): string {
  const { title = '', postText, tweetText } = context;
  const text = postText || tweetText || '';
  return text.startsWith(title) ? text : [title, text].filter(Boolean).join(between);
}

export function postUrl({ context }: About): string {
  return context.tweetUrl || context.postUrl || '';
}

/** What corrections of this draft are filed under. */
export function feedbackContext({ context }: About): string {
  return context.topic || context.hashtag || context.author || '';
}

/** Which post was the wrong one, if the draft is rejected. */
export function draftTarget(draft: About) {
  return {
    postUrl: draft.context.postUrl || draft.context.tweetUrl || '',
    postTitle: (draft.context.postText || draft.context.title || '').slice(0, 300),
    author: postAuthor(draft),
  };
}
