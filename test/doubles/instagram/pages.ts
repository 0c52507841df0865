// The pages of the stand-in.

import { newestFirst, type Post } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { InstagramDouble } from './instagram.ts';

/** Pictures that a grid shows before anybody scrolls. */
const FIRST = 12;
/** Comments that are shown at first. */
const UNFOLDED = 8;
/**
 * Milliseconds in a day, used by age().
 */
const EPOCH_DAY = 86_400_000;

interface Head {
  title: string;
  description?: string;
  /** Title for previews on other sites. */
  headline?: string;
  image?: string;
}

/**
 * Wraps `main` in the full document. Without a name, as for the login and the challenge page, the
 * navigation is left out.
 */
export function page(
  { trouble }: InstagramDouble,
  name: string | undefined,
  { title, description, headline, image }: Head,
  main: Markup,
): string {
  // The name comes after the spread, so nothing in trouble can replace it. JSON.stringify drops
  // undefined values, so a page for nobody carries no name at all. The scripts in client/ read
  // this object from the body.
  const settings = JSON.stringify({ ...trouble, name });
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} • Instagram</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    ${description && html`<meta property="og:description" content="${description}">`}
    ${headline && html`<meta property="og:title" content="${headline}">`}
    ${image && html`<meta property="og:image" content="${image}">`}
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">
    ${
      name &&
      html`<nav><a class="brand" href="/">Instagram</a><span class="stand-in">stand-in</span>
        <a href="/">Home</a><a href="/explore/tags/smallbusiness/">Explore</a>
        <a href="/${name}/" aria-label="${name}'s profile picture Profile">${avatar(name)} Profile</a></nav>`
    }
    <main role="main">${main}</main>
    </body></html>`}`;
}

/** Pictures, and a marker that loads more of them. */
export function grid(posts: Post[], url: URL, author = ''): Markup {
  // With 30 posts, the first request shows posts 0 to 11 and a marker for from=12, the next shows
  // 12 to 23 with from=24, and the last shows 24 to 29 without a marker, because 30 is not more
  // than 36.
  const from = Number(url.searchParams.get('from') ?? 0);
  // A copy, so that the caller's URL keeps its own `from`. Other parameters in the address are
  // carried along to the next part.
  const next = new URL(url);
  next.searchParams.set('from', `${from + FIRST}`);
  // Given an author, links read /author/p/id/, otherwise /p/id/. serve() understands both forms.
  // The pin is drawn only in an author's grid, so a tag page does not show which posts are pinned.
  return html`<div class="grid">${posts.slice(from, from + FIRST).map(
    (post) => html`<a href="${author && `/${author}`}/${kind(post)}/${post.id}/">${picture(post)}
      ${author && post.marks.includes('pinned') && html`<svg class="pin" aria-label="Pinned post icon" viewBox="0 0 24 24"><path d="M8 3h8l-1 8 3 4H6l3-4zM12 15v7"/></svg>`}</a>`,
  )}</div>
    ${posts.length > from + FIRST && html`<div class="more" data-more="${next.pathname + next.search}"></div>`}`;
}

export function profilePage(instagram: InstagramDouble, name: string, handle: string, url: URL): string {
  const person = instagram.people.get(handle);
  // Comments have a parent and are left out, so they neither appear in the grid nor count as
  // posts.
  const own = newestFirst(instagram.by(handle).filter(({ parent }) => !parent));
  // A handle that is missing from `people` still gets a profile if it has at least one post. The
  // defaults below then fill in the rest.
  if (!person && own.length === 0) {
    const gone = html`<p class="notice">Sorry, this page isn't available.</p>`;
    return page(instagram, name, { title: 'Page not found' }, gone);
  }
  const { bio = '', followers = '40', isPrivate = false } = person ?? {};
  // Sorting is stable, so pinned posts move to the front and both groups stay newest first within
  // themselves.
  const posts = own.toSorted((one, other) => Number(isPinned(other)) - Number(isPinned(one)));
  // Later parts are cut from the same sorted list as the first one. With another order here, posts
  // would repeat or go missing between the parts.
  if (url.searchParams.has('from')) return `${grid(posts, url, handle)}`;
  const head = {
    title: `@${handle}`,
    description: `${followers} Followers, 212 Following, ${own.length} Posts - ${bio}`,
    image: `https://www.instagram.com/static/${handle}.jpg`,
  };
  return page(
    instagram,
    name,
    head,
    html`<header class="profile">${avatar(handle)}<div><h2>${handle}</h2>
        <p><b>${own.length}</b> posts <a href="/${handle}/followers/"><b>${followers}</b> followers</a>
          <a href="/${handle}/following/"><b>212</b> following</a></p><p>${bio}</p>
        ${
          handle !== name &&
          !instagram.closed.has(handle) &&
          html`<div class="button" role="button" tabindex="0" data-message="${handle}">Message</div>`
        }</div></header>
      ${isPrivate ? html`<p class="notice">This account is private</p>` : grid(posts, url, handle)}`,
  );
}

