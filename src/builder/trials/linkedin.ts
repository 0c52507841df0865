// Agents on LinkedIn write their first post, or comment on their first one, while the user watches.

import type { Handlers } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { refusalOf, type TrialDesk } from './trial-desk.ts';

export function linkedinTrial(trial: TrialDesk, { sendLog }: Pick<Host, 'sendLog'>): Handlers {
  return {
    async 'find-trial-linkedin-post'(ob) {
      const announce = (topic: string) => `Generating LinkedIn post on: ${topic}`;
      try {
        // `announce` is a callback because the topic is known only inside `writePosts`, which
        // returns it together with the texts.
        const { topic, options } = await trial.writePosts('linkedin-post', ob, {
          announce,
          otherwise: 'professional development',
        });
        // The first option is the post that is shown, and the full list goes along in `options`.
        // With an empty list `postText` is undefined, which leads to the error answer below.
        const [postText] = options;
        return postText
          ? { ok: true, post: { topic, postText, options } }
          : { ok: false, error: 'Could not generate a post. Check your AI provider settings.' };
      } catch (error) {
        // An exception from writing becomes an ordinary answer here, so the request does not
        // reject.
        return refusalOf(error);
      }
    },

    'execute-trial-linkedin-post': ({ postText: content, agentId }) =>
      trial.publish('linkedin-post', agentId, {
        type: 'post',
        content,
        context: {},
        posting: 'Posting to LinkedIn...',
      }),

    async 'find-trial-linkedin-comment'(ob) {
      const found = await trial.find('linkedin-comment', ob, {
        searching: 'Searching LinkedIn for a post to comment on...',
        nothing: 'No suitable post found. Try adding more keywords.',
        mustPick: true,
        skipped: { excludeIds: ob.trialSkipLinkedinIds ?? [] },
      });
      if (!('target' in found)) return found;
      const { id, context } = found.target;
      // Removes the prefix only at the start of the id: 'act:123' becomes '123', and an id without
      // it stays as it is.
      const postId = id.replace(/^act:/, '');
      const { postUrl: url = '', author = '', postText: text = '', keyword = '' } = context;
      return { ok: true, post: { postId, url, author, text, keyword } };
    },

    async 'generate-trial-linkedin-comment'({ ob, postText, author }) {
      // Logs under the agent's id, before and after writing, so that the user can follow a step
      // that has no page to watch.
      const say = (msg: string) => sendLog({ level: 'info', msg, agentId: ob.agentId });
      say(`Drafting a comment in ${ob.personaName || 'your'} voice…`);
      const { text: comment, reason } = await trial.write('linkedin-comment', ob, { postText, author });
      // An empty text means that no comment was written. The log then gives the reason, or 'no
      // comment produced' when there is none.
      say(comment ? `Draft: "${comment}"` : `Held back: ${reason || 'no comment produced'}`);
      // Both fields are returned even without a comment, so the page can show why nothing was
      // drafted.
      return { comment, reason };
    },

    'execute-trial-linkedin-comment': ({ postUrl, commentText: content, agentId, author = '' }) =>
      trial.publish('linkedin-comment', agentId, {
        type: 'comment',
        content,
        context: { postUrl, author },
        posting: 'Posting your LinkedIn comment...',
      }),
  };
}
