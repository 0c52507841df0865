// Maps addresses to pages, and answers the requests of the script.

import { setTimeout as think } from 'node:timers/promises';
import { assets } from '../feed/assets.ts';
import { cookieHeader, newestFirst, search } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import { brokenPage, list, loginPage, page, postPage, repliesPage, tabs } from './pages.ts';
import type { ThreadsDouble } from './threads.ts';

const asset = assets(new URL('client/', import.meta.url));

export function serve(threads: ThreadsDouble, request: SiteRequest): SiteAnswer | Promise<SiteAnswer> {
  const { url, method, form, cookies } = request;
  const { trouble } = threads;
  const [, place, what, id] = url.pathname.split('/').map(decodeURIComponent);
  const name = threads.account(cookies.sessionid);
  if (trouble.tooManyRequests) return { status: 429, body: 'Too many requests' };
  if (place === 'static') return asset(what);
  if (place === 'api') return createPost(threads, request, name);
  if (place === 'login' && method === 'POST') {
    const headers = threads.session(form.get('username')?.replace('@', '') ?? '').map(cookieHeader);
    return { status: 303, headers: { location: '/', 'set-cookie': headers } };
  }
  if (place === 'login' && name) return { status: 303, headers: { location: '/' } };
  if (place === 'login') return page(threads, undefined, 'Log in', loginPage);
  if (!name && (place === '' || place === 'search')) return { status: 303, headers: { location: '/login' } };
  /** For the later parts of a list, only the posts are returned, without the rest of the page. */
  const show = (title: string, main: Markup) =>
    url.searchParams.has('from') ? `${main}` : page(threads, name, title, main);

  const firsts = newestFirst(threads.posts.filter(({ parent }) => !parent));
  if (place === '') return show('For you', list(threads, firsts, url));
  if (place === 'search') {
    const found = search(threads.posts, url.searchParams.get('q') ?? '');
    return show('Search', html`${list(threads, found, url)}${found.length === 0 && html`<p>No results</p>`}`);
  }
  if (what === 'post') {
    if (trouble.broken) {
      trouble.broken--;
      return page(threads, name, 'Thread', brokenPage);
    }
    const post = threads.find(id) ?? (trouble.replaces ? firsts[0] : undefined);
    const gone = html`<p class="notice">This post isn't available</p>`;
    return show('Thread', post ? postPage(threads, post, url) : gone);
  }
  const handle = place.replace('@', '');
  if (what === 'replies') return show(handle, repliesPage(threads, handle, url));
  const own = firsts.filter(({ author }) => author.toLowerCase() === handle.toLowerCase());
  const empty = own.length === 0 && html`<p class="notice">No threads yet.</p>`;
  return show(handle, html`${tabs(handle)}${list(threads, own, url)}${empty}`);
}

async function createPost(threads: ThreadsDouble, { body }: SiteRequest, name = ''): Promise<SiteAnswer> {
  const { text, parent } = JSON.parse(body);
  await think(threads.thinks);
  const isClosed = threads.find(parent)?.marks.includes('limited');
  if (!name || isClosed) return { status: 400 };
  if (threads.trouble.loses !== 'post') threads.post(name, text, parent);
  return { status: 204 };
}
