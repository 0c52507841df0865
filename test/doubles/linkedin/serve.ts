// Maps addresses to pages, and answers the requests of the script.

import { setTimeout as think } from 'node:timers/promises';
import { assets } from '../feed/assets.ts';
import { cookieHeader } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import type { LinkedInDouble } from './linkedin.ts';
import {
  checkpointPage,
  commentOf,
  commentsOf,
  feedPage,
  loginPage,
  page,
  postPage,
  searchPage,
  urn,
} from './pages.ts';
import { companyPage, connectionsPage, peopleSearchPage, profilePage } from './profiles.ts';
import { publicProfile, WALL } from './public-profile.ts';

/**
 * Resolved from the place of this module, so the working directory of the tests doesn't matter.
 */
const asset = assets(new URL('client/', import.meta.url));
/**
 * After a 303 the browser continues with GET, even if the request was a POST.
 */
const lead = (location: string) => ({ status: 303, headers: { location } });

/**
 * The order of the checks matters: first what needs no login, then the login itself, then what
 * only a logged-in visitor may see. An address that nothing matches gives undefined.
 */
export function serve(linkedin: LinkedInDouble, request: SiteRequest): SiteAnswer | Promise<SiteAnswer> {
  const { url, method, form, cookies } = request;
  const { trouble } = linkedin;
  // The path starts with a slash, so the first piece is empty and skipped: "/in/mila-kowalski/"
  // gives `place` "in" and `what` "mila-kowalski". Decoding comes after splitting, so an encoded
  // slash stays within its piece.
  const [, place, what, ...rest] = url.pathname.split('/').map(decodeURIComponent);
  const visitor = linkedin.account(cookies.li_at);
  // Stands first, so that it also affects static files, pictures and the login.
  if (trouble.tooManyRequests) return { status: 429, body: 'Too many requests' };
  if (place === 'static') return asset(what);
  if (place === 'media') {
    return { headers: { 'content-type': 'image/png' }, body: linkedin.pictures.get(what) };
  }
  // Has to come before the two GET cases for the same address, which don't look at the method.
  if (place === 'login' && method === 'POST') {
    const cookies = linkedin.session(form.get('session_key') ?? '').map(cookieHeader);
    return { status: 303, headers: { location: '/feed/', 'set-cookie': cookies } };
  }
  if (place === 'login' && visitor) return lead('/feed/');
  if (place === 'login') return page(linkedin, undefined, 'Login', loginPage);
  // Browsers send `sec-fetch-mode`, plain programs usually don't. Without a login, a program
  // therefore gets the public profile or the wall, while a browser is led to the login page below.
  if (!visitor && place === 'in' && !request.headers['sec-fetch-mode']) {
    return trouble.wall ? WALL : publicProfile(linkedin.person(what));
  }
  if (!visitor) return lead('/login');
  // Must be answered before the next line, which would otherwise redirect the checkpoint page to
  // itself forever.
  if (place === 'checkpoint') return page(linkedin, undefined, 'Security verification', checkpointPage);
  // This also catches the script's requests to "voyager", since they are handled only after it.
  if (trouble.checkpoint) return lead('/checkpoint/challenge/AgH');
  if (place === 'voyager') return receive(linkedin, request, what, visitor);

  /** For the later parts of a list, only the entries are returned, without the rest of the page. */
  const show = (title: string, main: Markup) =>
    url.searchParams.has('from') ? `${main}` : page(linkedin, visitor, title, main);
  const address = `${place}/${what}`;
  if (place === '' || place === 'feed') {
    if (what !== 'update') return show('Feed', feedPage(linkedin, url));
    // The id is the run of digits at the end of the piece after "update".
    const post = linkedin.find(/\d+$/.exec(rest[0])?.[0]);
    return show('Post', post ? postPage(linkedin, post) : html`<h2>This post cannot be displayed</h2>`);
  }
  if (place === 'posts') {
    // Finds the id in a shared link such as the one `receive` builds. At least 15 digits are
    // required, so that a number among the words, such as "-2025-", is not taken for the id.
    const post = linkedin.find(/-(\d{15,})-/.exec(what)?.[1]);
    return post ? lead(`/feed/update/${urn(post)}/`) : undefined;
  }
  if (address === 'search/results') {
    const isForPeople = rest[0] === 'people';
    return show('Search', isForPeople ? peopleSearchPage(linkedin, url) : searchPage(linkedin, url));
  }
  if (place === 'mynetwork') return show('Connections', connectionsPage(linkedin, url));
  if (place === 'in') return show(linkedin.person(what).name, profilePage(linkedin, visitor, what));
  if (place === 'preload') {
    const { slug, name } = linkedin.person(url.searchParams.get('vanityName') ?? '');
    return show('Invitation', html`<div data-invite="${slug}" data-name="${name}"></div>`);
  }
  if (place === 'company') return show(what, companyPage(linkedin, what));
  return undefined;
}

