// Maps addresses to pages, and answers the requests of the script.

import { setTimeout as think } from 'node:timers/promises';
import { assets } from '../feed/assets.ts';
import { cookieHeader, newestFirst, search } from '../feed/feed.ts';
import { html } from '../reddit/markup.ts';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import {
  followersPage,
  homePage,
  list,
  loginPage,
  page,
  peoplePage,
  profilePage,
  repliesPage,
  statusPage,
} from './pages.ts';
import type { XDouble } from './x.ts';

const asset = assets(new URL('client/', import.meta.url));

/**
 * The first match wins, so the order counts. Refusing everything comes before all else, even
 * scripts and styles. The script's own requests come before the login check, so that they get an
 * answer they can read instead of a redirect to a page.
 */
export function serve(x: XDouble, request: SiteRequest): SiteAnswer | Promise<SiteAnswer> {
  const { url, method, form, cookies } = request;
  // /ada/status/123 gives the place ada, what is status, and the id 123. For the root, place is an
  // empty string.
  const [, place, what, id] = url.pathname.split('/').map(decodeURIComponent);
  const name = x.account(cookies.auth_token);
  if (x.trouble.tooManyRequests) return { status: 429, body: 'Too many requests' };
  if (place === 'static') return asset(what);
  // These two addresses always fail. Pages ask for them only through data-loads, to make the
  // script show its error.
  if (url.pathname.endsWith('/UserTweets')) return { status: 429 };
  if (url.pathname.endsWith('/TweetDetail')) return { status: 503 };
  if (url.pathname.endsWith('/CreateTweet')) return createTweet(x, request, name);
  if (url.pathname.startsWith('/i/api/chat/')) return chat(x, request, name);
  if (url.pathname.startsWith('/i/api/follow/')) {
    return follow(x, name, url.pathname.split('/')[4]);
  }
  if (url.pathname === '/i/flow/login' && method === 'POST') {
    // A leading @ is dropped from the name, and the password isn't looked at. Each cookie becomes
    // a header of its own.
    const headers = x.session(form.get('username')?.replace('@', '') ?? '').map(cookieHeader);
    return { status: 303, headers: { location: '/home', 'set-cookie': headers } };
  }
  if (url.pathname === '/i/flow/login') return page(x, undefined, 'Log in', loginPage);
  // Without a login, profiles and posts remain visible unless isClosed is set; the places named
  // here always lead to the login page.
  const isForUsers = ['', 'home', 'search', 'compose', 'explore'].includes(place) || x.trouble.isClosed;
  if (!name && isForUsers) {
    return { status: 303, headers: { location: '/i/flow/login' } };
  }
  /** For the later parts of a list, only the posts are returned, without the rest of the page. */
  const show = (title: string, main: ReturnType<typeof html>) =>
    url.searchParams.has('from') ? `${main}` : page(x, name, title, main);

  // Answers are left out of the home list; they appear on the page of their post and under the
  // replies of their author.
  const firsts = newestFirst(x.posts.filter(({ parent }) => !parent));
  if (place === '') return { status: 303, headers: { location: '/home' } };
  if (place === 'home') {
    return show('Home', url.searchParams.has('from') ? list(x, firsts, url) : homePage(x, firsts, url));
  }
  if (place === 'search') {
    const query = url.searchParams.get('q') ?? '';
    if (url.searchParams.get('f') === 'user') return show('Search', peoplePage(x, query, url, name ?? ''));
    const found = search(x.posts, query);
    return show(
      'Search',
      html`${list(x, found, url)}${found.length === 0 && html`<p>No results for “${query}”</p>`}`,
    );
  }
  if (place === 'compose') {
    return page(x, undefined, 'Post', html`<div class="composer" data-composer="page"></div>`);
  }
  if (place === 'i' && what === 'chat') {
    return page(x, name, 'Chat', html`<div data-testid="xchatEmbedRoute" data-chat="${id}"></div>`);
  }
  // Posts have two forms of address. In /i/web/status/123 the third segment is the word status and
  // the id comes one later, which is why the lookup below reads segment 4 in that case.
  const isStatus = what === 'status' || (place === 'i' && what === 'web');
  if (isStatus && x.trouble.losesPosts) {
    return show('Post', html`<p data-loads="/i/api/graphql/TweetDetail"></p>`);
  }
  if (isStatus) {
    const post = x.find(id === 'status' ? url.pathname.split('/')[4] : id);
    return show('Post', post ? statusPage(x, post, url) : html`<p>Hmm...this page doesn’t exist.</p>`);
  }
  if (what === 'followers') return show('Followers', followersPage(x, place, url, name ?? ''));
  if (what === 'with_replies') return show(place, repliesPage(x, place, url));
  // Must stay last, since any place not handled above is taken as a person's name.
  return show(place, profilePage(x, place, url, name));
}

