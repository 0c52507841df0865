// The pages of the stand-in.

import {
  age,
  avatar,
  commentCard,
  commentList,
  count,
  postCard,
  stamp,
  type Votes,
  wholePost,
} from './cards.ts';
import { type Community, communities } from './communities.ts';
import { type Comment, type Person, type Post, postUrl, type Sort } from './content.ts';
import { html, type Markup } from './markup.ts';

/** Who is looking at a page. */
export interface Visitor {
  /** Undefined for somebody who is not logged in. */
  name?: string;
  /**
   * The visitor's vote for each post or comment, by its id. answerScript updates it and reads a
   * missing entry as 0.
   */
  votes: Votes;
  /**
   * Names of communities, spelled as in `communities`. answerScript adds and removes them, and the
   * next page that is built shows the change in its navigation and on the join button.
   */
  joined: Set<string>;
}

/**
 * The size of one portion of a feed, and also the step by which `after` grows.
 */
const PER_PAGE = 7;

/**
 * Puts the frame around a page's content: header, navigation, main column and side column. The
 * title is escaped like any other text, while `main` and `aside` are markup and go in unchanged.
 * Without `aside` the side column stays empty. The header offers the user menu or the login link,
 * depending on whether the visitor has a name.
 */
export function page(visitor: Visitor, title: string, main: Markup, aside?: Markup): string {
  const { name, joined } = visitor;
  return `<!doctype html>${html`<html lang="en"><head><meta charset="utf-8"><title>${title}</title>
    <link rel="icon" href="data:,"><link rel="stylesheet" href="/static/site.css">
    <script type="module" src="/static/site.js"></script></head><body>
    <header><a class="brand" href="/"><i></i>reddit</a><span class="stand-in">stand-in</span>
      <form action="/search/" role="search"><input name="q" placeholder="Search" aria-label="Search">
        <input type="hidden" name="sort" value="comments"><input type="hidden" name="t" value="year"></form>
      ${
        name
          ? html`<button class="plain" popovertarget="user-menu" aria-label="Expand user menu">${avatar(name)}</button>
        <div id="user-menu" popover><a href="/user/${name}/">u/${name}</a>
          <form method="post" action="/logout"><button class="plain">Log Out</button></form></div>`
          : html`<a class="button" href="/login/">Log In</a>`
      }</header>
    <div class="columns"><nav><a href="/">Home</a>
      ${places('Your communities', joined)}
      ${places('Popular', new Set(communities.map((place) => place.name)).difference(joined))}</nav>
      <main>${main}</main><aside>${aside}</aside></div></body></html>`}`;
}

/**
 * Returns false for an empty set, so that the heading disappears together with its links. That
 * happens to "Your communities" before the visitor has joined one.
 */
function places(title: string, names: Set<string>): Markup | false {
  const links = [...names].map((place) => html`<a href="/r/${place}/">${avatar(place)}r/${place}</a>`);
  return links.length > 0 && html`<h6>${title}</h6>${links}`;
}

/** Posts, and more of them when the reader comes to the end. */
export function feed(posts: Post[], { votes }: Visitor, url: URL): Markup {
  // `after` is a position in the list, not the id of a post, and a missing one means the start.
  // With 16 posts, the portions start at 0, 7 and 14. The last one holds two posts and asks for no
  // more, because 16 is not greater than 14 + 7.
  const from = Number(url.searchParams.get('after') ?? 0);
  // A copy, so that the caller's address stays as it is. It keeps the other parameters, such as
  // the search words, which the next portion needs to come from the same list.
  const next = new URL(url);
  next.searchParams.set('after', `${from + PER_PAGE}`);
  return html`${posts.slice(from, from + PER_PAGE).map((post) => postCard(post, votes))}
    ${posts.length > from + PER_PAGE && html`<faceplate-partial loading="lazy" src="${next.pathname + next.search}"></faceplate-partial>`}`;
}

/**
 * Expects posts that were already searched and sorted; the query is only repeated in the texts
 * here. `subreddit` just extends the heading. The message about missing results depends on the
 * whole list, not on the portion that is being shown.
 */
