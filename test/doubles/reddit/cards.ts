// Posts and comments as the pages show them.

import { answers, type Comment, type Post, postUrl, type Sort } from './content.ts';
import { drawings } from './drawings.ts';
import { html, type Markup, markdown } from './markup.ts';

/**
 * How many comments directly below the post are shown at a time; the next number is the same for
 * answers to a comment.
 */
const FIRST_COMMENTS = 20;
const FIRST_ANSWERS = 3;

/** The account's votes, by the id of the post or comment. */
export type Votes = Map<string, number>;

/**
 * The card for lists. It shows the text as it was written, while `wholePost` converts its
 * Markdown. The number of comments includes answers at every depth, because `post.comments` is one
 * flat list.
 */
export function postCard(post: Post, votes: Votes): Markup {
  const url = postUrl(post);
  return html`<article><shreddit-post class="card" ${attributes(post)}>
    ${byline(post)}
    <a slot="title" class="title" href="${url}">${post.title}</a>
    ${post.flair && html`<span class="flair">${post.flair}</span>`}
    ${post.text && html`<a slot="text-body" class="excerpt" href="${url}">${post.text}</a>`}
    ${post.picture && html`<a href="${url}">${drawings[post.picture]}</a>`}
    <div class="actions">${voteButtons(post, votes)}
      <a class="pill" href="${url}#comments">${count(post.comments.length, 'comment')}</a></div>
  </shreddit-post></article>`;
}

export function wholePost(post: Post, votes: Votes): Markup {
  return html`<shreddit-post class="card whole" ${attributes(post)}>
    ${byline(post)}
    ${post.notice && html`<p class="notice">${post.notice}</p>`}
    <h1 slot="title">${post.title}</h1>
    ${post.flair && html`<span class="flair">${post.flair}</span>`}
    ${post.text && html`<div slot="text-body">${markdown(post.text)}</div>`}
    ${post.picture && drawings[post.picture]}
    <div class="actions">${voteButtons(post, votes)}
      <span class="pill">${count(post.comments.length, 'comment')}</span></div>
  </shreddit-post>`;
}

/** The first answers below the post or a comment, and a button for more. */
export function commentList(
  post: Post,
  votes: Votes,
  { parent, sort, from = 0 }: { parent?: string; sort?: Sort; from?: number } = {},
): Markup[] {
  // Without `parent` these are the comments directly below the post.
  const all = answers(post, parent, sort);
  const end = from + (parent ? FIRST_ANSWERS : FIRST_COMMENTS);
  // With 8 answers to a comment and `from` 0, `end` is 3 and the button offers 5 more replies.
  // Zero or less means that nothing is left, and there is no button.
  const rest = all.length - end;
  // The address holds all that is needed to go on: `end` becomes the next `from`, so no comment is
  // repeated or skipped while the order stays the same. Missing values are written as empty text,
  // since URLSearchParams would turn undefined into the word `undefined`.
  const more = new URLSearchParams({ post: post.id, parent: parent ?? '', sort: sort ?? '', from: `${end}` });
  return [
    ...all.slice(from, end).map((comment) => commentCard(post, comment, votes, sort)),
    ...(rest > 0
      ? [
          html`<faceplate-partial src="/svc/comments?${more.toString()}">
            <button class="more">${parent ? `${rest} more replies` : 'View more comments'}</button></faceplate-partial>`,
        ]
      : []),
  ];
}

/**
 * Calls `commentList` for its own answers, which calls this again for each of them, so one card
 * brings a whole branch with it. This ends only because no comment is, through its parents, an
 * answer to itself.
 */
