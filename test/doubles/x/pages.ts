// The pages of the stand-in.

import { newestFirst, type Post, withShortLinks } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { Person, XDouble } from './x.ts';

/** Posts that a list shows before anybody scrolls. */
const FIRST = 8;

/**
 * Builds the whole document around the main part. The name decides between the login button and
 * the navigation with the sidebar.
 */
export function page(x: XDouble, name: string | undefined, title: string, main: Markup): string {
  // The client script reads this from data-settings on the body, so everything in trouble reaches
  // the browser. JSON.stringify drops an undefined name, which is how the script knows that nobody
  // is logged in.
  const settings = JSON.stringify({ ...x.trouble, name });
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title} / X</title>
    <meta name="viewport" content="width=device-width"><link rel="icon" href="data:,">
    <link rel="stylesheet" href="/static/site.css"><script type="module" src="/static/site.js"></script></head>
    <body data-settings="${settings}">
    ${x.trouble.notice && html`<p class="notice">${x.trouble.notice}</p>`}
    <header role="banner"><a class="brand" href="/home" aria-label="X">𝕏</a><span class="stand-in">stand-in</span>
      ${!name && html`<a href="/i/flow/login" class="button" data-testid="loginButton">Log in</a>`}
      ${
        name &&
        html`<a href="/home" data-testid="AppTabBar_Home_Link">Home</a>
        <a href="/explore">Explore</a>
        <a href="/${name}" data-testid="AppTabBar_Profile_Link" aria-label="Profile">Profile</a>
        <a href="/compose/post" class="button" data-testid="SideNav_NewTweet_Button" aria-label="Post">Post</a>`
      }</header>
    <main role="main"><div data-testid="primaryColumn"><h2>${title}</h2>${main}</div></main>
    ${name && html`<aside data-testid="sidebarColumn"><h2>Who to follow</h2>${suggested(x, name).map((person) => cell(x, person, name))}</aside>`}
    </body></html>`}`;
}

/** Posts, and a marker that loads more of them. */
export const list = (x: XDouble, posts: Post[], url: URL, draw = (post: Post) => tweet(x, post)): Markup =>
  inParts(posts, url, draw);

/**
 * Draws one part of a list and, if more items follow, a marker with the address of the next part.
 * With 20 items, from=8 draws items 8 to 15 and points to from=16; that part draws 16 to 19 and
 * has no marker, because 20 is not above 24.
 */
function inParts<Item>(posts: Item[], url: URL, draw: (item: Item) => Markup): Markup {
  const from = Number(url.searchParams.get('from') ?? 0);
  // Changing a copy leaves the request's own address as it is, and other parameters such as the
  // search query stay in the next address.
  const next = new URL(url);
  next.searchParams.set('from', `${from + FIRST}`);
  return html`${posts.slice(from, from + FIRST).map(draw)}
    ${posts.length > from + FIRST && html`<div class="more" data-more="${next.pathname + next.search}"></div>`}`;
}

/**
 * If several people have reposted a post, the first of them is named above it.
 */
export function homePage(x: XDouble, posts: Post[], url: URL): Markup {
  return html`<div class="inline composer" data-composer="inline"></div>${list(x, posts, url, (post) => {
    const [reposter] = post.repostedBy;
    return tweet(x, post, { reposter });
  })}`;
}

