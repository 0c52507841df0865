// Stand-ins for sites where people present software that they made: Product Hunt, Hacker News' search, and
// GitHub's.

import type { Site, SiteAnswer } from '../sites.ts';
import { json, type Trouble, withTrouble } from './trouble.ts';

export interface Launch {
  /**
   * Odd and even ids behave differently: an odd one sends its link through one more redirect
   * before the site.
   */
  id: number;
  name: string;
  tagline?: string;
  maker?: string;
  /** The final target of its link; undefined when it no longer exists. */
  site?: string;
  /** It has no page of its own. */
  isBare?: true;
}

/**
 * `launches` and `trouble` are read again at each request, so a test can change them after the
 * double was made.
 */
export interface ProductHuntDouble {
  site: Site;
  launches: Launch[];
  trouble?: Trouble;
}

/**
 * One pass replaces the signs, so the ampersand of a new entity is not escaped again. The
 * apostrophe has no entry in the table and falls through to `#39`.
 */
const escaped = (text: string) =>
  text.replace(/[&<>"']/g, (sign) => `&${{ '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot' }[sign] ?? '#39'};`);

export function createProductHunt(launches: Launch[]): ProductHuntDouble {
  // The closures read `hunt` and not the parameter; otherwise a list assigned to `hunt.launches`
  // later would be ignored.
  const hunt: ProductHuntDouble = {
    launches,
    site: withTrouble(
      () => hunt.trouble,
      { status: 429, body: 'Slow down' },
      ({ url, headers }): SiteAnswer => {
        if (url.pathname === '/feed') {
          return {
            headers: { 'content-type': 'application/atom+xml; charset=utf-8' },
            body: `<?xml version="1.0" encoding="UTF-8"?><feed><title>Product Hunt</title>${hunt.launches.map(entry).join('\n')}</feed>`,
          };
        }
        // A path without a number gives NaN, which equals no id, so `launch` stays undefined.
        const id = Number(/^\/r\/p\/(\d+)/.exec(url.pathname)?.[1]);
        const launch = hunt.launches.find((one) => one.id === id);
        // This comes before the check for a missing launch, so a browser whose user agent contains
        // KHTML, as Chrome's and Safari's do, gets 403 for unknown ids too.
        if (/KHTML/.test(headers['user-agent'] ?? '')) return { status: 403, body: 'Just a moment...' };
        if (!launch?.site) return undefined;
        // Some links first redirect to another address on the same site.
        const location =
          id % 2 === 1 && !url.searchParams.has('again')
            ? `${url.pathname}?again=1`
            : `${launch.site}?ref=producthunt&utm_source=producthunt&lang=en`;
        // Id 7 goes from `/r/p/7` to `/r/p/7?again=1` and then to the site; id 8 goes there at
        // once. The parameters are added with a question mark, so `site` must not have a query of
        // its own.
        return { status: 302, headers: { location } };
      },
    ),
  };
  return hunt;
}

function entry({ id, name, tagline, maker = '', isBare }: Launch): string {
  // A run of other signs becomes one hyphen: `Foo & Bar 2` gives `foo-bar-2`.
  const slug = name.toLowerCase().replace(/\W+/g, '-');
  const outbound = `https://www.producthunt.com/r/p/${id}?app_id=339&via=feed`;
  // This is HTML that will be text inside XML, so its values are escaped here and the whole is
  // escaped again below. A reader has to decode the feed first and the HTML after that.
  const content = `${tagline ? `<p>${escaped(tagline)}</p>` : ''}<p><a href="https://www.producthunt.com/products/${slug}">Discussion</a> | <a href="${escaped(outbound)}">Link</a></p>`;
  return `<entry><id>tag:www.producthunt.com,2005:Post/${id}</id><published>2026-12-30T08:01:00-08:00</published>
    ${isBare ? '' : `<link rel="alternate" type="text/html" href="https://www.producthunt.com/products/${slug}?utm_source=feed"/>`}
    <title>${escaped(name)}</title><content type="html">${escaped(content)}</content><author><name>${escaped(maker)}</name></author></entry>`;
}

export interface HackerNewsDouble {
  site: Site;
  /** Newest first. */
  stories: { id: number; title: string; url?: string; author: string; points?: number; text?: string }[];
  trouble?: Trouble;
}

export function createHackerNews(stories: HackerNewsDouble['stories']): HackerNewsDouble {
  const news: HackerNewsDouble = {
    stories,
    site: withTrouble(
      () => news.trouble,
      json({ message: 'Too many requests' }, 429),
      ({ url }) => {
        // Undefined means that the double has no answer for the address; searches for anything but
        // stories end here as well.
        if (url.pathname !== '/api/v1/search_by_date' || url.searchParams.get('tags') !== 'story')
          return undefined;
        // The query is compared as one piece of text and not word by word, so `open source` does
        // not find `source that is open`. An empty query finds every story.
        const words = (url.searchParams.get('query') ?? '').toLowerCase();
        // The stories keep their order, so the list must already be sorted by date. A request
        // without `hitsPerPage` gets no hits, because the missing value becomes 0.
        const hits = news.stories
          .filter(({ title, text = '' }) => `${title} ${text}`.toLowerCase().includes(words))
          .slice(0, Number(url.searchParams.get('hitsPerPage')))
          .map(({ id, title, url, author, points = 1, text }) => ({
            objectID: String(id),
            title,
            ...(url && { url }),
            author,
            points,
            story_text: text ?? null,
            _highlightResult: { title: { value: title } },
          }));
        // `nbHits` is counted after the cut, so it is the size of this page and not of everything
        // found.
        return json({ hits, nbHits: hits.length });
      },
    ),
  };
  return news;
}

export interface GithubSearchDouble {
  site: Site;
  repositories: {
    owner: string;
    isCompany?: true;
    name: string;
    description?: string | null;
    stars?: number;
    homepage?: string | null;
  }[];
  /**
   * By login. The fields are laid over the default answer for a user.
   */
  users: Record<string, Record<string, string | null>>;
  trouble?: Trouble;
}

export function createGithubSearch(
  repositories: GithubSearchDouble['repositories'],
  users: GithubSearchDouble['users'],
): GithubSearchDouble {
  // The limit is reported with status 403 here, while the other two doubles use 429.
  const limited = json(
    { message: "API rate limit exceeded for 203.0.113.9. (But here's the good news…)" },
    403,
  );
  const github: GithubSearchDouble = {
    repositories,
    users,
    site: withTrouble(
      () => github.trouble,
      limited,
      ({ url }) => {
        const login = /^\/users\/([^/]+)$/.exec(url.pathname)?.[1];
        if (login) {
          const user = github.users[login];
          // The stored fields come last, so a `type` among them replaces `User`.
          return user ? json({ login, type: 'User', ...user }) : json({ message: 'Not Found' }, 404);
        }
        if (url.pathname !== '/search/repositories') return undefined;
        // `crm created:>2026-01-01` gives the words `crm` and the date `2026-01-01`. Without the
        // date part `since` is undefined, fails the pattern below, and the answer is 422.
        const [words, since] = (url.searchParams.get('q') ?? '').split(' created:>');
        if (!/^\d{4}-\d\d-\d\d$/.test(since)) return json({ message: 'Validation Failed' }, 422);
        // `filter` returns a new array, so sorting does not disturb the order of
        // `github.repositories`. Missing stars count as 0.
        const found = github.repositories
          .filter(({ name, description }) =>
            `${name} ${description}`.toLowerCase().includes(words.toLowerCase()),
          )
          .sort((one, other) => (other.stars ?? 0) - (one.stars ?? 0));
        return json({
          total_count: found.length,
          items: found.map(({ owner, isCompany, name, description = null, stars = 0, homepage = null }) => ({
            full_name: `${owner}/${name}`,
            owner: { login: owner, type: isCompany ? 'Organization' : 'User' },
            description,
            stargazers_count: stars,
            homepage,
            html_url: `https://github.com/${owner}/${name}`,
          })),
        });
      },
    ),
  };
  return github;
}
