// The pages of the stand-in.

import { accountId, type Post } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { FacebookDouble } from './facebook.ts';

/** Posts that are shown at first. */
const FIRST = 5;
/** Comments that are shown at first. */
const UNFOLDED = 4;
/** Longer texts are shortened and end in "See more". */
const FOLDED_AT = 320;

/** Turns "mila.hartmann" into "Mila Hartmann". */
const fullName = (handle: string) =>
  handle.replace(/(^|[._])(\w)/g, (_whole, gap, letter) => (gap && ' ') + letter.toUpperCase());

/**
 * Reads `trouble` each time, so a change shows on the next page that is loaded. Without a name
 * there is no header, and the settings lack `name` too, because `JSON.stringify` drops undefined
 * values; the script then asks no question.
 */
export function page(
  { trouble }: FacebookDouble,
  name: string | undefined,
  title: string,
  main: Markup,
): string {
  const settings = JSON.stringify({ ...trouble, name: name && fullName(name) });
  const user = {
    ACCOUNT_ID: name ? accountId(name) : '0',
    USER_ID: name ? accountId(name) : '0',
    NAME: fullName(name ?? ''),
  };
  // A `<` in a name could begin a closing script tag and end the element early. In JSON it occurs
  // only inside strings, where the escape means the same character, so a parser gets the name back
  // unchanged.
  const data = JSON.stringify({ define: [['CurrentUserInitialData', [], user, 270]] }).replaceAll(
    '<',
    '\\u003c',
  );
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} | Facebook</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">`}<script type="application/json">${data}</script>${html`
    ${
      name &&
      html`<header role="banner"><a class="brand" href="/" aria-label="Facebook">f</a><span class="stand-in">stand-in</span>
        <form action="/search/posts/"><input type="search" name="q" placeholder="Search Facebook" aria-label="Search Facebook"></form>
        <nav><a href="/">Home</a><a href="/reels/">Reels</a><a href="/${name}">${fullName(name)}</a></nav></header>`
    }
    ${trouble.chat && html`<aside data-chat="Otto Brandt"></aside>`}
    <main role="main">${main}</main>
    </body></html>`}`;
}

/** The list is empty at first, and its posts are loaded by the script. */
export function feed(url: URL): Markup {
  // Keeps the other parameters, such as the search text `q`, so that the following requests ask
  // for the same list.
  const first = new URL(url);
  first.searchParams.set('from', '0');
  return html`<div role="feed"><div class="card" data-more="${first.pathname + first.search}">Facebook Facebook Facebook</div></div>`;
}

/** The next posts of a list, and a marker that loads more of them. */
export function listed(facebook: FacebookDouble, posts: Post[], url: URL): Markup {
  // With 12 posts, the first request returns posts 0 to 4 and a marker with `from=5`, the second 5
  // to 9 with `from=10`, the third the last two and no marker. With exactly 10, the second is
  // already the last.
  const from = Number(url.searchParams.get('from') ?? 0);
  const next = new URL(url);
  next.searchParams.set('from', `${from + FIRST}`);
  return html`${posts
    .slice(from, from + FIRST)
    .map((post) => html`<div class="card" data-post="${post.id}">${article(facebook, post)}</div>`)}
    ${
      posts.length > from + FIRST
        ? html`<div class="more" data-more="${next.pathname + next.search}"></div>`
        : posts.length === 0 && html`<div class="notice">Nothing to see here</div>`
    }`;
}

export function reelsPage(posts: Post[]): Markup {
  return html`<div class="reels">${posts
    .filter(isReel)
    .map(
      ({ id, text, author }) =>
        html`<a href="/reel/${id}/?s=single_unit"><span>${text}</span><b>${fullName(author)}</b></a>`,
    )}</div>`;
}

/**
 * A post from somebody's own page opens in a dialog above that page. The posts behind it can be commented on
 * as well.
 */
export function postPage(facebook: FacebookDouble, name: string, post: Post): string {
  const { id, author, marks } = post;
  const whole = html`<div class="card single">${article(facebook, post, conversation(facebook, post))}</div>`;
  // Posts in a group or with a mark, such as reels, pictures and pinned posts, fill the page alone
  // instead.
  const isAbove = !facebook.places.has(id) && marks.length === 0;
  // Leaves out comments, which have a parent, and the post itself. That one is compared as an
  // object, so it must come from this same feed.
  const others = facebook.by(author).filter((other) => !other.parent && other !== post);
  return page(
    facebook,
    name,
    fullName(author),
    isAbove
      ? html`${others.map((other) => html`<div class="card">${article(facebook, other, conversation(facebook, other))}</div>`)}
        <div role="dialog" class="above" aria-label="${fullName(author)}'s post">${whole}</div>`
      : whole,
  );
}

