// The trial of agents that write posts. They need no search, and the user can choose between several
// versions.

import type { PlatformKey } from '../../../shared/shared.ts';
import { editor } from '../editor.ts';
import { type Kind, type Subject, valueOrThrow, type Written } from './subject.ts';

interface Posting extends Pick<Kind, 'namesModel' | 'limit'> {
  site: string;
  /** Such as "an original tweet", "your tweet" and "tweet". */
  what: [some: string, yours: string, name: string];
  card: Kind['draft'];
  button: string;
  /** The titles while the post is being published, and afterwards. */
  doing: string;
  done: string;
  write(): Promise<Written>;
  /**
   * Taken from Subject, so the signature here follows any change there.
   */
  publish(text: string): ReturnType<NonNullable<Subject['publish']>>;
}

/**
 * Turns the short description of a site into a full Kind. `what` supplies the intro, the searching
 * line, and the noun for the hint and the error, in that order. The rest, `texts`, holds the
 * button and the two titles.
 */
const posting = ({ site, what, card, limit, namesModel, write, publish, ...texts }: Posting): Kind => ({
  site,
  isLive: false,
  writes: 'post',
  draft: card,
  limit,
  namesModel,
  intro: `Your agent generates ${what[0]} from your topics. Nothing is published until you approve.`,
  searching: `Generating ${what[1]}...`,
  publishing: {
    button: texts.button,
    failed: 'Post failed',
    hint: `This will open your browser and publish the ${what[2]}`,
    // The name that status() passes in is ignored, as a new post is addressed to nobody.
    doing: () => texts.doing,
    done: () => texts.done,
  },
  // There is no search, so the subject has no `found` and the first text is written right here. If
  // that fails, begin() rejects and there is no subject at all.
  async begin() {
    // The first text and each later one go through the same check. A text of nothing but spaces
    // throws, so it does not end up as a skipped post.
    const again = async () => {
      const written = await write();
      if (written.text.trim()) return written;
      throw new Error(`Failed to generate ${what[2]}. Check your AI settings.`);
    };
    return { written: await again(), write: again, publish };
  },
});

export const posts: Partial<Record<PlatformKey, Kind>> = {
  'twitter-post': posting({
    site: 'X',
    button: 'Post on X →',
    doing: 'Posting your tweet...',
    done: 'Posted',
    limit: 'site',
    namesModel: true,
    what: ['an original tweet', 'your tweet', 'tweet'],
    card: { title: 'Your tweet', hint: 'new original tweet', badge: 'Original Post' },
    async write() {
      // The settings are copied at the moment of the call, so a later run picks up what the user
      // has changed in the editor since.
      const { tweet: text, options } = await tarvo.generateTrialPost({ ...editor.agent });
      return { text, options };
    },
    publish: (tweetText) => tarvo.executeTrialPost({ tweetText, agentId: editor.agent.agentId }),
  }),
  'threads-post': posting({
    site: 'Threads',
    button: 'Post on Threads →',
    doing: 'Posting to Threads...',
    done: 'Posted to Threads',
    what: ['an original Threads post', 'your Threads post', 'post'],
    card: { title: 'Your thread', hint: 'new original post', badge: 'Threads Post' },
    async write() {
      const { post: text, options } = await tarvo.generateTrialThreadsPost({ ...editor.agent });
      return { text, options };
    },
    publish: (postText) => tarvo.executeTrialThreadsPost({ postText, agentId: editor.agent.agentId }),
  }),
  'linkedin-post': posting({
    site: 'LinkedIn',
    button: 'Post to LinkedIn →',
    doing: 'Posting to LinkedIn...',
    done: 'Posted to LinkedIn',
    what: ['a LinkedIn post', 'a LinkedIn post', 'post'],
    card: { title: 'Generated post', hint: 'will be posted to LinkedIn', badge: 'LinkedIn Post' },
    async write() {
      // This answer is a result that may have failed, so it is unwrapped first; the two sites
      // above hand over the text directly.
      const { post } = valueOrThrow(await tarvo.findTrialLinkedInPost({ ...editor.agent }));
      return { text: post.postText, options: post.options };
    },
    publish: (postText) => tarvo.executeTrialLinkedInPost({ postText, agentId: editor.agent.agentId }),
  }),
};
