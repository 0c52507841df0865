// Maps addresses to pages, and answers the requests of the script.

import { setTimeout as think } from 'node:timers/promises';
import { assets } from '../feed/assets.ts';
import { cookieHeader, newestFirst, search } from '../feed/feed.ts';
import { html } from '../reddit/markup.ts';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import type { FacebookDouble, Post } from './facebook.ts';
import { comment, feed, listed, loginPage, page, postPage, reelsPage } from './pages.ts';

const asset = assets(new URL('client/', import.meta.url));
const LOGIN = '/login/';

export function serve(facebook: FacebookDouble, request: SiteRequest): SiteAnswer | Promise<SiteAnswer> {
  const { url, method, form, cookies } = request;
  const { trouble, posts, groups, places } = facebook;
  const [, place, what, , id] = url.pathname.split('/').map(decodeURIComponent);
  const name = facebook.account(cookies.xs);
  if (trouble.tooManyRequests) return { status: 429, body: 'Too many requests' };
  if (place === 'static') return asset(what);
  if (url.pathname === LOGIN) {
    if (method !== 'POST') return page(facebook, undefined, 'Log in', loginPage);
    const headers = facebook.session(form.get('email') ?? '').map(cookieHeader);
    return { status: 303, headers: { location: '/', 'set-cookie': headers } };
  }
  if (!name) return { status: 303, headers: { location: LOGIN } };
  if (place === 'checkpoint') {
    return page(facebook, name, 'Checkpoint', html`<p class="notice">Confirm that it’s you</p>`);
  }
  if (trouble.checkpoint) return { status: 303, headers: { location: '/checkpoint/828281030927956/' } };
  if (place === 'api') return createComment(facebook, request, name);

  const show = (title: string, found: Post[]) =>
    url.searchParams.has('from') ? `${listed(facebook, found, url)}` : page(facebook, name, title, feed(url));
  const firsts = newestFirst(posts.filter(({ parent }) => !parent));
  const address = url.pathname + url.search;
  const [, asked] =
    /\/(?:posts|permalink|reel|videos)\/(\d+)/.exec(address) ??
    /[?&](?:story_)?fbid=(\d+)/.exec(address) ??
    [];
  const post = facebook.find(asked ?? id);
  if (post && !post.parent) return postPage(facebook, name, post);
  const withoutReels = firsts.filter(({ marks }) => !marks.includes('video'));
  if (place === '') return show('Facebook', withoutReels);
  if (place === 'reels') return page(facebook, name, 'Reels', reelsPage(firsts));
  if (place === 'search')
    return show('Search', newestFirst(search(withoutReels, url.searchParams.get('q') ?? '')));
  if (place === 'groups' && groups.has(what)) {
    return show(
      groups.get(what) ?? '',
      firsts.filter(({ id }) => places.get(id) === what),
    );
  }
  const own = facebook.by(place);
  if (own.length > 0 || place === name) return show(place, newestFirst(own.filter(({ parent }) => !parent)));
  return page(facebook, name, 'Gone', html`<p class="notice">This content isn't available right now</p>`);
}

async function createComment(
  facebook: FacebookDouble,
  { body }: SiteRequest,
  name: string,
): Promise<SiteAnswer> {
  const { thinks, trouble } = facebook;
  const { text, parent } = JSON.parse(body);
  await think(thinks);
  const isClosed = facebook.find(parent)?.marks.includes('limited') ?? true;
  if (isClosed || trouble.refuses) return { status: 400 };
  if (trouble.loses === 'comment') return { status: 204 };
  const written = facebook.post(name, text, parent);
  return trouble.loses === 'answer' ? { status: 504 } : `${comment(written)}`;
}
