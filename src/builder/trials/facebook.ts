// A Facebook agent comments on its first post while the user watches.

import type { Handlers } from '../../shared/shared.ts';
import type { TrialDesk } from './trial-desk.ts';

/**
 * Each handler covers one step and keeps nothing between calls, so the page must send back the
 * post's fields when it asks for a comment and again when it publishes.
 */
export function facebookTrial(trial: TrialDesk): Handlers {
  return {
    async 'find-trial-facebook-post'(ob) {
      const found = await trial.find('facebook', ob, {
        searching: 'Searching Facebook for a post to comment on...',
        nothing: 'No suitable post found. Try adding more search keywords.',
        mustPick: true,
        skipped: { excludeKeys: ob.trialSkipFacebookKeys ?? [] },
        onlyLatest: 'facebook',
      });
      // A result without a `target` key goes back unchanged, so the page sees the answer of
      // `trial.find` itself.
      if (!('target' in found)) return found;
      const { id, context } = found.target;
      // The defaults replace only undefined fields. The one address then fills both `url` and
      // `permalink`, and the one text both `caption` and `text`.
      const { postUrl: url = '', postText: text = '', author = '', source = '', isReel = false } = context;
      return { ok: true, post: { url, permalink: url, id, caption: text, text, author, source, isReel } };
    },

    async 'generate-trial-facebook-comment'({ ob, postText, author, source }) {
      // An empty `source` also becomes 'facebook', because `||` replaces empty strings as well as
      // undefined.
      const context = { postText, author, source: source || 'facebook' };
      return { comment: (await trial.write('facebook', ob, context)).text };
    },

    async 'execute-trial-facebook-comment'({ commentText: content, agentId, ...post }) {
      const { postUrl, postKey, author = '', source, isReel = false } = post;
      const result = await trial.publish('facebook', agentId, {
        type: 'comment',
        content,
        context: { postUrl, postKey, author, source, isReel },
        posting: 'Posting your Facebook comment...',
      });
      // A failure carries its message twice, as `error` and as `reason`; a success passes through
      // untouched.
      return result.ok ? result : { ...result, reason: result.error };
    },
  };
}
