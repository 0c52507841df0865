// Sends a post, whether a run wrote it or the user approved it.

import type { PageWork, PublishResult } from '../../engine/engine.ts';
import type { Ms } from '../../shared/shared.ts';
import { linkedin, showsText } from '../../sites/sites.ts';
import { enterPost, orRefusal, publishOnce, say } from '../common/common.ts';
import type { PostConfig } from './settings.ts';
import { changeState, type State } from './state.ts';

export interface Post {
  text: string;
  /** By the user. */
  isReviewed: boolean;
  /** The next run's post waits for a while after it. */
  isRun?: true;
  /** The address of the article behind it, when the text holds it. */
  link?: string;
  /** The change of the user's software that it is about. */
  commit?: string;
  /** A file. */
  picture?: string;
  firstAttemptAt?: Ms;
}

export function sendPost(work: PageWork<PostConfig>, post: Post): Promise<PublishResult> {
  const { page, config } = work;
  const { text, isReviewed, isRun, link, commit, picture, firstAttemptAt } = post;
  let isSent = false;
  return orRefusal(async () => {
    await linkedin.openFeed(page);
    return publishOnce<State>(work, {
      text,
      isReviewed,
      added: link ? [link] : [],
      firstAttemptAt,
      platform: 'linkedin',
      account: config.linkedinHandle,
      changeState,
      enter(state, at) {
        isSent = true;
        const takeBack = enterPost(state, commit, at);
        const { lastPostAt } = state;
        if (isRun) state.lastPostAt = at;
        return (now) => {
          takeBack(now);
          if (now.lastPostAt === at) now.lastPostAt = lastPostAt;
        };
      },
      async send(outgoing) {
        const { postUrl, hasPicture } = await linkedin.executePost(page, outgoing, picture);
        if (picture && !hasPicture)
          say(work, 'LinkedIn took no picture: the post went out without it.', 'warn');
        return postUrl ? { postUrl } : {};
      },
      async find() {
        await linkedin.openFeed(page);
        if (await showsText(page, text)) return {};
        // A slow site may still show it.
        if (isSent) throw new Error('It may still turn up.');
        return undefined;
      },
    });
  });
}
