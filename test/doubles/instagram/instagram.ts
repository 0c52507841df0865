// A stand-in of Instagram for a real browser. It behaves like the site: what people write is stored and shows up
// later, pictures come while one scrolls, and who is a stranger has to log in. Tests and the sandbox can change
// everything on it and tell it what goes wrong.

import { readFileSync } from 'node:fs';
import { cookie, createFeed, type Feed } from '../feed/feed.ts';
import { type ChatTrouble, createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Person, readPeople } from './people.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';

export interface InstagramDouble extends Feed {
  /** For `serveSites({ 'instagram.com': instagram.site })`. */
  site: Site;
  /** By handle; who only writes has a profile all the same. */
  people: Map<string, Person>;
  letters: Letters;
  /** People who take messages from nobody. */
  closed: Set<string>;
  /** How long the site thinks about a comment that was sent, in milliseconds. */
  thinks: number;
  /** To be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Every page leads to the question whether somebody is there. */
  challenges?: boolean;
  /** Comments are refused, and the site says so. */
  refuses?: boolean;
  /** What gets lost when a comment is sent: the click; the comment although the box empties; or the answer. */
  loses?: 'click' | 'comment' | 'answer';
  chat?: ChatTrouble;
  /** Messages are shown for a moment, until the site has refused them. */
  writesTooMuch?: boolean;
  /** Conversations have a page of their own, as some accounts see them. */
  opensPages?: boolean;
  /** Boxes take only so many characters of a text that arrives at once. */
  takesAtOnce?: number;
}

/** Without `conversations` it holds people who have been showing their work for a while. */
export function createInstagram({
  conversations = file('posts.txt'),
  people = file('people.txt'),
  thinks = 400,
} = {}): InstagramDouble {
  let posts = 0;
  const feed = createFeed({
    conversations,
    newId: () => `DN${(91_000_000 + 7919 * posts++).toString(36)}-q`,
    cookies: (_name, session) => [{ ...cookie('sessionid', session, '.instagram.com'), httpOnly: true }],
  });
  const instagram: InstagramDouble = {
    ...feed,
    people: readPeople(people),
    letters: createLetters(),
    closed: new Set(),
    thinks,
    trouble: {},
    site: (request) => serve(instagram, request),
  };
  return instagram;
}

function file(name: string): string {
  return readFileSync(new URL(name, import.meta.url), 'utf8');
}
