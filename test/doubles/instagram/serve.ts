// Maps addresses to pages, and answers the requests of the script.

import { setTimeout as think } from 'node:timers/promises';
import { assets } from '../feed/assets.ts';
import { cookieHeader, newestFirst } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import type { InstagramDouble } from './instagram.ts';
import { card, comment, grid, loginPage, page, postPage, profilePage } from './pages.ts';

const asset = assets(new URL('client/', import.meta.url));
const LOGIN = '/accounts/login/';

/**
 * The order of the checks matters. The 429 comes before everything, static files included. Static
 * files and the login come before the check for a session, because a visitor without one needs
 * both. What follows that check can rely on `name`.
 */
export function serve(instagram: InstagramDouble, request: SiteRequest): SiteAnswer | Promise<SiteAnswer> {
  const { url, method, form, cookies } = request;
  const { trouble, posts } = instagram;
  // "/p/abc/" splits into "", "p", "abc" and "", so place is "p" and rest starts with "abc". For
  // "/" place is the empty string, which means the home page below.
  const [, place, ...rest] = url.pathname.split('/').map(decodeURIComponent);
  const name = instagram.account(cookies.sessionid);
  if (trouble.tooManyRequests) return { status: 429, body: 'Too many requests' };
  if (place === 'static') return asset(rest[0]);
  if (url.pathname === LOGIN) {
    if (method !== 'POST' && name) return { status: 303, headers: { location: '/' } };
    if (method !== 'POST') return page(instagram, undefined, { title: 'Log in' }, loginPage);
    const headers = instagram.session(form.get('username')?.replace('@', '') ?? '').map(cookieHeader);
    return { status: 303, headers: { location: '/', 'set-cookie': headers } };
  }
  if (!name) return { status: 303, headers: { location: LOGIN } };
  // Has to stand before the redirect to it, or the challenge page would redirect to itself without
  // end.
  if (place === 'challenge') {
    return page(instagram, undefined, { title: 'Confirm' }, html`<p class="notice">Confirm it’s you</p>`);
  }
  if (trouble.challenges) return { status: 303, headers: { location: '/challenge/' } };
  if (place === 'api' && rest[0] === 'direct') return chat(instagram, request, name, rest[1]);
  // Any other address under /api ends up here, whatever its method, and its body is read as a
  // comment.
  if (place === 'api') return createComment(instagram, request, name);

  /** For the later parts of a list, only the posts are returned, without the rest of the page. */
  const show = (title: string, main: Markup) =>
    url.searchParams.has('from') ? `${main}` : page(instagram, name, { title }, main);
  const firsts = newestFirst(posts.filter(({ parent }) => !parent));
  if (place === '') return show('Instagram', html`${firsts.slice(0, 12).map((post) => card(post))}`);
  if (place === 'explore') {
    // For /explore/tags/name/ the tag is the second part of rest. It is put in lower case, as
    // tagsIn() does with the tags in the posts, so case does not matter.
    const tag = (rest[1] ?? '').toLowerCase();
    const newest = firsts.filter(({ text }) => tagsIn(text).includes(tag));
    // Popular posts stay at the top.
    const found = newest.toSorted((one, other) => other.likes - one.likes);
    return show(
      `#${tag}`,
      html`${grid(found, url)}${found.length === 0 && html`<p class="notice">No posts</p>`}`,
    );
  }
  if (place === 'direct') {
    // Only an empty section is served. site.ts finds its data-chat and lets drawChat() fill it.
    return show('Direct', html`<section class="chat" data-chat="${rest[1] ?? ''}"></section>`);
  }
  // Takes the id from both forms of address: in /p/abc/ it follows the place, in /someone/p/abc/
  // it is one part further on. For anything else this is false or empty, and the place is taken
  // for a handle at the end.
  const code = ['p', 'reel', 'tv'].includes(place) ? rest[0] : ['p', 'reel'].includes(rest[0]) && rest[1];
  if (code) {
    const post = instagram.find(code);
    // The id of a comment finds an entry too, but that has a parent and gets no page of its own.
    if (post && !post.parent) return postPage(instagram, name, post);
    return show('Page not found', html`<p class="notice">Sorry, this page isn't available.</p>`);
  }
  return profilePage(instagram, name, place, url);
}

const tagsIn = (text: string) => (text.match(/#\w+/g) ?? []).map((tag) => tag.slice(1).toLowerCase());

async function createComment(
  instagram: InstagramDouble,
  { body }: SiteRequest,
  name: string,
): Promise<SiteAnswer> {
  const { thinks, trouble } = instagram;
  const { text, parent } = JSON.parse(body);
  await think(thinks);
  // If the parent is not found, the post counts as closed and the comment is refused.
  const isClosed = instagram.find(parent)?.marks.includes('limited') ?? true;
  if (isClosed || trouble.refuses) return { status: 400 };
  // Returns before anything is stored, while 'answer' below stores the comment first and then
  // reports a 504. In that case the sender sees a failure, but the comment is there after a
  // reload.
  if (trouble.loses === 'comment') return { status: 204 };
  const written = instagram.post(name, text, parent);
  return trouble.loses === 'answer' ? { status: 504 } : `${comment(written)}`;
}

async function chat(
  { letters, thinks, trouble }: InstagramDouble,
  { method, body }: SiteRequest,
  name: string,
  person: string,
): Promise<SiteAnswer> {
  // The wait comes first, so refusals and the reading of earlier messages take just as long as
  // sending.
  await think(thinks);
  if (method === 'POST' && trouble.writesTooMuch && trouble.chat !== 'answer') return { status: 400 };
  // A POST answers with what write() returns, which the script draws as one bubble. Other methods
  // answer with the conversation so far, which it reads as a list.
  const answer =
    method === 'POST' ? letters.write(name, person, JSON.parse(body).text) : letters.between(name, person);
  return { headers: { 'content-type': 'application/json' }, body: JSON.stringify(answer) };
}
