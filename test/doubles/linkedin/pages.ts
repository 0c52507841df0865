// Pages of the stand-in: the feed, searches, and a post with its comments.

import { newestFirst, type Post, search } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { LinkedInDouble } from './linkedin.ts';

/** Entries that a list shows before anybody scrolls. */
const FIRST = 5;
/**
 * Comments below a post before the others are asked for. With 5 comments, 3 are shown and the
 * button offers 2 more.
 */
const FIRST_COMMENTS = 3;

export const urn = ({ id }: Post) => `urn:li:activity:${id}`;

/**
 * Wraps the main part in the shared frame. Troubles, name and slug travel as JSON in
 * data-settings, which client/settings.ts reads when the script starts, so a trouble changed later
 * reaches that script with the next page load.
 */
export function page(linkedin: LinkedInDouble, visitor: string | undefined, title: string, main: Markup) {
  const { trouble } = linkedin;
  // person creates unknown people, so a visitor with a new name still gets an entry. Without a
  // visitor, the navigation and the column at the side are left out.
  const me = visitor ? linkedin.person(visitor) : undefined;
  const settings = JSON.stringify({ ...trouble, name: me?.name, slug: me?.slug });
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} | LinkedIn</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">
    ${trouble.notice && html`<div class="global-alert" role="alert">${trouble.notice}</div>`}
    <header id="global-nav"><a class="brand" href="/feed/">in</a><span class="stand-in">stand-in</span>
      ${
        me &&
        html`<nav><a href="/feed/">Home</a> <a href="/mynetwork/invite-connect/connections/">My Network</a>
        <button class="global-nav__primary-link-me-menu-trigger"><img class="global-nav__me-photo" alt="${me.name}" src="${FACE}"> Me</button></nav>`
      }</header>
    <div class="columns">${me && html`<aside class="feed-identity-module"><a href="/in/${me.slug}/">${me.name}</a><p>${me.headline}</p></aside>`}
    <main>${main}</main></div>
    <div id="interop-outlet"></div><div class="toasts" aria-live="polite"></div>
    </body></html>`}`;
}

/**
 * Written into the page itself, so the picture needs no request. The # of the colour is encoded,
 * as it would otherwise start the fragment of the address.
 */
const FACE =
  'data:image/svg+xml,%3Csvg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"%3E%3Ccircle cx="1" cy="1" r="1" fill="%2370b5f9"/%3E%3C/svg%3E';

/** Part of a list, and a marker that loads the rest. */
export function part<T>(items: T[], url: URL, draw: (item: T) => Markup, count = FIRST): Markup {
  // With 12 items and 5 at a time, the first request has no from and shows items 0 to 4, with a
  // marker for from=5. That part leads to from=10, which shows the last 2. As 12 is not above 15,
  // no marker follows and loading ends.
  const from = Number(url.searchParams.get('from') ?? 0);
  // A copy, so the caller's address stays unchanged while other parameters, such as keywords, are
  // carried along.
  const next = new URL(url);
  next.searchParams.set('from', `${from + count}`);
  return html`${items.slice(from, from + count).map(draw)}
    ${items.length > from + count && html`<div class="more" data-more="${next.pathname + next.search}"></div>`}`;
}

export function feedPage(linkedin: LinkedInDouble, url: URL): Markup {
  const posts = newestFirst(linkedin.posts.filter(({ parent }) => !parent));
  const list = part(posts, url, (post) => card(linkedin, post));
  // A request with from continues the list, so it gets the further entries alone, without the box
  // above them.
  if (url.searchParams.has('from')) return list;
  return html`<div class="share-box-feed-entry__closed-share-box card">
      <div class="share-box-feed-entry__top-bar"><button aria-label="Start a post">Start a post</button></div>
      <button aria-label="Add a photo" data-starts-another></button></div>
    <div class="feed">${list}</div>`;
}

function card(linkedin: LinkedInDouble, post: Post): Markup {
  const comments = linkedin.answers(post).length;
  return html`<div class="feed-shared-update-v2 card" data-urn="${urn(post)}">${body(linkedin, post)}
    <p class="counts">${post.likes} likes ${comments > 0 && html`· <a href="/feed/update/${urn(post)}/">${comments} comments</a>`}</p></div>`;
}

/**
 * Shared by cards and the page of a post. The link carries an additional query, unlike the one in
 * a search result, so the slug has to be taken from the path. A stored picture is loaded from
 * /media/, while the mark 'photo' adds an element without an image; a post can have both.
 */
function body(linkedin: LinkedInDouble, post: Post): Markup {
  const { name, slug, headline, degree } = linkedin.person(post.author);
  const hasPicture = linkedin.pictures.has(post.id);
  return html`<div class="byline"><a href="/in/${slug}?miniProfileUrn=urn%3Ali%3Afs_miniProfile%3AACo${slug.length}"><b>${name}</b> • ${degree}</a>
      <span>${headline}</span><span>${age(post.created)} • Edited</span></div>
    <div class="update-components-text">${post.text}</div>
    ${hasPicture && html`<img class="picture" alt="No alternative text description for this image" src="/media/${post.id}">`}
    ${post.marks.includes('photo') && html`<div class="photo" role="img" aria-label="A photo"></div>`}`;
}

