// Sends a comment, whether a run wrote it or the user approved it.

import type { PageWork, PublishResult } from '../../engine/engine.ts';
import type { LinkedinCommentConfig, Ms } from '../../shared/shared.ts';
import { linkedin, SendError, showsText } from '../../sites/sites.ts';
import { orRefusal, publishOnce } from '../common/common.ts';
import { changeState, engage, type PostNames, type State } from './state.ts';

export interface Comment {
  /** Its text where it is known. */
  post: PostNames & { url: string; text?: string };
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
}

export function sendComment(
  work: PageWork<LinkedinCommentConfig>,
  { post, text, isReviewed, firstAttemptAt }: Comment,
): Promise<PublishResult> {
  const { page, config } = work;
  let isSent = false;
  return orRefusal(() =>
    publishOnce<State>(work, {
      text,
      isReviewed,
      firstAttemptAt,
      platform: 'linkedin',
      account: config.linkedinHandle,
      changeState,
      async lastLook() {
        if (!post.text || (await linkedin.showsPost(page, post.text))) return;
        throw new SendError('LinkedIn shows another post than the one that was chosen', 'other-post');
      },
      enter(state, at) {
        isSent = true;
        engage(state, post, at);
        // A comment that the site did not confirm may stand there all the same.
        return () => {};
      },
      async send(outgoing) {
        await linkedin.executeComment(page, post.url, outgoing);
        return {};
      },
      async find() {
        await linkedin.navigate(page, post.url);
        if (await showsText(page, text)) return {};
        if (isSent) throw new Error('It may still turn up.');
        return undefined;
      },
    }),
  );
}
