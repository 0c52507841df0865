// Reads a page as a program would: for sites that the browser cannot show.

import { request as plainRequest } from 'node:http';
import { request as secureRequest } from 'node:https';
import { extractFromHtml, hasContent, type PageFacts } from './html.ts';
import { leadsInside } from './network.ts';

export const NOTHING_READABLE = 'no readable content';
export const LEADS_INSIDE = 'the site leads to an address inside your own network';

/** Sites answer strangers better who look like a browser. */
const RESEARCH_UA =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/124.0.0.0 Safari/537.36';

const MOST_REDIRECTS = 5;
const LONGEST_HTML = 500_000;
const TIMEOUT_MS = 15_000;

export interface PlainReading {
  userAgent: string;
  /** Whether a redirect may not be followed. */
  isForbidden(url: string): Promise<boolean>;
}

/** What a stranger's site says, as text. Throws when it leads inside, or to a connection that others can read. */
export async function readStrangersSite(
  url: string,
  isInside?: (address: string) => boolean,
): Promise<string> {
  const isForbidden = async (next: string) => !/^https:/i.test(next) || (await leadsInside(next, isInside));
  if (await isForbidden(url)) throw new Error(LEADS_INSIDE);
  const { title, description, bodyText } = await scrapeSiteViaHttp(url, {
    userAgent: RESEARCH_UA,
    isForbidden,
  });
  return [title, description, bodyText].filter(Boolean).join('. ');
}

export async function scrapeSiteViaHttp(url: string, reading: PlainReading): Promise<PageFacts> {
  const facts = extractFromHtml(await fetchPageHtml(url, reading));
  if (!hasContent(facts)) throw new Error(NOTHING_READABLE);
  return facts;
}

async function fetchPageHtml(
  url: string,
  reading: PlainReading,
  redirects = MOST_REDIRECTS,
): Promise<string> {
  const answer = await load(url, reading.userAgent);
  if (!('location' in answer)) return answer.html;
  if (redirects === 0) throw new Error('too many redirects');
  const next = new URL(answer.location, url).href;
  if (await reading.isForbidden(next)) throw new Error(LEADS_INSIDE);
  return fetchPageHtml(next, reading, redirects - 1);
}

function load(url: string, userAgent: string): Promise<{ location: string } | { html: string }> {
  return new Promise((resolve, reject) => {
    const headers = { 'user-agent': userAgent, 'accept-language': 'en-US,en;q=0.9' };
    const send = /^https:/i.test(url) ? secureRequest : plainRequest;
    const request = send(url, { headers, timeout: TIMEOUT_MS }, (response) => {
      const { statusCode: status = 0, headers: answered } = response;
      if (status >= 301 && status <= 308 && answered.location) {
        response.destroy();
        resolve({ location: answered.location });
        return;
      }
      if (status >= 400) {
        response.destroy();
        reject(new Error(`HTTP ${status}`));
        return;
      }
      const chunks: Buffer[] = [];
      let length = 0;
      const finish = () => resolve({ html: decode(Buffer.concat(chunks), answered['content-type']) });
      response.on('data', (chunk: Buffer) => {
        chunks.push(chunk);
        length += chunk.length;
        if (length <= LONGEST_HTML) return;
        finish();
        response.destroy();
      });
      response.on('end', finish);
      // A connection that breaks off leaves what came before.
      response.on('error', finish);
    });
    request.on('timeout', () => request.destroy(new Error('request timeout')));
    request.on('error', reject);
    request.end();
  });
}

/** Older sites in other languages name their encoding in the header or at the top of the page. */
function decode(html: Buffer, contentType = ''): string {
  const named = /charset=["']?([\w-]+)/i;
  const [, encoding] = named.exec(contentType) ?? named.exec(html.toString('latin1', 0, 2048)) ?? [];
  try {
    return new TextDecoder(encoding).decode(html);
  } catch {
    return new TextDecoder().decode(html);
  }
}
