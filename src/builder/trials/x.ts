// Agents on X write their first post, or answer their first one, while the user watches.

import type { Handlers } from '../../shared/shared.ts';
import type { TrialDesk } from './trial-desk.ts';

/**
 * Turns the page's requests into calls on the shared trial desk, for a first tweet and a first
 * reply. Nothing is remembered here between two requests, so the page has to send the tweet's text
 * and author again for a draft, and its address for publishing. Failures of a search or a
 * publication come back as answers, while a failing model rejects the request.
 */
export function xTrial(trial: TrialDesk): Handlers {
  return {
    async 'generate-trial-post'(ob) {
      const announce = (topic: string) => `Generating tweet on: ${topic}`;
      const { topic, options } = await trial.writePosts('twitter-post', ob, {
        announce,
        otherwise: 'building in public',
      });
      return { tweet: options[0] ?? '', topic, options };
    },

    'execute-trial-post': ({ tweetText: content, agentId }) =>
      trial.publish('twitter-post', agentId, {
        type: 'post',
        content,
        context: {},
        posting: 'Posting your tweet...',
      }),

    async 'find-trial-tweet'(ob) {
      const found = await trial.find('twitter-reply', ob, {
        searching: 'Searching for a tweet to reply to...',
        nothing: 'No suitable tweet found. Try adding more keywords.',
        mustPick: true,
        skipped: { excludeIds: ob.trialSkipTweetIds ?? [] },
      });
      if (!('target' in found)) return found;
      const { id, context } = found.target;
      // The address has to reach the page, because the desk later derives the id of the reply from
      // it: two wordings for one tweet share one id.
      const { tweetUrl: url = '', author = '', postText: text = '' } = context;
      return { ok: true, tweet: { id, url, author, text } };
    },

    async 'generate-trial-reply'({ ob, tweetText, author }) {
      const { text: reply, reason } = await trial.write('twitter-reply', ob, { tweetText, author });
      return { reply, reason };
    },

    'execute-trial-reply': ({ tweetUrl, replyText: content, agentId, author = '' }) =>
      trial.publish('twitter-reply', agentId, {
        type: 'reply',
        content,
        context: { tweetUrl, author },
        posting: 'Posting your reply...',
      }),
  };
}
