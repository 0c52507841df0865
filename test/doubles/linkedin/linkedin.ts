// A stand-in of LinkedIn for a real browser. It behaves like the site: posts, comments, invitations and messages are
// stored and show up later, lists grow while one scrolls and forget what is out of view, and editors take their
// input themselves. Tests and the sandbox can change everything on it and tell it what goes wrong.

import { readFileSync } from 'node:fs';
import { cookie, createFeed, type Feed } from '../feed/feed.ts';
import { createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Person, readPeople, stranger } from './people.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';
export type { Person } from './people.ts';

/** People are named by their slugs. */
export interface Invitation {
  from: string;
  to: string;
  note: string;
}

export interface LinkedInDouble extends Feed {
  /** For `serveSites({ 'linkedin.com': linkedin.site })`. */
  site: Site;
  /** Also of people who only wrote something. */
  person(slug: string): Person;
  /** Adds people written down as in `people.ts`, or changes them. */
  introduce(people: string): void;
  people: Map<string, Person>;
  invitations: Invitation[];
  letters: Letters;
  /** The pictures of posts, by their ids. */
  pictures: Map<string, Buffer>;
  /** How long the site thinks about what was sent, in milliseconds. */
  thinks: number;
  /** To be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Programs that are not logged in see no profiles. */
  wall?: boolean;
  /** What the site says to the visitor above every page, such as that the account is restricted. */
  notice?: string;
  /** What it says there once the visitor has written the next comment, which it does not take. */
  afterComment?: string;
  /** Every page leads to a check of who the visitor is. */
  checkpoint?: boolean;
  /** What people write is refused, as that of an account that writes too much. */
  refuses?: boolean;
  /** What gets lost when something is sent: the click; or the answer to the page, although it is there. */
  loses?: 'click' | 'answer';
  /** The composer of posts takes only so many characters of a text that arrives at once. */
  takesAtOnce?: number;
  /** The composer of posts stands in a shadow root, as it does for some visitors. */
  shadow?: boolean;
  /** A conversation is open in the corner of every page. */
  chat?: boolean;
  /** A search for posts shows them as the feed does, as it does for some visitors. */
  classic?: boolean;
  /** Results of a search do not say which post they show; its link has to be copied from a menu. */
  nameless?: boolean;
  /** What the site shows of a copied link: itself, a button that leads there, or nothing. */
  copied?: 'link' | 'view' | 'nothing';
  /** What happens to an invitation: the site asks how one knows the person, takes no notes, or does nothing. */
  invitation?: 'asks-how' | 'no-note' | 'dead';
  /** What the site says after an invitation that it does not take. */
  afterInvitation?: string;
}

/** Without `conversations` it holds people who have been talking for a while. */
export function createLinkedIn({
  conversations = text('posts.txt'),
  people = text('people.txt'),
  thinks = 400,
} = {}): LinkedInDouble {
  let posts = 0n;
  const feed = createFeed({
    conversations,
    newId: () => `${7_280_000_000_000_000_000n + 7919n * posts++}`,
    cookies: (_name, session) => [{ ...cookie('li_at', session, '.linkedin.com'), httpOnly: true }],
  });
  const known = new Map<string, Person>();
  const linkedin: LinkedInDouble = {
    ...feed,
    site: (request) => serve(linkedin, request),
    person(slug) {
      const key = slug.toLowerCase();
      const person = known.get(key) ?? stranger(key);
      known.set(key, person);
      return person;
    },
    introduce(written) {
      for (const person of readPeople(written)) known.set(person.slug, person);
    },
    people: known,
    invitations: [],
    letters: createLetters(),
    pictures: new Map(),
    thinks,
    trouble: {},
  };
  linkedin.introduce(people);
  return linkedin;
}

const text = (name: string) => readFileSync(new URL(name, import.meta.url), 'utf8');
