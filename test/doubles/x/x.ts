// A stand-in for X, to be used with a real browser. It behaves like the site: what people write is stored and
// appears later, lists grow while scrolling, and editors handle their input themselves. Tests and the sandbox
// can change everything on it, and choose what goes wrong.

import { readFileSync } from 'node:fs';
import { accountId, cookie, createFeed, type Feed } from '../feed/feed.ts';
import { type ChatTrouble, createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Person, readPeople } from './people.ts';
import { serve } from './serve.ts';

export type { Feed, Post } from '../feed/feed.ts';
export type { Person } from './people.ts';

export interface XDouble extends Feed {
  /** For `serveSites({ 'x.com': x.site, 'twitter.com': x.site })`. */
  site: Site;
  /** The profiles. People who are not included have only a name. */
  people: Person[];
  person(handle: string): Person;
  /** Private messages. */
  letters: Letters;
  /** People who accept messages from nobody, in lower case. */
  closed: Set<string>;
  /** Who follows whom: "ada mila", in lower case. */
  follows: Set<string>;
  /** Whether one follows the other. */
  isFollowing(one: string, other: string): boolean;
  /** How long the site takes to process a post, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** A notice above everything else on the page. */
  notice?: string;
  /** Visitors who are not logged in see nothing at all. */
  isClosed?: boolean;
  /** Posts are refused, as for an account that writes too many. A number is used as the status. */
  refuses?: boolean | number;
  /** What gets lost when a post is sent: the click; or the site's answer, although the post was stored. */
  loses?: 'click' | 'answer';
  /**
   * An unusual form of the site's answer: inside another object, without the post that it answers, or with a
   * wrong one.
   */
  answers?: 'wrapped' | 'bare' | 'elsewhere';
  /** Editors accept only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
  chat?: ChatTrouble;
  /** Profiles show the person, but an error in place of their posts. */
  slowDown?: boolean;
  /** Pages of posts show an error in place of everything. */
  losesPosts?: boolean;
  /** Profiles show nobody. */
  blankProfiles?: boolean;
  /** Clicks on "Reply" have no effect. */
  deafReply?: boolean;
}

/** Without `conversations`, the site contains people who have been talking for a while. */
export function createX({ conversations = townTalk(), people = townPeople(), thinks = 400 } = {}): XDouble {
  let posts = 0n;
  const feed = createFeed({
    conversations,
    newId: () => `${1_870_000_000_000_000_000n + 7919n * posts++}`,
    cookies: (name, session) => [
      { ...cookie('auth_token', session, '.x.com'), httpOnly: true },
      cookie('twid', `u%3D${accountId(name)}`, '.x.com'),
    ],
  });
  const x: XDouble = {
    ...feed,
    people: readPeople(people),
    person(handle) {
      const isThey = (person: Person) => person.handle.toLowerCase() === handle.toLowerCase();
      return x.people.find(isThey) ?? { handle, name: handle, bio: '', followers: 0, marks: [] };
    },
    isFollowing: (one, other) => x.follows.has(`${one} ${other}`.toLowerCase()),
    site: (request) => serve(x, request),
    letters: createLetters(),
    closed: new Set(),
    follows: new Set(),
    thinks,
    trouble: {},
  };
  return x;
}

const townPeople = () => readFileSync(new URL('people.txt', import.meta.url), 'utf8');
const townTalk = () => readFileSync(new URL('posts.txt', import.meta.url), 'utf8');
