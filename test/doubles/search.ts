// Result pages in the format of the search services: Google's news for a browser, and DuckDuckGo's plain page
// for programs without one.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Site } from './sites.ts';

export interface Result {
  url: string;
  title: string;
  text?: string;
}

/**
 * The news tab of a Google search, for `serveSites`. Some browsers get links that go through a redirect of
 * Google.
 */
export function newsPage(items: Result[], { indirect = false } = {}): string {
  const results = items.map(({ url, title, text = '' }) => {
    const href = indirect ? `/url?${new URLSearchParams({ q: url, sa: 'U' })}` : url;
    return `<div class="SoaBEf"><a href="${href}"><div><g-img></g-img></div><div>
      <div><span>The Daily</span></div><div aria-level="3" role="heading">${title}</div>
      <div>${text}</div><div><span>3 hours ago</span></div></div></a></div>`;
  });
  return `<title>Google Search</title><a href="/search?q=more"><h3>Images</h3></a>
    <a href="https://support.google.com/websearch"><div role="heading">Help</div></a><div id="rso">${results.join('')}</div>`;
}

export interface DuckDuckGoDouble {
  /** For the option `address` of the web search. */
  address: string;
  queries: string[];
  results: Result[];
  /** The page asks for proof that a person is searching. */
  suspicious: boolean;
  close(): Promise<void>;
}

/** The same under its real name, for `serveSites`. The results depend on the search words. */
export const duckDuckGoSite =
  (find: (query: string) => Result[] | 'challenge'): Site =>
  ({ url }) => {
    const results = find(url.searchParams.get('q') ?? '');
    return results === 'challenge'
      ? { status: 202, body: CHALLENGE }
      : [ADVERT, ...results.map(asResult)].join('\n');
  };

export async function startDuckDuckGo(): Promise<DuckDuckGoDouble> {
  const server = createServer(({ url = '/', headers }, response) => {
    const { searchParams } = new URL(url, double.address);
    double.queries.push(searchParams.get('q') ?? '');
    const robot = double.suspicious || !/^Mozilla/.test(headers['user-agent'] ?? '');
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' });
    response.end(robot ? CHALLENGE : [ADVERT, ...double.results.map(asResult)].join('\n'));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const double: DuckDuckGoDouble = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/html/`,
    queries: [],
    results: [],
    suspicious: false,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return double;
}

const CHALLENGE = '<div class="anomaly-modal__title">Unfortunately, bots use DuckDuckGo too.</div>';

const ADVERT = `<div class="result results_links result--ad"><h2 class="result__title">
  <a rel="nofollow" class="result__a" href="https://duckduckgo.com/y.js?ad_domain=shop.example&amp;ad_type=txad">Buy now</a></h2>
  <a class="result__snippet" href="https://duckduckgo.com/y.js?ad_domain=shop.example">Cheap</a></div>`;

function asResult({ url, title, text }: Result): string {
  const link = `//duckduckgo.com/l/?uddg=${encodeURIComponent(url)}&amp;rut=1`;
  const snippet = text && `<a class="result__snippet" href="${link}">${text}</a>`;
  return `<div class="result results_links web-result"><h2 class="result__title">
    <a rel="nofollow" class="result__a" href="${link}">${title}</a></h2>
    <div class="result__extras"><a class="result__url" href="${link}">${url}</a></div>${snippet ?? ''}</div>`;
}