/** Stores what the user writes. */
async function receive(
  linkedin: LinkedInDouble,
  { method, body, url }: SiteRequest,
  what: string,
  visitor: string,
): Promise<SiteAnswer> {
  // `trouble` is the shared object, and its fields are read after the wait below. A test can thus
  // still change them while a request is pending, but not `thinks`, which is copied here.
  const { trouble, thinks } = linkedin;
  if (what === 'links') {
    await think(thinks);
    const post = linkedin.find(url.searchParams.get('post') ?? '');
    // Keeps the first five words: "We ship today and tomorrow morning" becomes
    // "we-ship-today-and-tomorrow".
    const words = post?.text.toLowerCase().split(/\W+/, 5).join('-');
    const path = `/posts/${post?.author}_${words}-activity-${post?.id}-x1Yz?utm_source=share`;
    return json({ url: `${url.origin}${path}` });
  }
  if (what === 'comments' && method === 'GET') {
    const post = linkedin.find(url.searchParams.get('post') ?? '');
    return post && `${commentsOf(linkedin, post, { all: url.searchParams.has('all') })}`;
  }
  // Any other GET reads the conversation between the visitor and the person in `with`, whatever
  // `what` is.
  if (method === 'GET') {
    const other = url.searchParams.get('with') ?? '';
    const said = linkedin.letters.between(visitor, other);
    return json(said.map(({ from, text }) => ({ name: linkedin.person(from).name, text })));
  }
  const sent = JSON.parse(body) as Record<string, string>;
  await think(thinks);
  const parent = linkedin.find(sent.post);
  // The comment is refused and not stored, and the notice is set for what is shown afterwards.
  if (what === 'comments' && trouble.afterComment) {
    trouble.notice = trouble.afterComment;
    return { status: 422 };
  }
  if (trouble.refuses || parent?.marks.includes('limited')) return { status: 422 };
  // Writing comes before the check for a lost answer: with `loses` set to "answer", the entry is
  // stored, but the promise never settles and the sender can't know that it worked.
  const answer = write();
  return trouble.loses === 'answer' ? new Promise(() => {}) : json(answer);

  function write(): unknown {
    const { text = '', to = '', image } = sent;
    switch (what) {
      case 'posts': {
        const post = linkedin.post(visitor, text);
        // The image is a data URL, and the part after ";base64," holds its bytes. They are stored
        // under the id of the post, which is also their address under "/media/".
        const [, data] = image?.split(';base64,') ?? [];
        if (data) linkedin.pictures.set(post.id, Buffer.from(data, 'base64'));
        return { url: `/feed/update/${urn(post)}/` };
      }
      case 'comments':
        return { markup: `${commentOf(linkedin, linkedin.post(visitor, text, sent.post))}` };
      case 'invitations':
        // Unlike the refusals above, this one is a normal JSON answer with a `refusal` in it. It
        // returns before the push, so the profile doesn't change to "Pending".
        if (trouble.afterInvitation) return { refusal: trouble.afterInvitation };
        linkedin.invitations.push({ from: visitor, to, note: text });
        return {};
      default:
        linkedin.letters.write(visitor, to, text);
        return {};
    }
  }
}

const json = (body: unknown) => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(body),
});
