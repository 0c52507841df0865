// A stand-in for LinkedIn, to be used with a real browser. It behaves like the site: posts, comments,
// invitations and messages are stored and appear later, lists grow while scrolling and remove what is out of
// view, and editors handle their input themselves. Tests and the sandbox can change everything on it, and
// choose what goes wrong.

import { readFileSync } from 'node:fs';
import { cookie, createFeed, type Feed } from '../feed/feed.ts';
import { createLetters, type Letters } from '../letters.ts';
import type { Site } from '../sites.ts';
import { type Person, readPeople, stranger } from './people.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';
export type { Person } from './people.ts';

/** People are identified by their slugs. */
export interface Invitation {
  from: string;
  to: string;
  note: string;
}

export interface LinkedInDouble extends Feed {
  /** For `serveSites({ 'linkedin.com': linkedin.site })`. */
  site: Site;
  /** Also returns people who have only written something. */
  person(slug: string): Person;
  /** Adds or changes people, in the text format of `people.ts`. */
  introduce(people: string): void;
  people: Map<string, Person>;
  invitations: Invitation[];
  letters: Letters;
  /** The pictures of posts, by the posts' ids. */
  pictures: Map<string, Buffer>;
  /** How long the site takes to process what was sent, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Programs that are not logged in cannot see profiles. */
  wall?: boolean;
  /** A notice above every page, such as that the account is restricted. */
  notice?: string;
  /** The same, but only after the next comment, which the site does not accept. */
  afterComment?: string;
  /** Every page redirects to an identity check. */
  checkpoint?: boolean;
  /** Everything that is sent is refused, as for an account that writes too much. */
  refuses?: boolean;
  /** What gets lost when something is sent: the click; or the site's answer, although the text was stored. */
  loses?: 'click' | 'answer';
  /** The composer for posts accepts only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
  /** The composer for posts is inside a shadow root, as for some users. */
  shadow?: boolean;
  /** A conversation is open in the corner of every page. */
  chat?: boolean;
  /** A post search uses the layout of the feed, as for some users. */
  classic?: boolean;
  /** Search results do not contain the address of their post. It has to be copied through a menu. */
  nameless?: boolean;
  /**
   * What the site shows after a link was copied: the link itself, a button that leads to the post, or
   * nothing.
   */
  copied?: 'link' | 'view' | 'nothing';
  /**
   * What happens to an invitation: the site asks how the two know each other, accepts no note, or does
   * nothing.
   */
  invitation?: 'asks-how' | 'no-note' | 'dead';
  /** The notice after an invitation that the site refuses. */
  afterInvitation?: string;
}

/** Without `conversations`, the site contains people who have been talking for a while. */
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
