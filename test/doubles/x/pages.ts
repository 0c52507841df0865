// The stand-in's pages.

import type { Post } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { XDouble } from './x.ts';

/** What a list shows before somebody scrolls. */
const FIRST = 8;

export function page(x: XDouble, name: string | undefined, title: string, main: Markup): string {
  const settings = JSON.stringify({ ...x.trouble, name });
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} / X</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">
    ${x.trouble.notice && html`<p class="notice">${x.trouble.notice}</p>`}
    <header role="banner"><a class="brand" href="/home" aria-label="X">𝕏</a><span class="stand-in">stand-in</span>
      ${
        name &&
        html`<a href="/home" data-testid="AppTabBar_Home_Link">Home</a>
        <a href="/explore">Explore</a>
        <a href="/${name}" data-testid="AppTabBar_Profile_Link" aria-label="Profile">Profile</a>
        <a href="/compose/post" class="button" data-testid="SideNav_NewTweet_Button" aria-label="Post">Post</a>`
      }</header>
    <main role="main"><div data-testid="primaryColumn"><h2>${title}</h2>${main}</div></main>
    </body></html>`}`;
}

/** Posts, and a mark where more of them can be had. */
export function list(x: XDouble, posts: Post[], url: URL, draw = (post: Post) => tweet(x, post)): Markup {
  const from = Number(url.searchParams.get('from') ?? 0);
  const next = new URL(url);
  next.searchParams.set('from', `${from + FIRST}`);
  return html`${posts.slice(from, from + FIRST).map(draw)}
    ${posts.length > from + FIRST && html`<div class="more" data-more="${next.pathname + next.search}"></div>`}`;
}

export function homePage(x: XDouble, posts: Post[], url: URL): Markup {
  return html`<div class="inline composer" data-composer="inline"></div>${list(x, posts, url, (post) => {
    const [reposter] = post.repostedBy;
    return tweet(x, post, { reposter });
  })}`;
}

/** A post on its own page, between what it answers and its answers. */
export function statusPage(x: XDouble, post: Post, url: URL): Markup {
  const replies = conversation(x, post);
  const draw = (reply: Post) => tweet(x, reply, { under: post });
  if (url.searchParams.has('from')) return list(x, replies, url, draw);
  return html`${x.ancestors(post).map((above) => tweet(x, above))}
    ${tweet(x, post)}
    ${
      post.marks.includes('limited')
        ? html`<p class="notice">People @${post.author} mentioned can reply</p>`
        : html`<div class="inline composer" data-composer="inline" data-reply-to="${post.id}"></div>`
    }
    ${list(x, replies, url, draw)}`;
}

/** Each answer with the first answers to it right below, as far as the chain goes. */
function conversation(x: XDouble, post: Post): Post[] {
  const chain = (reply: Post): Post[] => [reply, ...x.answers(reply).slice(0, 1).flatMap(chain)];
  return x.answers(post).flatMap(chain);
}

export function profilePage(x: XDouble, name: string, url: URL, visitor = ''): Markup {
  const posts = x.posts
    .filter((post) => post.author.toLowerCase() === name.toLowerCase() || post.repostedBy.includes(name))
    .toSorted(
      (one, other) =>
        Number(other.marks.includes('pinned')) - Number(one.marks.includes('pinned')) ||
        other.created - one.created,
    );
  return html`<div class="profile"><h1>${name}</h1><p>@${name}</p>${visitor && visitor !== name && contact(x, name, visitor)}</div>
    ${list(x, posts, url, (post) => {
      const reposter = post.repostedBy.find((person) => person === name);
      return tweet(x, post, { reposter });
    })}
    ${posts.length === 0 && html`<p class="empty">@${name} hasn’t posted</p>`}`;
}

function contact(x: XDouble, name: string, visitor: string): Markup {
  const follows = (one: string, other: string) => x.follows.has(`${one} ${other}`.toLowerCase());
  const isFollowed = follows(visitor, name);
  return html`${follows(name, visitor) && html`<span>Follows you</span>`}
    <button class="button" data-testid="sendDMFromProfile" aria-label="Message" data-message="${name}">✉</button>
    <button class="button" data-testid="17-${isFollowed ? 'unfollow' : 'follow'}" data-follow="${isFollowed ? '' : name}"
      aria-label="${isFollowed ? 'Following' : 'Follow'} @${name}">${isFollowed ? 'Following' : 'Follow'}</button>`;
}

function tweet(
  x: XDouble,
  post: Post,
  { reposter, under }: { reposter?: string; under?: Post } = {},
): Markup {
  const { id, author, text, created, likes, marks } = post;
  const address = `/${author}/status/${id}`;
  const isAd = marks.includes('ad');
  const answered = x.find(post.parent);
  const quoted = marks.includes('quote') && x.posts.find((other) => other.author !== author);
  const replies = x.answers(post).length;
  const isClosed = marks.includes('limited');
  return html`<article data-testid="tweet" role="article" tabindex="0" data-id="${id}">
    ${reposter && html`<div class="context">${reposter} reposted</div>`}
    ${marks.includes('pinned') && !under && html`<div class="context">Pinned</div>`}
    ${marks.includes('video') && html`<div class="media" data-testid="videoPlayer"><time>0:42</time></div>`}
    <div class="byline"><span class="avatar" aria-hidden="true">${author[0].toUpperCase()}</span>
      <div data-testid="User-Name"><a href="/${author}"><b>${author}</b></a> <a href="/${author}">@${author}</a>
        ${isAd ? html`<span>Ad</span>` : html`· <a href="${address}"><time datetime="${new Date(created).toISOString()}">${age(created)}</time></a>`}</div></div>
    ${answered && answered !== under && html`<div class="context">Replying to <a href="/${answered.author}">@${answered.author}</a></div>`}
    <div data-testid="tweetText" lang="en">${text}</div>
    ${marks.includes('photo') && html`<a class="media" href="${address}/photo/1" aria-label="Image"></a>`}
    ${
      quoted &&
      html`<div class="quote" role="link"><b>@${quoted.author}</b>
        <a href="/${quoted.author}/status/${quoted.id}">${quoted.text}</a></div>`
    }
    ${isAd && html`<a data-testid="placementTracking" href="${address}">Learn more</a>`}
    <div class="actions" role="group">
      <button data-testid="reply" aria-label="${replies} Replies. Reply" ${isClosed && html`aria-disabled="true"`}>↩ ${replies}</button>
      <button data-testid="retweet" aria-label="${post.repostedBy.length} reposts. Repost">⇄ ${post.repostedBy.length}</button>
      <button data-testid="like" aria-label="${likes} likes. Like">♡ ${likes}</button></div>
  </article>`;
}

function age(time: number): string {
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000));
  if (minutes < 60) return `${minutes}m`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

export const loginPage = html`<form class="login" method="post"><h1>Sign in to X</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Username <input name="username" autocomplete="off" autofocus required></label>
  <label>Password <input name="password" type="password" required></label>
  <button class="button">Log in</button></form>`;
