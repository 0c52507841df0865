// The common part of the stand-ins on which people write short posts and answer each other. Conversations are
// given in this text format:
//
//   - mila_kw, 5h ago, 148 likes: A post.
//     - otto_ships, 4h ago, 86 likes: An answer to it.
//       - mila_kw, 3h ago: An answer to the answer.

import { randomUUID } from 'node:crypto';
import type { CookieData } from 'puppeteer-core';

export interface Post {
  id: string;
  author: string;
  text: string;
  created: number;
  likes: number;
  /** The post that it answers. */
  parent?: string;
  marks: Mark[];
  /** The user who reposted it. */
  repostedBy: string[];
}

/** `limited`: only people whom the author mentions can reply; `odd`: the post has an unusual form. */
const MARKS = ['ad', 'pinned', 'video', 'photo', 'quote', 'limited'] as const;
export type Mark = (typeof MARKS)[number];

export interface Feed {
  /** Everything in the posts can be changed at any time. */
  posts: Post[];
  /** Adds conversations in the text format above, and returns their posts. */
  write(conversations: string): Post[];
  /** Adds a post that somebody writes now. */
  post(author: string, text: string, parent?: string): Post;
  delete(post: Post): void;
  /** Answers to a post, oldest first. */
  answers(post: Post): Post[];
  /**
   * The post that it answers, the one that this answers, and so on. The first post of the conversation comes
   * first.
   */
  ancestors(post: Post): Post[];
  find(id: string | undefined): Post | undefined;
  by(author: string): Post[];

  /**
   * Logs somebody in. Returns cookies for `browser.setCookie`. People use the login page, which accepts any
   * name.
   */
  session(name: string): CookieData[];
  /** The user name of a session. */
  account(session: string | undefined): string | undefined;
  /** Ends one session, or all. */
  logOut(session?: string): void;
}

const UNITS: Record<string, number> = { m: 60_000, h: 3_600_000, d: 86_400_000 };
const POST = /^( *)- (\w[\w.-]*), (\d+)([mhd]) ago(?:, ([^:]*))?: (.*)$/;

export function createFeed({
  conversations,
  newId,
  cookies,
}: {
  conversations: string;
  newId(): string;
  /** The cookies that a browser stores after a login. */
  cookies(name: string, session: string): CookieData[];
}): Feed {
  const sessions = new Map<string, string>();
  let latest = 0;
  /** The present time. Within the same millisecond it still moves on, since lists are sorted by time. */
  function moment(): number {
    const now = Date.now();
    const isSameMoment = now <= latest && latest - now < 1000;
    latest = isSameMoment ? latest + 1 : now;
    return latest;
  }
  const feed: Feed = {
    posts: [],
    write(text) {
      const branch: string[] = [];
      const now = Date.now();
      const written = text.split('\n').flatMap((line): Post[] => {
        const [whole, indent, author, count, unit, facts = '', words] = POST.exec(line) ?? [];
        if (whole === undefined) return [];
        const id = newId();
        const depth = indent.length / 2;
        branch.splice(depth, branch.length, id);
        const said = facts.split(', ');
        return [
          {
            id,
            author,
            text: words.replaceAll(' / ', '\n'),
            parent: branch[depth - 1],
            created: now - Number(count) * UNITS[unit],
            likes: Number(said.find((fact) => fact.endsWith(' likes'))?.split(' ')[0] ?? 0),
            marks: MARKS.filter((mark) => said.includes(mark)),
            repostedBy: said.flatMap((fact) => /^by (\S+)/.exec(fact)?.[1] ?? []),
          },
        ];
      });
      feed.posts.push(...written);
      return written;
    },
    post(author, text, parent) {
      const post = { id: newId(), author, text, created: moment(), likes: 0, parent };
      feed.posts.push({ ...post, marks: [], repostedBy: [] });
      return feed.posts[feed.posts.length - 1];
    },
    delete: (post) => void feed.posts.splice(feed.posts.indexOf(post), 1),
    answers: ({ id }) => feed.posts.filter(({ parent }) => parent === id).sort(byTime),
    ancestors(post) {
      const above = feed.find(post.parent);
      return above ? [...feed.ancestors(above), above] : [];
    },
    find: (id) => feed.posts.find((post) => post.id === id),
    by: (author) => feed.posts.filter((post) => post.author.toLowerCase() === author.toLowerCase()),

    session(name) {
      const session = randomUUID();
      sessions.set(session, name);
      return cookies(name, session);
    },
    account: (session = '') => sessions.get(session),
    logOut(session) {
      if (session) sessions.delete(session);
      else sessions.clear();
    },
  };
  feed.write(conversations);
  return feed;
}

/** Shows links like the sites do: without "https://", and shortened. */
export const withShortLinks = (text: string): string =>
  text.replace(/https?:\/\/(?:www\.)?(\S+)/g, (_whole, rest: string) =>
    rest.length > 30 ? `${rest.slice(0, 30)}…` : rest,
  );

/** The site's own number for a user. */
export const accountId = (name: string): string =>
  String(
    [...name.toLowerCase()].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 99_991, 100_003),
  );

export function cookie(name: string, value: string, domain: string): CookieData {
  const expires = Math.floor(Date.now() / 1000) + 365 * 86_400;
  return { name, value, domain, path: '/', expires, secure: true };
}

/** The header with which the login is answered. */
export function cookieHeader({ name, value, domain }: CookieData): string {
  return `${name}=${value}; Domain=${domain}; Path=/; Max-Age=31536000; Secure`;
}

/** Posts that contain every word of a search, newest first. Sites treat "OR" as "any of them". */
export function search(posts: Post[], query: string): Post[] {
  const choices = query.toLowerCase().split(/\s+or\s+/);
  const found = posts.filter(({ text }) => {
    const words = text.toLowerCase();
    return choices.some((choice) => choice.split(/\s+/).every((word) => word && words.includes(word)));
  });
  return newestFirst(found);
}

export const newestFirst = (posts: Post[]) => posts.toSorted((one, other) => other.created - one.created);
const byTime = (one: Post, other: Post) => one.created - other.created;
