// Agents on Threads write their first post, or answer their first one, while the user watches.

import type { Handlers } from '../../shared/shared.ts';
import type { TrialDesk } from './trial-desk.ts';

/**
 * Maps requests from the page to calls on the shared trial desk, for a first post and a first
 * reply. The page carries the state between the steps: it receives drafts or a found post, and
 * sends the approved text back with the agent's id. Drafting and searching work from the entered
 * settings in `ob`, publishing only from that id.
 */
export function threadsTrial(trial: TrialDesk): Handlers {
  return {
    async 'generate-trial-threads-post'(ob) {
      const announce = (topic: string) => `Generating thread on: ${topic}`;
      const { topic, options } = await trial.writePosts('threads-post', ob, {
        announce,
        otherwise: 'building in public',
      });
      // The desk returns an empty list if the module wrote nothing, and the page then gets an
      // empty post.
      return { post: options[0] ?? '', topic, options };
    },

    'execute-trial-threads-post': ({ postText: content, agentId }) =>
      trial.publish('threads-post', agentId, {
        type: 'post',
        content,
        context: {},
        posting: 'Posting your thread...',
      }),

    async 'find-trial-threads-post'(ob) {
      const found = await trial.find('threads-reply', ob, {
        searching: 'Searching Threads for a post to reply to...',
        nothing: 'No suitable post found. Try adding more keywords.',
        mustPick: true,
        skipped: { excludeIds: ob.trialSkipThreadIds ?? [] },
      });
      // A result without a `target` is a refusal or a search that is over, and the page gets it
      // unchanged, with any login code.
      if (!('target' in found)) return found;
      const { id, context } = found.target;
      const { postUrl: url = '', author = '', postText: text = '' } = context;
      return { ok: true, post: { id, url, author, text } };
    },

    async 'generate-trial-threads-reply'({ ob, postText, author }) {
      const { text: reply, reason } = await trial.write('threads-reply', ob, { postText, author });
      return { reply, reason };
    },

    'execute-trial-threads-reply': ({ postUrl, replyText: content, agentId, author = '' }) =>
      trial.publish('threads-reply', agentId, {
        type: 'reply',
        content,
        context: { postUrl, author },
        posting: 'Posting your Threads reply...',
      }),
  };
}
