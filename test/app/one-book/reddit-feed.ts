// Makes the stand-in for Reddit look like a feed of short posts, for tests that do the same on every site.
// Each post is a thread in one subreddit, and its answers are the comments.

import { HOUR } from '../../../src/shared/shared.ts';
import { createFeed, type Post } from '../../doubles/feed/feed.ts';
import { createReddit } from '../../doubles/reddit/reddit.ts';

export function createRedditFeed(conversations: string) {
  const reddit = createReddit({ threads: '', thinks: 20 });
  const plain = { likes: 0, marks: [], repostedBy: [] };
  const feed = {
    site: reddit.site,
    session: (name: string) => [reddit.session(name)],
    get posts(): Post[] {
      return reddit.posts.flatMap(({ id, author, title, text, created, comments }) => [
        { ...plain, id, author, text: `${title}\n${text}`, created },
        ...comments.map((comment) => ({ ...plain, ...comment, parent: comment.parent ?? id })),
      ]);
    },
    write(text: string): Post[] {
      const { posts } = createFeed({ conversations: text, newId: reddit.newId, cookies: () => [] });
      for (const { id, author, text: title, created } of posts) {
        const thread = { id, author, title, text: 'How do others do it?', comments: [], marks: [] };
        // Agents do not answer very new posts.
        reddit.posts.push({ ...thread, subreddit: 'SaaS', created: created - HOUR, score: 9, sort: 'best' });
      }
      return posts;
    },
    post(author: string, text: string, parent?: string): Post {
      const comment = { id: reddit.newId(), author, text, created: Date.now(), score: 1 };
      reddit.posts.find(({ id }) => id === parent)?.comments.push(comment);
      return { ...plain, ...comment, parent };
    },
    answers: ({ id }: Post) => feed.posts.filter(({ parent }) => parent === id),
    by: (name: string) => feed.posts.filter(({ author }) => author.toLowerCase() === name),
  };
  feed.write(conversations);
  return feed;
}
