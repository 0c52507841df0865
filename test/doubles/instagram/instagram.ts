// A stand-in for Instagram, to be used with a real browser. It behaves like the site: what people write is
// stored and appears later, pictures load while scrolling, and visitors have to log in. Tests and the sandbox
// can change everything on it, and choose what goes wrong.

import { readFileSync } from 'node:fs';
import { accountId, cookie, createFeed, type Feed } from '../feed/feed.ts';
import { type ChatTrouble, createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Person, readPeople } from './people.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';

export interface InstagramDouble extends Feed {
  /** For `serveSites({ 'instagram.com': instagram.site })`. */
  site: Site;
  /** Profiles by handle. People who are not included, but have written something, get a simple one. */
  people: Map<string, Person>;
  letters: Letters;
  /** People who accept messages from nobody. */
  closed: Set<string>;
  /** How long the site takes to process a comment, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Every page redirects to a check whether the user is human. */
  challenges?: boolean;
  /** Comments are refused, and the site says so. */
  refuses?: boolean;
  /**
   * What gets lost when a comment is sent: the click; the comment, although the editor becomes empty; or the
   * site's answer.
   */
  loses?: 'click' | 'comment' | 'answer';
  chat?: ChatTrouble;
  /** Messages appear for a moment, until the site has refused them. */
  writesTooMuch?: boolean;
  /** Conversations have their own page, as for some real accounts. */
  opensPages?: boolean;
  /** Editors accept only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
}

/** Without `conversations`, the site contains people who have been showing their work for a while. */
export function createInstagram({
  conversations = file('posts.txt'),
  people = file('people.txt'),
  thinks = 400,
} = {}): InstagramDouble {
  let posts = 0;
  const feed = createFeed({
    conversations,
    newId: () => `DN${(91_000_000 + 7919 * posts++).toString(36)}-q`,
    cookies: (name, session) => [
      { ...cookie('sessionid', session, '.instagram.com'), httpOnly: true },
      cookie('ds_user_id', accountId(name), '.instagram.com'),
    ],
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
