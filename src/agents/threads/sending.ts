// Sends a post or a reply, whether a run wrote it or the user approved it.

import type { Published, PublishResult } from '../../engine/engine.ts';
import { type Ms, messageOf } from '../../shared/shared.ts';
import { ownPosts, SendError, threads } from '../../sites/sites.ts';
import { confirmAccount, enterPost, orRefusal, publishOnce } from '../common/common.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, enterTarget, type State } from './state.ts';

type Sending = Omit<ThreadsWork, 'chat' | 'research'>;

interface Text {
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
}

export interface Reply extends Text {
  url: string;
  author?: string;
}

export function sendReply(work: Sending, reply: Reply): Promise<PublishResult> {
  const { page, persona } = work;
  const { url, author, text, isReviewed, firstAttemptAt } = reply;
  return orRefusal(async () => {
    const handle = await confirmAccount(work, 'threads', persona.threadsHandle);
    return publishOnce<State>(work, {
      text,
      isReviewed,
      firstAttemptAt,
      platform: 'threads',
      account: persona.threadsHandle,
      changeState,
      enter(state, at) {
        enterTarget(state, { id: threads.postId(url), author }, at);
        // A reply that the site did not confirm may stand there all the same.
        return () => {};
      },
      async send(outgoing): Promise<Published> {
        await threads.executeReply(page, url, outgoing);
        return {};
      },
      find: (since) => ownPosts.findOwnReply(page, url, { platform: 'threads', handle, text, since }),
    });
  });
}

export interface Post extends Text {
  /** The address of the article behind it, when the text holds it. */
  link?: string;
  /** The change of the user's software that it is about. */
  commit?: string;
}

/** The site confirms no post, so it is looked for on the profile. One that is not there may still turn up. */
export function sendPost(work: Sending, post: Post): Promise<PublishResult> {
  const { page, persona } = work;
  const { text, isReviewed, link, commit, firstAttemptAt } = post;
  return orRefusal(async () => {
    await threads.openHome(page);
    const handle = await confirmAccount(work, 'threads', persona.threadsHandle);
    let isSent = false;
    const find = (since: Ms) => ownPosts.findOwnPost(page, { platform: 'threads', handle, text, since });
    return publishOnce<State>(work, {
      text,
      isReviewed,
      added: link ? [link] : [],
      firstAttemptAt,
      platform: 'threads',
      account: persona.threadsHandle,
      changeState,
      enter(state, at) {
        isSent = true;
        return enterPost(state, commit, at);
      },
      async send(outgoing): Promise<Published> {
        // An earlier attempt was looked for on the profile.
        if (firstAttemptAt !== undefined) await threads.openHome(page);
        const begin = Date.now();
        await threads.executePost(page, outgoing);
        const found = await find(begin - CLOCKS_DIFFER_MS).catch((error) => messageOf(error));
        if (found && typeof found !== 'string') return found;
        throw new SendError(
          'Threads did not confirm the post, and it is not on your profile yet. Check there before you post it again.',
          'unconfirmed',
        );
      },
      async find(since) {
        const found = await find(since);
        if (isSent && !found) throw new Error('It may still turn up.');
        return found;
      },
    });
  });
}

const CLOCKS_DIFFER_MS = 10 * 60_000;
