// The people in a discussion: the author of a post and those who commented on it.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { excerpt, linkedinSlug, textWeight } from '../../shared/shared.ts';
import type { Label } from '../labels.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { visit } from './navigation.ts';
import { cleanName, degreeFrom, type FoundPerson } from './people.ts';
import { type LinkedInSearchPost, POST_ROWS, POST_TEXTS } from './results.ts';

export interface Participant extends FoundPerson {
  role: 'author' | 'commenter';
}

/**
 * The selectors are tried in this order, and only the first one that matches anything is used.
 * Their results are never merged.
 */
const COMMENTS = [
  '[componentkey^="CommentComponentReference_"]',
  '.comments-comment-item, article.comments-comment-entity, [data-id*="comment"], [class*="comment-entity"]',
];
/**
 * Compared with `textWeight`, not with the plain length of the text.
 */
const SHORTEST_COMMENT = 20;

/** Opens the post and reads who takes part. The author comes first. */
export async function readPostPeople(page: Page, url: string, max: number): Promise<Participant[]> {
  await visit(page, url);
  // The empty opening means that no row is searched for: controls and comments are then looked up
  // in the whole document.
  return readParticipants(page, '', max);
}

/** Like `readPostPeople`, but in the search results, for a post whose address is not known. */
export async function readCommenters(
  page: Page,
  post: LinkedInSearchPost,
  max: number,
): Promise<Participant[]> {
  // The first 60 characters pick out the row of the post, because a row counts as the post when
  // its text contains them.
  const people = await readParticipants(page, post.text.slice(0, 60), max);
  if (people.length > 0 || !post.profileUrl) return people;
  // The post may no longer be in the list, but its author is known.
  const { profileUrl, author, text } = post;
  return [{ role: 'author', profileUrl, name: author, headline: '', hook: excerpt(text, 1200) }];
}

async function readParticipants(page: Page, opening: string, max: number): Promise<Participant[]> {
  // The order matters: the first pass opens the comments, and the second asks for more of them.
  // Each click is followed by 1.8 to 3.3 seconds for loading, even if no control was found.
  for (const label of ['linkedin.show-comments', 'linkedin.more-comments'] as const) {
    await actOnPage(page, showComments, { opening, label, rows: POST_ROWS });
    await pause(1800 + Math.random() * 1500);
  }
  const found = await readPage(page, readDiscussion, {
    opening,
    comments: COMMENTS,
    rows: POST_ROWS,
    texts: POST_TEXTS,
  });
  // Nothing is found when no row contains the opening. The empty list makes `readCommenters` fall
  // back to the author it already knows.
  return found ? participantsIn(found, max) : [];
}

interface Discussion {
  author: Said;
  comments: Said[];
}

interface Said {
  links: { href: string; text: string }[];
  text: string;
  headline: string;
}

/**
 * `max` limits the comments considered, not the people returned, and the author comes on top.
 * Repeated commenters use up places: with `max` 3 and long enough comments by A, A, B and C, the
 * result is the author, A and B.
 */
export function participantsIn({ author, comments }: Discussion, max: number): Participant[] {
  const people = new Map<string, Participant>();
  const add = ({ links, text, headline }: Said, role: Participant['role']) => {
    // The first link is the author of the comment. The next ones are people whom they mention.
    const slug = linkedinSlug(links[0]?.href);
    // The first entry for a slug wins, so an author who also comments stays the author, and a
    // commenter keeps the text of their first comment.
    if (!slug || people.has(slug)) return;
    // A profile can be linked several times in one comment. The name is the first of these texts
    // that isn't empty, while the degree is looked for in all of them.
    const own = links.filter(({ href }) => linkedinSlug(href) === slug).map((link) => link.text);
    people.set(slug, {
      role,
      profileUrl: links[0].href,
      name: cleanName(own.find(Boolean) ?? ''),
      headline: headline.split('\n')[0].slice(0, 200),
      hook: excerpt(text, 1200),
      degree: degreeFrom(own.join('\n')),
    });
  };
  add(author, 'author');
  // Short comments are dropped before the cut, so they don't take places from longer ones.
  for (const comment of comments.filter(({ text }) => textWeight(text) >= SHORTEST_COMMENT).slice(0, max)) {
    add(comment, 'commenter');
  }
  return [...people.values()];
}

/** Clicks the control that shows the comments, or more of them. */
const showComments: Action<[wish: { opening: string; label: Label; rows: string }], void> = {
  run(dom, { opening, label, rows }) {
    const isPost = (row: HTMLElement) => dom.textOf(row).includes(opening);
    const post = opening ? dom.findAll(rows).find(isPost) : document.body;
    if (!post) return;
    // Buttons first, since links may lead to another page.
    const controls = ['button, [role="button"]', 'a'].flatMap((kind) => dom.findAll(kind, post));
    const control = controls.find((control) => dom.says(control, label) === 'yes');
    control?.scrollIntoView({ block: 'center', behavior: 'instant' });
    control?.click();
  },
};

function readDiscussion(
  dom: Dom,
  { opening, comments, rows, texts }: { opening: string; comments: string[]; rows: string; texts: string },
): Discussion | undefined {
  const post = opening
    ? dom.findAll(rows).find((row) => dom.textOf(row).includes(opening))
    : dom.find('[data-urn], .feed-shared-update-v2, main');
  if (!post) return undefined;
  // The `href` property gives the absolute address, unlike the attribute, so it can serve as
  // `profileUrl`.
  const linksIn = (root: HTMLElement) =>
    (dom.findAll('a[href*="/in/"]', root) as HTMLAnchorElement[]).map((link) => ({
      href: link.href,
      text: dom.linesOf(link),
    }));
  const around = opening ? post : document.body;
  const found =
    comments.map((selector) => dom.findAll(selector, around)).find(({ length }) => length > 0) ?? [];
  // Without this, a matching element inside another would count as a further comment. A reply
  // nested in a matched comment is therefore not listed separately.
  const outermost = found.filter((one) => !found.some((other) => other !== one && other.contains(one)));
  // These links may include other people, but `participantsIn` takes the first as the author and
  // ignores links to other profiles.
  return {
    author: { links: linksIn(post), text: dom.textOf(dom.find(texts, post)), headline: '' },
    comments: outermost.map((comment) => {
      const said = '.comments-comment-item__main-content, .comments-comment-item-content-body';
      const headline =
        '.comments-comment-meta__description, .comments-post-meta__headline, [class*="headline"]';
      return {
        links: linksIn(comment),
        text: dom.textOf(dom.find(said, comment) ?? comment),
        headline: dom.linesOf(dom.find(headline, comment)),
      };
    }),
  };
}