/**
 * Entries in follows are lower-case pairs with the follower first: when Ada follows Bob, "ada bob"
 * is added, and "bob ada" too if Bob is friendly. Protected people return early, so nothing is
 * recorded for them.
 */
function follow(x: XDouble, name = '', person: string): SiteAnswer {
  const { marks } = x.person(person);
  if (marks.includes('protected')) return json({ isPending: true });
  x.follows.add(`${name} ${person}`.toLowerCase());
  if (marks.includes('friendly')) x.follows.add(`${person} ${name}`.toLowerCase());
  return json({});
}

const AUTOMATED = { message: 'This request looks like it might be automated.', code: 226 };

interface Order {
  variables: { tweet_text: string; reply?: { in_reply_to_tweet_id: string } };
}

async function createTweet(x: XDouble, { body }: SiteRequest, name = ''): Promise<SiteAnswer> {
  const { thinks, trouble } = x;
  const { tweet_text: text, reply } = (JSON.parse(body) as Order).variables;
  await think(thinks);
  const parent = x.find(reply?.in_reply_to_tweet_id);
  // An answer to an unknown post is refused too; otherwise it would be stored as an ordinary post
  // without a parent.
  const isRefused = trouble.refuses || !name || parent?.marks.includes('limited') || (reply && !parent);
  if (isRefused) {
    // A number in refuses becomes the HTTP status. The error is in the body in each case, and that
    // is where the composer looks for it.
    const status = typeof trouble.refuses === 'number' ? trouble.refuses : undefined;
    return { ...json({ errors: [AUTOMATED] }), status };
  }
  const post = x.post(name, text, parent?.id);
  // The post is already stored, but the request is never answered. The composer gives up after its
  // 2000 ms and reports an error, so trying again would create a second post.
  if (trouble.loses === 'answer') return new Promise(() => {});
  // The answer can differ from what was stored: 'elsewhere' names another parent, 'bare' leaves
  // the parent out, and 'wrapped' puts the result one level deeper. The post itself is the same in
  // all these cases.
  const answered = trouble.answers === 'elsewhere' ? '17' : post.parent;
  const legacy = trouble.answers === 'bare' ? {} : { legacy: { in_reply_to_status_id_str: answered } };
  const tweet = { rest_id: post.id, ...legacy };
  const result = trouble.answers === 'wrapped' ? { tweet } : tweet;
  return json({ data: { create_tweet: { tweet_results: { result } } } });
}

/**
 * Serves both requests of the chat script. A POST stores the text and returns the message, which
 * the script adds as a bubble; any other method returns the conversation so far and whether it is
 * closed. Both wait for the same delay.
 */
async function chat(x: XDouble, { url, method, body }: SiteRequest, name = ''): Promise<SiteAnswer> {
  const person = decodeURIComponent(url.pathname.split('/')[4]);
  await think(x.thinks);
  if (method === 'POST') return json(x.letters.write(name, person, JSON.parse(body).text));
  return json({ isClosed: x.closed.has(person.toLowerCase()), messages: x.letters.between(name, person) });
}

const json = (body: unknown) => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(body),
});
