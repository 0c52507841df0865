// Describes what a draft answers or is about, in the terms of its site.

import { type Agent, type PendingDraft, platformChannel } from '../../../shared/shared.ts';

type About = Pick<PendingDraft, 'context'>;

/** A person's name in the site's form. Names of people and communities stay unchanged. */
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

/** Shown next to a reply that must not promise anything. */
export const COMMITMENT =
  'They asked about pricing, support, a call, or a DM. The draft is told not to promise any of those. Make sure it does not before you approve.';

/** Includes the title, which is an important part of a post on Reddit. */
export function postText({ context }: About, between = ' — '): string {
  const { title = '', postText, tweetText } = context;
  const text = postText || tweetText || '';
  return text.startsWith(title) ? text : [title, text].filter(Boolean).join(between);
}

export function postUrl({ context }: About): string {
  return context.tweetUrl || context.postUrl || '';
}

/** The topic under which the agent stores corrections of this draft. */
export function feedbackContext({ context }: About): string {
  return context.topic || context.hashtag || context.author || '';
}

/** The post that the agent should not use again if the draft is rejected. */
export function draftTarget(draft: About) {
  return {
    postUrl: draft.context.postUrl || draft.context.tweetUrl || '',
    postTitle: (draft.context.postText || draft.context.title || '').slice(0, 300),
    author: postAuthor(draft),
  };
}
