// A stand-in for Facebook, to be used with a real browser. It behaves like the site: what people write is
// stored and appears later, lists load late, grow while scrolling and remove what is out of view, and
// visitors have to log in. Tests and the sandbox can change everything on it, and choose what goes wrong.
//
// Conversations have the same text format as in `feed.ts`. Posts below the heading of a group belong to that
// group. People are identified by the last part of their address:
//
//   ## Freelancers who get paid (groups/210774)
//   - mila.hartmann, 2h ago, 12 likes: A post, of Mila Hartmann.
//     - otto, 1h ago: A comment on it.
//
// A post marked `video` is a reel, one marked `photo` is a picture, and one marked `limited` allows no
// comments.

import { readFileSync } from 'node:fs';
import { accountId, cookie, createFeed, type Feed, type Post } from '../feed/feed.ts';
import type { Site } from '../sites.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';

export interface FacebookDouble extends Feed {
  /** For `serveSites({ 'facebook.com': facebook.site })`. */
  site: Site;
  /** Names of groups by the last part of their address. */
  groups: Map<string, string>;
  /** The group that contains a post, by the post's id. */
  places: Map<string, string>;
  /** How long the site takes to process a comment, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** Every page redirects to an identity check. */
  checkpoint?: boolean;
  /** Comments are refused, and the site shows an error next to them. */
  refuses?: boolean;
  /**
   * What gets lost when a comment is sent: the click; the comment, although the editor becomes empty; or the
   * site's answer.
   */
  loses?: 'click' | 'comment' | 'answer';
  /** Editors accept only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
  /** Comments can be sent only with the key. */
  hasNoButton?: boolean;
  /** A question covers every page until somebody answers it. */
  asks?: boolean;
  /** Every page also shows an open conversation. */
  chat?: boolean;
}

/** Without `conversations`, the site contains people who have been talking about their work for a while. */
export function createFacebook({
  conversations = readFileSync(new URL('posts.txt', import.meta.url), 'utf8'),
  thinks = 400,
} = {}): FacebookDouble {
  let posts = 0;
  const feed = createFeed({
    conversations: '',
    newId: () => String(1_220_331_000_000_000 + 7919 * posts++),
    cookies: (name, session) => [
      { ...cookie('xs', session, '.facebook.com'), httpOnly: true },
      cookie('c_user', accountId(name), '.facebook.com'),
    ],
  });
  const groups = new Map<string, string>();
  const places = new Map<string, string>();
  const facebook: FacebookDouble = {
    ...feed,
    groups,
    places,
    thinks,
    trouble: {},
    write(text) {
      return text.split(/^(?=## )/m).flatMap((part): Post[] => {
        const [, name = '', id = ''] = /^## (.*) \(groups\/(\S+)\)/.exec(part) ?? [];
        const written = feed.write(part);
        if (id) groups.set(id, name);
        for (const post of id ? written : []) places.set(post.id, id);
        return written;
      });
    },
    site: (request) => serve(facebook, request),
  };
  facebook.write(conversations);
  return facebook;
}