export function searchPage(posts: Post[], visitor: Visitor, url: URL, subreddit?: string): Markup {
  const query = url.searchParams.get('q') ?? '';
  return html`<h2>Results for ${query}${subreddit && ` in r/${subreddit}`}</h2>
    ${feed(posts, visitor, url)}
    ${posts.length === 0 && html`<p class="empty">We couldn’t find any results for “${query}”.</p>`}`;
}

export function communityPage(community: Community, posts: Post[], visitor: Visitor, url: URL): Markup {
  const { name, color } = community;
  // These posts are not taken out of `posts`, so they appear in the feed as well as among the
  // highlights.
  const highlights = posts.filter(({ marks }) => marks.includes('stickied'));
  // True for `/r/SaaS/` but not for `/r/SaaS/new/` or `/r/SaaS/top/`, which show the feed without
  // the highlights. The query is not part of the path and makes no difference.
  const isFront = /^\/r\/[^/]+\/$/.test(url.pathname);
  // Joining and creating posts are offered only to visitors with a name. The attribute `joined` is
  // either written or left out entirely, since false adds nothing to the markup.
  return html`<div class="banner" style="--color:${color}">${avatar(name)}<h1>r/${name}</h1>
      ${visitor.name && html`<shreddit-join-button name="${name}" ${visitor.joined.has(name) && 'joined'}></shreddit-join-button>`}</div>
    <p class="tabs">${visitor.name && html`<a href="/r/${name}/submit/?type=TEXT">Create post</a>`}<a href="/r/${name}/">Best</a><a href="/r/${name}/new/">New</a><a href="/r/${name}/top/?t=month">Top</a></p>
    ${
      isFront &&
      highlights.length > 0 &&
      html`<community-highlight-carousel><h6>Community highlights</h6>
      ${highlights.map((post) => html`<a class="card highlight" href="${postUrl(post)}">${post.title}</a>`)}</community-highlight-carousel>`
    }
    ${feed(posts, visitor, url)}`;
}

/** A comment has its own page, with the answers to it. */
export function postPage(
  post: Post,
  visitor: Visitor,
  { sort, comment }: { sort?: Sort; comment?: string } = {},
): Markup {
  const { name, votes } = visitor;
  const url = postUrl(post);
  // Used only if a comment was asked for. An id that the post does not contain gives an empty
  // list, and so a tree without comments.
  const only = post.comments.filter(({ id }) => id === comment);
  // The lock is checked before the login, so a locked post shows its notice to everybody and a
  // composer to nobody. storeComment checks the lock again when a comment arrives.
  return html`${wholePost(post, votes)}
    ${
      post.marks.includes('locked')
        ? html`<p class="notice">This post is locked. New comments cannot be written.</p>`
        : name
          ? html`<comment-composer-host post="${post.id}"></comment-composer-host>`
          : html`<p class="notice"><a href="/login/">Log in</a> to write a comment.</p>`
    }
    <p class="tabs">Sort by <a href="${url}">Best</a><a href="${url}?sort=new">New</a><a href="${url}?sort=old">Old</a></p>
    <shreddit-comment-tree id="comments" post="${post.id}">${comment ? only.map((comment) => commentCard(post, comment, votes, sort)) : commentList(post, votes, { sort })}
      ${post.comments.length === 0 && html`<p class="empty">Be the first to write something.</p>`}</shreddit-comment-tree>`;
}

/**
 * The flairs travel as JSON in an attribute. `html` escapes the quotation marks in it, and the
 * browser restores them when it reads the attribute, so `["Question"]` arrives intact.
 */
export function submitPage({ name, flairs = [], needsFlair }: Community): Markup {
  return html`<h2>Create post</h2>${needsFlair && html`<p class="notice">Post flair is required in r/${name}.</p>`}
    <r-post-composer subreddit="${name}" flairs="${JSON.stringify(flairs)}"></r-post-composer>`;
}

export function communityPanel({ name, about, members, rules }: Community): Markup {
  return html`<section class="panel"><h4>r/${name}</h4><p>${about}</p><p><b>${members.toLocaleString('en-US')}</b> members</p></section>
    <section class="panel"><h4>r/${name} Rules</h4><ol>${rules.map((rule) => html`<li><b>${rule.name}</b> ${rule.text}</li>`)}</ol></section>`;
}

