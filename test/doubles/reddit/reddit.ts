// A stand-in for Reddit, to be used with a real browser. It behaves like the site: what people write is
// stored, appears a moment later, and is still there the next day. Tests and the sandbox can change
// everything on it, and choose what goes wrong.

import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { CookieData } from 'puppeteer-core';
import { type ChatTrouble, createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Comment, type Person, type Post, readThreads, regular } from './content.ts';
import { serve } from './serve.ts';

export type { Comment, Person, Post } from './content.ts';

export interface RedditDouble {
  /** For `serveSites({ 'reddit.com': reddit.site })`. */
  site: Site;
  /** Everything in the posts can be changed at any time, including the order of the comments. */
  posts: Post[];
  /** Adds threads in the text format of `content.ts`, and returns them. */
  write(threads: string): Post[];
  /** A comment that has answers leaves an empty place. */
  delete(comment: Comment): void;
  person(name: string): Person;
  /**
   * Logs somebody in. Returns a cookie for `browser.setCookie`. People use the login page, which accepts any
   * name.
   */
  session(name: string): CookieData;
  /** The user name of a session. */
  account(session: string | undefined): string | undefined;
  /** Ends one session, or all. */
  logOut(session?: string): void;
  newId(): string;
  /** Private messages. */
  letters: Letters;
  /** People who accept messages from nobody, in lower case. */
  closed: Set<string>;
  /** How long the site takes to process what was sent, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Pages whose address contains this text show only the notice that the account reads too much. */
  blocks?: string;
  chat?: ChatTrouble;
  /** Comments, posts and messages are refused because the account writes too many. */
  writesTooMuch?: boolean;
  /**
   * What gets lost when a comment or a post is sent: `keys`: the key press; `comment`: the text, although the
   * page thinks that it was sent; `answer`: the site's answer, although the text was stored; `truth`: the
   * same, but the site reports an error.
   */
  loses?: 'keys' | 'comment' | 'answer' | 'truth';
  /** The page's script leads users to their own profile, after the page has loaded. */
  redirectsLate?: boolean;
  /** Programs cannot read the list of a subreddit's rules, while people see it on its pages. */
  hidesRules?: boolean;
  /** The notice that every new post gets at once. */
  notice?: string;
}

/** Without `threads`, the site contains subreddits in which people have been talking for a while. */
export function createReddit({ threads = townTalk(), thinks = 600 } = {}): RedditDouble {
  const sessions = new Map<string, string>();
  const people = new Map<string, Person>();
  let things = 46_656;
  const reddit: RedditDouble = {
    site: (request) => serve(reddit, request),
    posts: [],
    write(text) {
      const posts = readThreads(text, reddit.newId);
      reddit.posts.push(...posts);
      return posts;
    },
    delete(comment) {
      const post = reddit.posts.find(({ comments }) => comments.includes(comment));
      const isAnswered = post?.comments.some(({ parent }) => parent === comment.id);
      if (isAnswered) Object.assign(comment, { author: '[deleted]', text: '[deleted]' });
      else post?.comments.splice(post.comments.indexOf(comment), 1);
    },
    person(name) {
      const person = people.get(name.toLowerCase()) ?? regular(name);
      people.set(name.toLowerCase(), person);
      return person;
    },
    session(name) {
      const value = randomUUID();
      sessions.set(value, name);
      const expires = Math.floor(Date.now() / 1000) + 365 * 86_400;
      const cookie = { name: 'reddit_session', value, domain: '.reddit.com', path: '/', expires };
      return { ...cookie, secure: true, httpOnly: true };
    },
    account: (session = '') => sessions.get(session),
    logOut(session) {
      if (session) sessions.delete(session);
      else sessions.clear();
    },
    newId: () => (things++).toString(36),
    letters: createLetters(),
    closed: new Set(),
    thinks,
    trouble: {},
  };
  reddit.write(threads);
  return reddit;
}

const townTalk = () => readFileSync(new URL('threads.txt', import.meta.url), 'utf8');