/** A post on its own page, between the posts that it answers and its answers. */
export function statusPage(x: XDouble, post: Post, url: URL): Markup {
  const replies = conversation(x, post);
  // Direct answers have the post right above them, so passing it as under leaves out their
  // "Replying to" line. Answers further down the chain have another parent and keep theirs.
  const draw = (reply: Post) => tweet(x, reply, { under: post });
  // Later parts contain only answers; otherwise the ancestors and the post itself would appear
  // again while scrolling.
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

/** Each answer is followed by the first answer to it, and so on. */
function conversation(x: XDouble, post: Post): Post[] {
  // Only the first answer is followed at each step. If A has the answers A1 and A2, and A1 has the
  // answer A3, the chain is A, A1, A3, and A2 appears only on the page of A.
  const chain = (reply: Post): Post[] => [reply, ...x.answers(reply).slice(0, 1).flatMap(chain)];
  return x.answers(post).flatMap(chain);
}

export function profilePage(x: XDouble, name: string, url: URL, visitor = ''): Markup {
  // The person's own posts and those they reposted. Pinned posts come first; the difference of
  // creation times decides only when both or neither are pinned.
  const posts = x.posts
    .filter((post) => post.author.toLowerCase() === name.toLowerCase() || post.repostedBy.includes(name))
    .toSorted(
      (one, other) =>
        Number(other.marks.includes('pinned')) - Number(one.marks.includes('pinned')) ||
        other.created - one.created,
    );
  const person = x.person(name);
  // The order of these checks matters: a blank profile wins over everything, and a suspended one
  // shows neither facts nor tabs nor posts.
  if (x.trouble.blankProfiles) return html``;
  if (person.marks.includes('suspended')) return html`<p class="empty">Account suspended</p>`;
  // A request to follow a protected person is only answered as pending and recorded nowhere, so it
  // does not reveal the posts.
  const isHidden = person.marks.includes('protected') && !x.isFollowing(visitor, name);
  // The contact buttons need a visitor who is somebody else. With slowDown, an element with
  // data-loads takes the place of the posts: the script requests that address, gets status 429 and
  // writes an error there.
  return html`${about(person)}${visitor && visitor !== name && contact(x, person, visitor)}${tabs(name)}
    ${x.trouble.slowDown && html`<p class="empty" data-loads="/i/api/graphql/UserTweets"></p>`}
    ${isHidden && html`<p class="empty">These posts are protected</p>`}
    ${
      !isHidden &&
      !x.trouble.slowDown &&
      list(x, posts, url, (post) => {
        const reposter = post.repostedBy.find((person) => person === name);
        return tweet(x, post, { reposter });
      })
    }
    ${posts.length === 0 && html`<p class="empty">@${name} hasn’t posted</p>`}`;
}

/** Somebody's posts and replies, newest first. Replies are below the post that they answer. */
export function repliesPage(x: XDouble, name: string, url: URL): Markup {
  // A reply takes two rows, the post it answers and itself; if that post can't be found, the reply
  // stands alone. Parts are cut by rows, so a pair can be split: after one plain post and three
  // pairs, row 7 ends the first part with a parent and row 8 starts the next with its reply.
  const rows = newestFirst(x.by(name)).flatMap((post) => {
    const above = x.find(post.parent);
    return above ? [{ post: above }, { post, under: above }] : [{ post }];
  });
  return html`${!url.searchParams.has('from') && tabs(name)}${inParts<{ post: Post; under?: Post }>(rows, url, ({ post, under }) => tweet(x, post, { under }))}`;
}

const tabs = (name: string) =>
  html`<nav><a role="tab" href="/${name}">Posts</a> <a role="tab" href="/${name}/with_replies">Replies</a></nav>`;

/**
 * Optional facts are left out when they are missing. The number of people followed isn't stored
 * but derived from the followers: 812 followers give 812 / 3, rounded to 271.
 */
function about({ handle, name, bio, place, site, joined, followers, marks }: Person): Markup {
  return html`<div class="profile"><div data-testid="UserName"><h1>${name}</h1>
    ${marks.includes('verified') && html`<svg data-testid="icon-verified" width="16" height="16"><circle cx="8" cy="8" r="8" fill="#1d9bf0"/></svg>`}
    <p>@${handle}</p></div>
    ${bio && html`<div data-testid="UserDescription">${bio}</div>`}
    <p class="facts">${place && html`<span data-testid="UserLocation">${place}</span>`}
      ${site && html`<a data-testid="UserUrl" href="https://${site}/">${site}</a>`}
      ${joined && html`<span data-testid="UserJoinDate">Joined ${joined}</span>`}</p>
    <p class="facts"><a href="/${handle}/following">${Math.round(followers / 3)} Following</a>
      <a href="/${handle}/verified_followers">${followers.toLocaleString('en')} Followers</a></p></div>`;
}

const FOLLOWS_YOU = html`<div class="context" data-testid="userFollowIndicator"><span>Follows you</span></div>`;

function contact(x: XDouble, { handle, marks }: Person, visitor: string): Markup {
  // isFollowing takes the follower first, so this asks whether the person follows the visitor. If
  // not, a reserved person gets no message button, while others can still be written to.
  const isMet = x.isFollowing(handle, visitor);
  return html`<div class="contact">${isMet && FOLLOWS_YOU}
    ${(isMet || !marks.includes('reserved')) && html`<button class="button" data-testid="sendDMFromProfile" aria-label="Message" data-message="${handle}">✉</button>`}
    ${followButton(x, handle, visitor)}</div>`;
}

/**
 * The script depends on these attributes: it sends the name in data-follow and replaces the
 * "-follow" ending of the test id. For somebody already followed, data-follow is empty, so a click
 * sends nothing.
 */
function followButton(x: XDouble, handle: string, visitor: string): Markup {
  const isFollowed = x.isFollowing(visitor, handle);
  return html`<button class="button" data-testid="17-${isFollowed ? 'unfollow' : 'follow'}" data-follow="${isFollowed ? '' : handle}"
    aria-label="${isFollowed ? 'Following' : 'Follow'} @${handle}">${isFollowed ? 'Following' : 'Follow'}</button>`;
}

/** A person in a list. */
function cell(x: XDouble, { handle, name, bio }: Person, visitor: string): Markup {
  return html`<div class="cell" data-testid="UserCell"><div><a href="/${handle}"><b>${name}</b></a></div>
    <div><a href="/${handle}">@${handle}</a></div>
    ${x.isFollowing(handle, visitor) && FOLLOWS_YOU}
    <div>${followButton(x, handle, visitor)}</div><div>${bio}</div></div>`;
}

/**
 * Keeps suspended people out of searches, follower lists and suggestions.
 */
const isShown = ({ marks }: Person) => !marks.includes('suspended');

export function peoplePage(x: XDouble, query: string, url: URL, visitor: string): Markup {
  // Each word must occur somewhere in the name, handle or bio, in any order and as part of a
  // longer word too. An empty query has no words, and every is true for an empty list, so it finds
  // everybody who isn't suspended.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const found = x.people.filter(
    (person) =>
      isShown(person) &&
      words.every((word) => `${person.name} ${person.handle} ${person.bio}`.toLowerCase().includes(word)),
  );
  return html`${inParts(found, url, (person) => cell(x, person, visitor))}
    ${found.length === 0 && html`<p class="empty">No results for “${query}”</p>`}`;
}

