// An Instagram agent comments on its first post while the user watches.

import type { Handlers } from '../../shared/shared.ts';
import type { TrialDesk } from './trial-desk.ts';

/**
 * The steps share no state here: what the find step returns has to come back in the payloads of
 * the later two.
 */
export function instagramTrial(trial: TrialDesk): Handlers {
  return {
    async 'find-trial-instagram-post'(ob) {
      const found = await trial.find('instagram', ob, {
        searching: 'Searching Instagram for a post to comment on...',
        nothing: 'No suitable post found. Try adding more hashtags.',
        skipped: { excludeIds: ob.trialSkipInstagramIds ?? [] },
        onlyLatest: 'instagram',
      });
      // Without a `target` there is no post to unpack, and the answer of `trial.find` goes to the
      // page as it is.
      if (!('target' in found)) return found;
      const { id, context, image = '' } = found.target;
      // The page knows the post's text as `caption`, while the context calls it `postText`. The
      // generate step renames it back before writing.
      const { postUrl: url = '', postText: caption = '', author = '', hashtag = '' } = context;
      return { ok: true, post: { url, id, caption, author, hashtag, image } };
    },

    async 'generate-trial-instagram-comment'({ ob, caption: postText, author, hashtag }) {
      // A missing or empty hashtag becomes 'instagram' for the writing step only; publishing
      // passes on the hashtag as it was sent.
      const context = { postText, author, hashtag: hashtag || 'instagram' };
      return { comment: (await trial.write('instagram', ob, context)).text };
    },

    async 'execute-trial-instagram-comment'({
      postUrl,
      commentText: content,
      agentId,
      author = '',
      hashtag,
    }) {
      const result = await trial.publish('instagram', agentId, {
        type: 'comment',
        content,
        context: { postUrl, author, hashtag },
        posting: 'Posting your Instagram comment...',
      });
      // The error text is copied to `reason` on failure, so both fields hold the same message.
      return result.ok ? result : { ...result, reason: result.error };
    },
  };
}
