// Agents that write posts of the user's own: there is nothing to look for, and several versions to choose from.

import type { PlatformKey } from '../../../shared/shared.ts';
import { editor } from '../editor.ts';
import { type Kind, type Subject, sure, type Written } from './subject.ts';

interface Posting {
  site: string;
  what: string;
  card: Kind['draft'];
  button: string;
  limit?: number;
  write(): Promise<Written>;
  publish(text: string): ReturnType<NonNullable<Subject['publish']>>;
}

const posting = ({ site, what, card, button, limit, write, publish }: Posting): Kind => ({
  intro: `Your agent generates ${what} from your topics. Nothing is published until you approve.`,
  searching: `Generating ${what}...`,
  ...{ isLive: false, draft: card, limit },
  publishing: { button, doing: `Posting to ${site}`, done: `Posted to ${site}`, failed: 'Post failed' },
  async begin() {
    const again = async () => {
      const written = await write();
      if (!written.text.trim()) throw new Error('Failed to generate post. Check your AI settings.');
      return written;
    };
    return { written: await again(), write: again, publish };
  },
});

export const posts: Partial<Record<PlatformKey, Kind>> = {
  'twitter-post': posting({
    ...{ site: 'X', what: 'an original tweet', button: 'Post on X →', limit: 280 },
    card: { title: 'Your tweet', hint: 'new original tweet', badge: 'Original Post' },
    async write() {
      const { tweet: text, options } = await tarvo.generateTrialPost({ ...editor.agent });
      return { text, options };
    },
    publish: (tweetText) => tarvo.executeTrialPost({ tweetText, agentId: editor.agent.agentId }),
  }),
  'threads-post': posting({
    ...{ site: 'Threads', what: 'an original Threads post', button: 'Post on Threads →' },
    card: { title: 'Your thread', hint: 'new original post', badge: 'Threads Post' },
    async write() {
      const { post: text, options } = await tarvo.generateTrialThreadsPost({ ...editor.agent });
      return { text, options };
    },
    publish: (postText) => tarvo.executeTrialThreadsPost({ postText, agentId: editor.agent.agentId }),
  }),
  'linkedin-post': posting({
    ...{ site: 'LinkedIn', what: 'a LinkedIn post', button: 'Post to LinkedIn →' },
    card: { title: 'Generated post', hint: 'will be posted to LinkedIn', badge: 'LinkedIn Post' },
    async write() {
      const { post } = sure(await tarvo.findTrialLinkedInPost({ ...editor.agent }));
      return { text: post.postText, options: post.options };
    },
    publish: (postText) => tarvo.executeTrialLinkedInPost({ postText, agentId: editor.agent.agentId }),
  }),
};
