// Sends a comment, whether a run wrote it or the user approved it.

import type { PublishResult } from '../../engine/engine.ts';
import type { Ms } from '../../shared/shared.ts';
import { instagram, SendError } from '../../sites/sites.ts';
import { orRefusal, publishOnce } from '../common/common.ts';
import type { Pages } from './pages.ts';
import type { InstagramWork } from './settings.ts';
import { changeState, enterTarget, type State } from './state.ts';

export interface Comment {
  url: string;
  author?: string;
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
}

/** The account has no page left, or the site wants less of it: nothing was tried, and later it may work. */
export const LATER = 'rate-limited';

export function sendComment(
  work: Omit<InstagramWork, 'chat'>,
  pages: Pages,
  { url, author, text, isReviewed, firstAttemptAt }: Comment,
): Promise<PublishResult> {
  const takePage = () => {
    if (pages.take()) return;
    throw new SendError(`Not commented: ${pages.blockedReason(1, 0)}.`, LATER);
  };
  return orRefusal(() =>
    publishOnce<State>(work, {
      text,
      isReviewed,
      firstAttemptAt,
      platform: 'instagram',
      account: work.config.instagramHandle,
      changeState,
      enter(state, at) {
        enterTarget(state, { postUrl: url, author }, at);
        // A comment that the site did not confirm may stand there all the same.
        return () => {};
      },
      async send(outgoing) {
        takePage();
        await instagram.executeComment(work.page, url, outgoing);
        return {};
      },
      async find() {
        takePage();
        return (await instagram.findComment(work.page, url, text)) ? {} : undefined;
      },
    }),
  );
}
