// Sends a comment, whether a run wrote it or the user approved it.

import type { PageWork, PublishResult } from '../../engine/engine.ts';
import type { DraftContext, FacebookConfig, Ms } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { orRefusal, publishOnce } from '../common/common.ts';
import { changeState, enterTarget, type State } from './state.ts';

export interface Comment {
  post: Pick<DraftContext, 'postUrl' | 'postKey'>;
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
}

export function sendComment(
  work: PageWork<FacebookConfig>,
  { post, text, isReviewed, firstAttemptAt }: Comment,
): Promise<PublishResult> {
  const { page } = work;
  const { postUrl = '' } = post;
  return orRefusal(() =>
    publishOnce<State>(work, {
      text,
      isReviewed,
      firstAttemptAt,
      platform: 'facebook',
      changeState,
      enter(state, at) {
        enterTarget(state, post, at);
        // A comment that the site did not confirm may turn up later.
        return () => {};
      },
      async send(outgoing) {
        await facebook.executeComment(page, postUrl, outgoing);
        return {};
      },
      find: async () => ((await facebook.findComment(page, postUrl, text)) ? {} : undefined),
    }),
  );
}