/**
 * Shows the first comments openly and puts the others into a template, which the browser does not
 * render until the unfold button in site.ts moves them out. With 20 comments, 8 are visible and 12
 * are folded. A post marked 'limited' gets no form, so addCommentBox() finds nothing to fill
 * there.
 */
export function postPage(instagram: InstagramDouble, name: string, post: Post): string {
  const { id, author, text, created, likes, marks } = post;
  const comments = instagram.answers(post);
  const date = new Date(created).toLocaleDateString('en-US', { dateStyle: 'long' });
  const description = `${author} on ${date} (${likes} likes, ${comments.length} comments): "${text}"`;
  return page(
    instagram,
    name,
    { title: author, description, headline: `${author} on Instagram: "${text}"` },
    html`<article class="post">${picture(post)}
      <div class="side"><div class="byline">${avatar(author)}<a href="/${author}/"><b>${author}</b></a></div>
        <div class="comments"><p class="caption"><b>${author}</b> <span dir="auto">${text}</span></p>
          ${comments.slice(0, UNFOLDED).map(comment)}
          ${
            comments.length > UNFOLDED &&
            html`<template>${comments.slice(UNFOLDED).map(comment)}</template>
            <button data-unfold><svg aria-label="Load more comments" viewBox="0 0 24 24"><path d="M12 4v16M4 12h16" stroke="#000"/></svg></button>`
          }</div>
        <p class="facts">${likes} likes · <time datetime="${new Date(created).toISOString()}">${age(created)}</time></p>
        ${
          marks.includes('limited')
            ? html`<p class="facts">Comments on this post have been limited.</p>`
            : html`<form class="composer" data-post="${id}"></form>`
        }</div></article>`,
  );
}

/**
 * Used for the comments in postPage() and for the answer to a new one in serve.ts, so a comment
 * that has just been sent has the same markup as after a reload.
 */
export const comment = ({ author, text, created }: Post): Markup =>
  html`<div class="comment">${avatar(author)}<p><a href="/${author}/"><b>${author}</b></a>
    <span dir="auto">${text}</span> <time datetime="${new Date(created).toISOString()}">${age(created)}</time></p></div>`;

export const card = (post: Post): Markup =>
  html`<article class="card"><div class="byline">${avatar(post.author)}<a href="/${post.author}/"><b>${post.author}</b></a></div>
    <a href="/${kind(post)}/${post.id}/">${picture(post)}</a><p><b>${post.author}</b> ${post.text}</p></article>`;

const isPinned = ({ marks }: Post) => marks.includes('pinned');
/**
 * The part of the address before the post's id. serve() has to accept each value that is returned
 * here.
 */
const kind = ({ marks }: Post) => (marks.includes('video') ? 'reel' : 'p');
/**
 * Needs a name of at least one character, since toUpperCase() would throw on the missing first
 * letter of an empty one.
 */
const avatar = (name: string) =>
  html`<span class="avatar" aria-hidden="true">${name[0].toUpperCase()}</span>`;

/** Each post has its own colour and a few words, so that it can be recognised. */
function picture({ id, text }: Post): Markup {
  // Depends on the id alone, so a post keeps its colour on every page. For the id "ab": 0 * 7 + 97
  // = 97, then 97 * 7 + 98 = 777, and 777 % 360 = 57.
  const hue = [...id].reduce((sum, letter) => sum * 7 + letter.charCodeAt(0), 0) % 360;
  const words = text.split(/\s+/).slice(0, 5).join(' ');
  return html`<div class="picture" style="--hue:${hue}"><span>${words}</span></div>`;
}

/**
 * Rounds down, but never below one hour: 30 minutes give "1h", 23.9 hours give "23h", 24 hours
 * give "1d" and 50 hours give "2d".
 */
function age(time: number): string {
  const hours = Math.floor((Date.now() - time) / 3_600_000);
  return hours < 24 ? `${Math.max(1, hours)}h` : `${Math.floor((Date.now() - time) / EPOCH_DAY)}d`;
}

/**
 * The form has no action, so the browser posts it to the address it was served from, which is
 * LOGIN in serve.ts.
 */
export const loginPage = html`<form class="login" method="post"><h1>Instagram</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Username <input name="username" autocomplete="off" autofocus required></label>
  <label>Password <input name="password" type="password" required></label>
  <button class="button">Log in</button></form>`;
