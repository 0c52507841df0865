// What a draft answers or is about, in the words of its site.

import { type Agent, type PendingDraft, platformChannel } from '../../../shared/shared.ts';

type About = Pick<PendingDraft, 'context'>;

/** A person's name as the site writes it; names of people and communities stay as they are. */
export function personName({ platform }: Pick<Agent, 'platform'>, name: string | undefined): string {
  if (!name) return '';
  if (/^(@|r\/|u\/)|\s/.test(name)) return name;
  return (platformChannel(platform) === 'reddit' ? 'u/' : '@') + name;
}

/** The author of the post. */
export function postAuthor({ context }: About): string {
  return context.postAuthor || context.author || '';
}

/** True for a comment under one of the user's own posts. */
export function isOnOwnPost({ context }: About): boolean {
  return context.sourceType === 'owned-post-reply';
}

/** Shown beside a reply that should promise nothing. */
export const COMMITMENT =
  'They asked about pricing, support, a call, or a DM. The draft is told not to promise any of those. Make sure it does not before you approve.';

/** On Reddit the title is half of what the post says. */
export function postText({ context }: About, between = ' — '): string {
  const { title = '', postText, tweetText } = context;
  const text = postText || tweetText || '';
  return text.startsWith(title) ? text : [title, text].filter(Boolean).join(between);
}

export function postUrl({ context }: About): string {
  return context.tweetUrl || context.postUrl || '';
}

/** The topic under which corrections of this draft are stored. */
export function feedbackContext({ context }: About): string {
  return context.topic || context.hashtag || context.author || '';
}

/** The post that was the wrong one, if the draft is rejected. */
export function draftTarget(draft: About) {
  return {
    postUrl: draft.context.postUrl || draft.context.tweetUrl || '',
    postTitle: (draft.context.postText || draft.context.title || '').slice(0, 300),
    author: postAuthor(draft),
  };
}
