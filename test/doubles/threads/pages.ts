// The pages of the stand-in.

import { newestFirst, type Post, withShortLinks } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { ThreadsDouble } from './threads.ts';

/** Posts that a list shows before anybody scrolls. */
const FIRST = 8;

export function page(threads: ThreadsDouble, name: string | undefined, title: string, main: Markup): string {
  const settings = JSON.stringify({ ...threads.trouble, name });
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} • Threads</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">
    <nav><a class="brand" href="/" aria-label="Threads">@</a><span class="stand-in">stand-in</span>
      ${
        name
          ? html`<a href="/">${icon('Home', 'M4 11 12 4l8 7v9H4z')}</a>
        <a href="/search">${icon('Search', 'M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14zm5 12 4 4')}</a>
        <div role="button" tabindex="0" data-create>${icon('Create', 'M12 5v14M5 12h14')}</div>
        <a href="/@${name}">${icon('Profile', 'M12 4a4 4 0 1 0 0 8 4 4 0 0 0 0-8zM5 20c0-4 14-4 14 0')}</a>`
          : html`<a class="button" href="/login">Log in</a>`
      }</nav>
    <main><h1>${title}</h1>
      ${threads.trouble.notice && html`<p class="notice">${threads.trouble.notice}</p>`}${main}</main>
    </body></html>`}`;
}

const icon = (label: string, path: string) =>
  html`<svg aria-label="${label}" role="img" viewBox="0 0 24 24"><title>${label}</title><path d="${path}"/></svg>`;

/** Posts, and a marker that loads more of them. */
export function list(threads: ThreadsDouble, posts: Post[], url: URL): Markup {
  const from = Number(url.searchParams.get('from') ?? 0);
  const next = new URL(url);
  next.searchParams.set('from', `${from + FIRST}`);
  return html`${posts.slice(from, from + FIRST).map((post) => card(threads, post))}
    ${posts.length > from + FIRST && html`<div class="more" data-more="${next.pathname + next.search}"></div>`}`;
}

/** A post on its own page, between the posts that it answers and its answers. */
export function postPage(threads: ThreadsDouble, post: Post, url: URL): Markup {
  const chain = (reply: Post): Post[] => [reply, ...threads.answers(reply).slice(0, 1).flatMap(chain)];
  const replies = threads.answers(post).flatMap(chain);
  if (url.searchParams.has('from')) return list(threads, replies, url);
  return html`${threads.ancestors(post).map((above) => card(threads, above))}
    ${card(threads, post)}
    ${
      post.marks.includes('limited')
        ? html`<p class="notice">Replies are limited</p>`
        : html`<div class="inline composer" data-composer data-reply-to="${post.id}"></div>`
    }
    ${list(threads, replies, url)}`;
}

export const tabs = (name: string) =>
  html`<nav><a role="tab" href="/@${name}">Threads</a> <a role="tab" href="/@${name}/replies">Replies</a></nav>`;

/** Somebody's replies, newest first, each below the post that it answers. */
export function repliesPage(threads: ThreadsDouble, name: string, url: URL): Markup {
  const replies = newestFirst(threads.by(name)).filter(({ parent }) => parent);
  const rows = replies.flatMap((reply) => [...threads.ancestors(reply).slice(-1), reply]);
  return html`${!url.searchParams.has('from') && tabs(name)}${list(threads, rows, url)}`;
}

function card(threads: ThreadsDouble, post: Post): Markup {
  const { id, author, text, created, likes, marks } = post;
  const parent = threads.find(post.parent);
  const replies = threads.answers(post).length;
  const isClosed = marks.includes('limited');
  return html`<div class="post" data-pressable-container="true" data-id="${id}">
    <span class="avatar" aria-hidden="true">${author[0].toUpperCase()}</span>
    <div><div class="byline"><a href="/@${author}" role="link"><span dir="auto"><b>${author}</b></span></a>
      <a href="/@${author}/post/${id}" role="link"><time datetime="${new Date(created).toISOString()}">${age(created)}</time></a></div>
    ${parent && html`<div class="context">Replying to <a href="/@${parent.author}">@${parent.author}</a></div>`}
    <div class="text"><span dir="auto">${withShortLinks(text)}</span></div>
    ${marks.includes('photo') && html`<div class="media"></div>`}
    <div class="actions">
      <div role="button" tabindex="0">${icon('Like', 'M12 20 4 12a5 5 0 0 1 8-6 5 5 0 0 1 8 6z')}<span>${likes}</span></div>
      <div role="button" tabindex="0" data-reply ${isClosed && html`aria-disabled="true"`}>${icon('Reply', 'M4 12a8 8 0 1 1 4 7l-4 1z')}${
        replies > 0 && html`<span>${replies}</span>`
      }</div></div>
    </div></div>`;
}

function age(time: number): string {
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000));
  if (minutes < 60) return `${minutes}m`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

export const brokenPage = html`<div class="notice"><p>Something went wrong, please try again later.</p>
  <div role="button" tabindex="0">Retry</div></div>`;

export const loginPage = html`<form class="login" method="post">
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Username <input name="username" autocomplete="off" autofocus required></label>
  <label>Password <input name="password" type="password" required></label>
  <button class="button">Log in</button></form>`;