/** Followers, mixed with suggested people. */
export function followersPage(x: XDouble, name: string, url: URL, visitor: string): Markup {
  const followers = x.people.filter((person) => isShown(person) && x.isFollowing(person.handle, name));
  // The suggestions come only with the first part, so they aren't repeated while scrolling.
  return html`${inParts(followers, url, (person) => cell(x, person, visitor))}
    ${!url.searchParams.has('from') && html`<section><h2>You might like</h2>${suggested(x, visitor).map((person) => cell(x, person, visitor))}</section>`}`;
}

/**
 * The last three people who remain without the visitor and those who already follow the visitor.
 * On the visitor's own followers page, nobody therefore appears both as a follower and as a
 * suggestion.
 */
const suggested = (x: XDouble, visitor: string) =>
  x.people
    .filter(
      (person) => isShown(person) && person.handle !== visitor && !x.isFollowing(person.handle, visitor),
    )
    .slice(-3);

/**
 * Draws one post for every kind of list. reposter adds a line above it; under is the post shown
 * directly above, and leaves out the "Pinned" line and, if it is the parent, the "Replying to"
 * line.
 */
function tweet(
  x: XDouble,
  post: Post,
  { reposter, under }: { reposter?: string; under?: Post } = {},
): Markup {
  const { id, author, text, created, likes, marks } = post;
  const address = `/${author}/status/${id}`;
  // An ad shows a label in place of its age and the link around it, and gets an extra link at the
  // end.
  const isAd = marks.includes('ad');
  const answered = x.find(post.parent);
  // The mark doesn't say which post is quoted, so the first post by a different author is taken.
  // If there is none, the quote is left out.
  const quoted = marks.includes('quote') && x.posts.find((other) => other.author !== author);
  const replies = x.answers(post).length;
  // The button is only marked with aria-disabled; the script ignores the click, and the server
  // refuses such an answer as well.
  const isClosed = marks.includes('limited');
  return html`<article data-testid="tweet" role="article" tabindex="0" data-id="${id}">
    ${reposter && html`<a class="context" href="/${reposter}"><span data-testid="socialContext">${reposter} reposted</span></a>`}
    ${marks.includes('pinned') && !under && html`<div class="context" data-testid="socialContext">Pinned</div>`}
    ${marks.includes('video') && html`<div class="media" data-testid="videoPlayer"><time>0:42</time></div>`}
    <div class="byline"><span class="avatar" aria-hidden="true">${author[0].toUpperCase()}</span>
      <div data-testid="User-Name"><a href="/${author}"><b>${author}</b></a> <a href="/${author}">@${author}</a>
        ${isAd ? html`<span>Ad</span>` : html`· <a href="${address}"><time datetime="${new Date(created).toISOString()}">${age(created)}</time></a>`}</div></div>
    ${answered && answered !== under && html`<div class="context">Replying to <a href="/${answered.author}">@${answered.author}</a></div>`}
    <div data-testid="tweetText" lang="en">${withShortLinks(text)}</div>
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

/**
 * Rounds to minutes first, then cuts down: 59 gives 59m, 90 gives 1h, 1439 gives 23h and 3000
 * gives 2d. A time in the future counts as 0m.
 */
function age(time: number): string {
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000));
  if (minutes < 60) return `${minutes}m`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

/**
 * Without an action, the form is posted to the address it is shown at, where serve starts the
 * session.
 */
export const loginPage = html`<form class="login" method="post"><h1>Sign in to X</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Username <input name="username" autocomplete="off" autofocus required></label>
  <label>Password <input name="password" type="password" required></label>
  <button class="button">Log in</button></form>`;