export function searchPage(linkedin: LinkedInDouble, url: URL): Markup {
  const posts = linkedin.posts.filter(({ parent }) => !parent);
  const found = search(posts, url.searchParams.get('keywords') ?? '');
  // card and result take the same arguments, so the layout is chosen once. Just the second comes
  // with the lazy-column that site.ts passes to forgetWhatIsOutOfView, and with a heading for an
  // empty search.
  const draw = linkedin.trouble.classic ? card : result;
  const list = part(found, url, (post) => draw(linkedin, post));
  if (url.searchParams.has('from')) return list;
  if (linkedin.trouble.classic) return html`<div class="results">${list}</div>`;
  return html`<div data-testid="lazy-column" class="results">${list}</div>
    ${found.length === 0 && html`<h2>No results found</h2>`}`;
}

function result(linkedin: LinkedInDouble, post: Post): Markup {
  const { name, slug, headline, degree } = linkedin.person(post.author);
  const comments = linkedin.answers(post).length;
  // Affects data-urn alone. data-post stays, because the menu needs it to get the link.
  const isNamed = !linkedin.trouble.nameless;
  return html`<div role="listitem" class="card" ${isNamed && html`data-urn="${urn(post)}"`} data-post="${post.id}">
    <h2 class="visually-hidden">Feed post</h2>
    <div class="byline"><a href="/in/${slug}/">${name} • ${degree}<span>${headline}</span></a>
      <button aria-label="Open control menu for post by ${name}">⋯</button></div>
    <p data-testid="expandable-text-box" class="update-components-text">${post.text}</p>
    <div class="counts">${post.likes} reactions · <button data-shows-comments="${post.id}">${comments} comments</button></div>
    <div class="comments-comments-list"></div></div>`;
}

export function postPage(linkedin: LinkedInDouble, post: Post): Markup {
  const comments = linkedin.answers(post);
  // A limited post has neither the button that opens the editor nor the box for it. In others, the
  // box is empty and hidden until openCommentBox builds the editor in it.
  const isClosed = post.marks.includes('limited');
  return html`<div class="feed-shared-update-v2 card" data-urn="${urn(post)}">${body(linkedin, post)}
    <button class="counts" aria-label="${comments.length} comments on ${linkedin.person(post.author).name}’s post">Comment</button>
    <div class="actions"><button aria-label="React Like">Like</button>
      ${!isClosed && html`<button aria-label="Comment" data-opens-comment>Comment</button>`}<button>Repost</button></div>
    ${!isClosed && html`<div class="comments-comment-box" data-comment-on="${post.id}" hidden></div>`}
    <div class="comments-comments-list">${commentsOf(linkedin, post)}</div></div>`;
}

/** The latest comments, and a button for the others. */
export function commentsOf(linkedin: LinkedInDouble, post: Post, { all = false } = {}): Markup {
  // Reversed in a copy, which leaves the array from answers in its order.
  const comments = linkedin.answers(post).toReversed();
  // 7 comments give 4 more; 2 give -1, which counts as none, so both are shown.
  const more = all ? 0 : comments.length - FIRST_COMMENTS;
  const shown = more > 0 ? comments.slice(0, FIRST_COMMENTS) : comments;
  return html`${shown.map((comment) => commentOf(linkedin, comment))}
    ${more > 0 && html`<button data-shows-comments="${post.id}" data-all>See ${more} more comments</button>`}`;
}

export function commentOf(linkedin: LinkedInDouble, { author, text, id }: Post): Markup {
  const { name, slug, headline, degree } = linkedin.person(author);
  return html`<article class="comments-comment-entity" data-id="urn:li:comment:(${id})">
    <a href="/in/${slug}/">${name} • ${degree}</a>
    <div class="comments-comment-meta__description">${headline}</div>
    <div class="comments-comment-item__main-content">${text}</div></article>`;
}

function age(time: number): string {
  // A time in the future counts as 0 minutes. Minutes are rounded, but hours and days are cut off:
  // 90 minutes are 1h, 1439 are 23h and 1440 are 1d.
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000));
  if (minutes < 60) return `${minutes}m`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

export const loginPage = html`<form class="login card" method="post"><h1>Sign in</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Email or phone <input name="session_key" autocomplete="off" autofocus required></label>
  <label>Password <input name="session_password" type="password" required></label>
  <button class="button">Sign in</button></form>`;

/**
 * The button has no attribute that site.ts looks for and is in no form, so a click on it does
 * nothing.
 */
export const checkpointPage = html`<div class="card"><h1>Let’s do a quick security verification</h1>
  <p>We noticed some unusual activity on your account.</p><button class="button">Verify</button></div>`;
