// A stand-in of Reddit for a real browser. It behaves like the site: what people write is stored, shows up
// a moment later and is still there the next day. Tests and the sandbox can change everything on it and
// tell it what goes wrong.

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
  /** Everything in them can be changed at any time, also the order in which comments stand. */
  posts: Post[];
  /** Adds threads written down as `content.ts` tells, and gives them. */
  write(threads: string): Post[];
  /** A comment that was answered leaves an empty place. */
  delete(comment: Comment): void;
  person(name: string): Person;
  /** Logs somebody in, for `browser.setCookie`. People use the login page, which takes any name. */
  session(name: string): CookieData;
  /** The name behind a session. */
  account(session: string | undefined): string | undefined;
  /** Ends one session, or all. */
  logOut(session?: string): void;
  newId(): string;
  /** What people write to each other alone. */
  letters: Letters;
  /** People who take messages from nobody, in lower case. */
  closed: Set<string>;
  /** How long the site thinks about what was sent, in milliseconds. */
  thinks: number;
  /** To be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Pages whose address holds this are replaced by the notice that the account reads too much. */
  blocks?: string;
  chat?: ChatTrouble;
  /** Comments, posts and messages are refused because the account writes too many. */
  writesTooMuch?: boolean;
  /**
   * What gets lost when a comment or a post is sent: the press of the keys; the text, although the page takes
   * it for sent; or, although the text is there, the answer to the page, or its truth.
   */
  loses?: 'keys' | 'comment' | 'answer' | 'truth';
  /** The list of a community's rules is refused to programs; people find it on its pages. */
  hidesRules?: boolean;
  /** The notice that new posts get at once. */
  notice?: string;
}

/** Without `threads` it holds communities in which people have been talking for a while. */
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