/** Posts of other subreddits, shown next to a search. */
export function otherPosts(posts: Post[]): Markup {
  // The caller chooses the posts and their order; nothing is filtered here.
  return html`<section class="panel"><h4>More to read</h4>
    ${posts.map((post) => html`<p><a href="${postUrl(post)}">${post.title}</a><br><small>r/${post.subreddit} · ${count(post.comments.length, 'comment')}</small></p>`)}</section>`;
}

export function profilePage(
  person: Person,
  written: (Post | (Comment & { post: Post }))[],
  visitor: Visitor,
): Markup {
  // Posts and comments arrive mixed and keep their order. Only comments carry a `post`, which is
  // how the two are told apart; a comment needs it for the link to its thread.
  return html`<div class="banner">${avatar(person.name)}<h1>${person.name}</h1></div>
    ${written.map((item) =>
      'post' in item
        ? html`<shreddit-profile-comment class="card"><small>on <a href="${postUrl(item.post)}">${item.post.title}</a>
            in r/${item.post.subreddit}, <faceplate-timeago ts="${stamp(item.created)}">${age(item.created)}</faceplate-timeago></small>
            <p>${item.text}</p></shreddit-profile-comment>`
        : postCard(item, visitor.votes),
    )}
    ${written.length === 0 && html`<p class="empty">u/${person.name} hasn’t commented yet</p>`}`;
}

/** Shown in place of a profile that does not exist. */
export function nobody(why: NonNullable<Person['gone']>): Markup {
  // Needs an entry for every value of `Person.gone`, because the heading below is looked up by it.
  const notices = {
    unknown: 'Sorry, nobody on Reddit goes by that name.',
    banned: 'This account may have been banned or the username is incorrect.',
    suspended: 'This account has been suspended.',
    deleted: 'This user has deleted their account.',
  };
  return html`<h1>${notices[why]}</h1>`;
}

/**
 * A complete page as a plain string, without the frame, styles and script of `page`. Placed inside
 * `html` it would be escaped, as it is not markup.
 */
export const blockPage = `<!doctype html><title>Blocked</title><h1>Whoa there, pardner!</h1>
  <p>You're doing that too much. Take a break for a couple of minutes.</p>`;

export function profilePanel(person: Person): Markup {
  const { id, name, cakeDay, postKarma, commentKarma, bio, website } = person;
  // Formatted in the time zone of the running process, so the same moment can give a different day
  // on another machine.
  const day = new Date(cakeDay).toLocaleDateString('en-US', {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
  });
  // One row of the list of facts. The value must be formatted already, as numbers need their
  // separators before they get here.
  const fact = (what: string, value: string) => html`<div><dt>${what}</dt><dd>${value}</dd></div>`;
  // Description and web site are left out when the person has none. The link shows only the host
  // of the address but leads to all of it. The chat link carries the account's id instead of the
  // name, and `nameOf` in `rooms.ts` turns such an id back into a name.
  return html`<section class="panel" data-testid="profile-details-content-wrapper"><h4>u/${name}</h4>
    ${bio && html`<p data-testid="profile-description">${bio}</p>`}
    ${website && html`<p><a href="${website}" rel="nofollow">${URL.parse(website)?.host}</a></p>`}
    <follow-button redditor-id="${id}"></follow-button>
    <a class="button" data-testid="private-chat-button" href="https://chat.reddit.com/user/${id}">Start Chat</a><dl>
    ${fact('Post karma', postKarma.toLocaleString('en-US'))}
    ${fact('Comment karma', commentKarma.toLocaleString('en-US'))}
    ${fact('Cake day', day)}</dl></section>`;
}

/**
 * Built once when the module loads and the same for every visitor.
 */
export const aboutPanel = html`<section class="panel"><h4>A stand-in of Reddit</h4>
  <p>Everybody here is invented, and what you write stays on this computer.</p></section>`;

/**
 * Only the content of the page; it still needs the frame from `page`. The browser refuses to send
 * the form while a field is empty.
 */
export const loginPage = html`<form class="card login" method="post" action="/login/"><h1>Log In</h1>
  <p>This stand-in knows everybody: any name and any password will do.</p>
  <label>Username <input name="username" autocomplete="off" autofocus required></label>
  <label>Password <input name="password" type="password" required></label>
  <button class="button">Log In</button></form>`;