function conversation(facebook: FacebookDouble, post: Post): Markup {
  // Sorts a copy, the most liked first; equal ones keep their order. Of six comments, four are
  // visible and two wait in the template until "View more comments" is clicked. With four or fewer
  // there is neither template nor button.
  const comments = facebook.answers(post).toSorted((one, other) => other.likes - one.likes);
  // The composer has no content yet. The script adds the editor, for a reel only after a click on
  // "Comment", because its form starts hidden.
  return html`<div class="comments">${comments.slice(0, UNFOLDED).map(comment)}
      ${
        comments.length > UNFOLDED &&
        html`<template>${comments.slice(UNFOLDED).map(comment)}</template>
        <div role="button" tabindex="0" data-unfold>View more comments</div>`
      }</div>
    ${
      post.marks.includes('limited')
        ? html`<p class="notice">${fullName(post.author)} turned off comments for this post.</p>`
        : html`<form class="composer" data-comment-on="${post.id}" ${isReel(post) && html`hidden`}></form>`
    }`;
}

/**
 * The address of a profile, ready for another parameter. Some people have only a number, and no name in it.
 */
const profileOf = (author: string) => (/^\d+$/.test(author) ? `/profile.php?id=${author}&` : `/${author}?`);

/**
 * `profileOf` ends in `?` or `&`, so `comment_id` can follow directly. The second link leads to
 * the post, whose id is the comment's `parent`. The empty form at the end gets its editor from the
 * script.
 */
export const comment = ({ id, author, text, created, parent }: Post): Markup =>
  html`<div class="comment" role="article" aria-label="Comment by ${fullName(author)} ${age(created)} ago">
    <a href="${profileOf(author)}comment_id=${id}"><b>${fullName(author)}</b></a><div dir="auto">${text}</div>
    <a href="/${author}/posts/${parent}?comment_id=${id}">${age(created)}</a>
    <div role="button" tabindex="0">Like</div><div role="button" tabindex="0">Reply</div>
    <form data-reply-to="${fullName(author)}"></form></div>`;

function article(facebook: FacebookDouble, post: Post, below?: Markup): Markup {
  const { id, author, text, created, likes, marks } = post;
  const group = facebook.places.get(id);
  const track = '__cft__[0]=AZX&__tn__=%2CO%2CP-R';
  const person = group ? `/groups/${group}/user/${author}/?${track}` : `/${author}?${track}`;
  // Only lists shorten texts; on a post's own page `below` is set. A text of 320 characters stays
  // whole, one of 321 lacks its last character until "See more" puts back the full text from
  // `data-text`.
  const isFolded = !below && text.length > FOLDED_AT;
  // Addresses of pictures and pinned posts already have a query, so the parameters in `track`
  // follow `&` there and `?` elsewhere. An ad shows "Sponsored" in place of the link with its age.
  return html`<div role="article" aria-posinset="1">
    <div class="byline"><span class="avatar" aria-hidden="true">${author[0].toUpperCase()}</span>
      <div>${group && html`<a href="/groups/${group}/"><b>${facebook.groups.get(group)}</b></a><br>`}
        <a href="${person}"><b>${fullName(author)}</b></a>
        ${marks.includes('ad') ? html`<span>Sponsored</span>` : html`<a href="${addressOf(facebook, post)}${addressOf(facebook, post).includes('?') ? '&' : '?'}${track}">${age(created)}</a>`}</div></div>
    <div data-ad-rendering-role="story_message"><div dir="auto">${
      isFolded
        ? html`${text.slice(0, FOLDED_AT)}… <span role="button" tabindex="0" data-text="${text}">See more</span>`
        : text
    }</div></div>
    ${(marks.includes('photo') || isReel(post)) && html`<div class="picture" style="--hue:${Number(id) % 360}"></div>`}
    <p class="facts">${likes} likes · ${facebook.answers(post).length} comments</p>
    <div class="actions"><div role="button" tabindex="0" aria-label="Like">Like</div>
      <div role="button" tabindex="0" aria-label="Leave a comment" data-opens="${id}">Comment</div>
      <div role="button" tabindex="0" aria-label="Send this to friends">Share</div></div>
    ${below}</div>`;
}

const isReel = ({ marks }: Post) => marks.includes('video');

/**
 * The order decides when several cases apply: a reel in a group gets the group's address, and a
 * pinned picture that of a picture.
 */
function addressOf({ places }: FacebookDouble, { id, author, marks }: Post): string {
  const group = places.get(id);
  if (group) return `/groups/${group}/posts/${id}/`;
  if (marks.includes('video')) return `/reel/${id}/`;
  if (marks.includes('photo')) return `/photo/?fbid=${id}&set=a.1002`;
  return marks.includes('pinned') ? `/permalink.php?story_fbid=${id}&id=100044` : `/${author}/posts/${id}`;
}

/**
 * Shows at least one minute, even for a time in the future. Minutes are rounded, hours and days
 * cut off: 59.5 minutes become 60 and show as `1h`, 119 also as `1h`, and 1440 as `1d`.
 */
function age(time: number): string {
  const minutes = Math.max(1, Math.round((Date.now() - time) / 60_000));
  if (minutes < 60) return `${minutes}m`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

/**
 * The form has no action, so it posts to the address at which it is shown.
 */
export const loginPage = html`<form class="login card" method="post"><h1>facebook</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <input name="email" placeholder="Email address or phone number" aria-label="Email address or phone number" autofocus required>
  <input name="pass" type="password" placeholder="Password" aria-label="Password" required>
  <button class="button">Log in</button></form>`;
