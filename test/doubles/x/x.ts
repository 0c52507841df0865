// A stand-in of X for a real browser. It behaves like the site: what people write is stored and shows up
// later, lists grow while one scrolls, and editors take their input themselves. Tests and the sandbox can
// change everything on it and tell it what goes wrong.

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
  /** Who they are; somebody who is not among them has only a name. */
  people: Person[];
  person(handle: string): Person;
  /** What people write to each other alone. */
  letters: Letters;
  /** People who take messages from nobody, in lower case. */
  closed: Set<string>;
  /** Who follows whom: "ada mila", in lower case. */
  follows: Set<string>;
  /** Whether one follows the other. */
  isFollowing(one: string, other: string): boolean;
  /** How long the site thinks about a post that was sent, in milliseconds. */
  thinks: number;
  /** To be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** What the page says above everything else. */
  notice?: string;
  /** Strangers see nothing at all. */
  isClosed?: boolean;
  /** Posts are refused, as those of an account that writes too many; with a status where one is named. */
  refuses?: boolean | number;
  /** What gets lost when a post is sent: the click; or the answer to the page, although the post is there. */
  loses?: 'click' | 'answer';
  /** A form of the answer that few posts get: inside another object, without the post it answers, or with a wrong one. */
  answers?: 'wrapped' | 'bare' | 'elsewhere';
  /** Editors take only so many characters of a text that arrives at once. */
  takesAtOnce?: number;
  chat?: ChatTrouble;
  /** Profiles show the person, and in place of their posts that something went wrong. */
  slowDown?: boolean;
  /** Pages of people show nobody. */
  blankProfiles?: boolean;
  /** Clicks on "Reply" do nothing. */
  deafReply?: boolean;
}

/** Without `conversations` it holds people who have been talking for a while. */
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