export function commentCard(post: Post, comment: Comment, votes: Votes, sort?: Sort): Markup {
  const { id, author, parent, created, score, text } = comment;
  // A deleted author gets neither a link to a profile nor a button for replies.
  const isGone = author === '[deleted]';
  // The client cuts the three characters of `t1_` and `t3_` off again when it opens a composer.
  // The permalink swaps the last segment of the post's address for `comment/` and the id, which
  // needs an address that ends in a slash.
  return html`<shreddit-comment author="${author}" thingid="t1_${id}" postid="t3_${post.id}" depth="${depthOf(post, comment)}"
    ${parent && html`parentid="t1_${parent}"`} score="${score}" created="${stamp(created)}"
    permalink="${postUrl(post).replace(/[^/]+\/$/, `comment/${id}/`)}">
    <div class="byline">${avatar(author)}
      ${isGone ? author : html`<a class="author" href="/user/${author}/">${author}</a>`}
      ${author === post.author && html`<b class="op">OP</b>`} <span>•</span> ${age(created)}</div>
    <div slot="comment" class="text">${markdown(text)}</div>
    <shreddit-comment-action-row class="actions">${voteButtons(comment, votes)}
      ${!isGone && !post.marks.includes('locked') && html`<span slot="comment-reply"><button class="plain" data-answer>Reply</button></span>`}
    </shreddit-comment-action-row>
    <div class="answers">${commentList(post, votes, { parent: id, sort })}</div>
  </shreddit-comment>`;
}

export function avatar(name: string): Markup {
  // The same name gets the same colour on every page. For `ab` the sum goes from 11 to 284 and
  // then to 246; the remainder keeps it below 360, as a hue needs.
  const hue = [...name].reduce((sum, letter) => (sum * 17 + letter.charCodeAt(0)) % 360, 11);
  // Signs are skipped, so `[deleted]` shows a D. A name without any letter or digit shows a dash.
  const letter = name.replace(/\W/g, '').charAt(0).toUpperCase() || '–';
  return html`<span class="avatar" style="--hue:${hue}" aria-hidden="true">${letter}</span>`;
}

export function age(time: number): Markup {
  // A time in the future counts as now.
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000));
  // Minutes are rounded, but hours and days are cut off below: 90 minutes are 1.5 hours and show
  // as `1 hr. ago`.
  const [amount, unit] =
    minutes < 60 ? [minutes, 'min'] : minutes < 1440 ? [minutes / 60, 'hr'] : [minutes / 1440, 'd'];
  const text = minutes === 0 ? 'just now' : `${Math.floor(amount)} ${unit}. ago`;
  return html`<time datetime="${new Date(time).toISOString()}">${text}</time>`;
}

/**
 * 1 gives `1 comment`, 1200 gives `1,200 comments`.
 */
export const count = (amount: number, what: string) =>
  `${amount.toLocaleString('en-US')} ${what}${amount === 1 ? '' : 's'}`;

/**
 * Shared by the card and the whole post, so both describe a post alike. Each mark becomes an
 * attribute without a value.
 */
function attributes(post: Post): Markup {
  return html`id="t3_${post.id}" author="${post.author}" post-title="${post.title}" score="${post.score}"
    comment-count="${post.comments.length}" created-timestamp="${stamp(post.created)}" permalink="${postUrl(post)}"
    subreddit-prefixed-name="r/${post.subreddit}" ${post.marks.map((mark) => html` ${mark}`)}`;
}

function byline({ subreddit, author, created, marks }: Post): Markup {
  return html`<div class="byline">${avatar(subreddit)}<a class="place" href="/r/${subreddit}/">r/${subreddit}</a>
    <span>•</span> <a class="author" href="/user/${author}/">u/${author}</a> <span>•</span> ${age(created)}
    ${marks.map((mark) => html`<span class="mark">${mark}</span>`)}</div>`;
}

/**
 * The vote only decides which button is pressed; the score is shown as it is stored. The client
 * finds the group by `data-thing` and the direction by `data-vote`.
 */
function voteButtons({ id, score }: Post | Comment, votes: Votes): Markup {
  const vote = votes.get(id) ?? 0;
  return html`<span class="votes pill" data-thing="${id}">
    <button class="plain" data-vote="1" aria-pressed="${vote > 0}" aria-label="Upvote">▲</button>
    <span data-score>${score}</span>
    <button class="plain" data-vote="-1" aria-pressed="${vote < 0}" aria-label="Downvote">▼</button></span>`;
}

/**
 * Counts the steps up to the post: 0 for a comment directly below it, 2 for an answer to an
 * answer. A parent that is not in the list ends the count too.
 */
function depthOf({ comments }: Post, { parent }: Comment): number {
  const above = comments.find(({ id }) => id === parent);
  return above ? depthOf({ comments } as Post, above) + 1 : 0;
}

/** The site writes six decimals. */
export const stamp = (time: number) => new Date(time).toISOString().replace('Z', '000+0000');
