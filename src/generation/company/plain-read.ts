// Reads a page without a browser, for sites that the browser cannot show.

import { lookup } from 'node:dns';
import { request as plainRequest } from 'node:http';
import { request as secureRequest } from 'node:https';
import type { LookupFunction } from 'node:net';
import type { Transform } from 'node:stream';
import { createBrotliDecompress, createUnzip, createZstdDecompress } from 'node:zlib';
import { networkTrouble } from '../http.ts';
import { describePage } from './html.ts';
import { isInsideAddress, leadsInside } from './network.ts';

export const LEADS_INSIDE = 'the site leads to an address inside your own network';

/** Sites give better answers if the request seems to come from a browser. */
const USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/124.0.0.0 Safari/537.36';

const MAX_REDIRECTS = 5;
export const LONGEST_HTML = 500_000;
const TIMEOUT_MS = 15_000;
/** The time limit for a whole page, since a server can send it one letter at a time. */
const LONGEST_MS = 60_000;
/** A shorter limit for strangers' pages: there are many, and the part that has arrived by then is enough. */
const STRANGERS_MS = 20_000;

export interface PlainReading {
  userAgent: string;
  /** Whether a redirect to this address is forbidden. */
  isForbidden(url: string): Promise<boolean>;
  headers?: Record<string, string>;
  /** How many redirects are followed; 5 when absent. */
  redirects?: number;
  /** Also reads error pages, unless they say that the site itself is not working. */
  anyStatus?: boolean;
  /** The time for a single page; 60 seconds when absent. */
  timeoutMs?: number;
  /** Replaces the system's lookup of host names. */
  lookup?: LookupFunction;
}

/** The text of a stranger's site. Throws when the address is inside the user's network or not encrypted. */
export async function readStrangersSite(
  url: string,
  isInside?: (address: string) => boolean,
): Promise<string> {
  const { title, description, bodyText } = describePage(
    await fetchPageHtml(url, await asStranger(url, isInside)),
  );
  return [title, description, bodyText].filter(Boolean).join('. ');
}

/**
 * The HTML of a stranger's page, even of an error page. At most half a megabyte, or the part that arrived
 * before the connection broke. Throws when the site takes too long or does not work.
 */
export async function fetchStrangersPage(
  url: string,
  {
    isInside,
    ...more
  }: { isInside?: (address: string) => boolean } & Pick<PlainReading, 'headers' | 'redirects'> = {},
): Promise<string> {
  const reading = await asStranger(url, isInside);
  return fetchPageHtml(url, { ...reading, ...more, anyStatus: true, timeoutMs: STRANGERS_MS });
}

/** The next address to which a stranger's link redirects; null when it is the final page. May throw. */
export async function linkTarget(
  url: string,
  {
    isInside,
    ...more
  }: { isInside?: (address: string) => boolean } & Pick<PlainReading, 'headers' | 'timeoutMs'> = {},
): Promise<string | null> {
  const answer = await load(url, { ...(await asStranger(url, isInside)), ...more });
  return 'location' in answer ? (URL.parse(answer.location, url)?.href ?? null) : null;
}

async function asStranger(url: string, isInside = isInsideAddress): Promise<PlainReading> {
  const isForbidden = async (next: string) => !/^https:/i.test(next) || (await leadsInside(next, isInside));
  if (await isForbidden(url)) throw new Error(LEADS_INSIDE);
  return { userAgent: USER_AGENT, isForbidden, lookup: outside(isInside) };
}

/** Checks the IP address when connecting, since a host name can point to another address by then. */
const outside =
  (isInside: (address: string) => boolean): LookupFunction =>
  (host, options, done) =>
    lookup(host, { ...options, all: true }, (error, found) => {
      if (error) return done(error, '');
      if (found.some(({ address }) => isInside(address))) return done(new Error(LEADS_INSIDE), '');
      return options.all ? done(null, found) : done(null, found[0].address, found[0].family);
    });

export async function fetchPageHtml(
  url: string,
  reading: PlainReading,
  redirects = reading.redirects ?? MAX_REDIRECTS,
): Promise<string> {
  const answer = await load(url, reading);
  if (!('location' in answer)) return answer.html;
  if (redirects === 0) throw new Error('too many redirects');
  const next = new URL(answer.location, url).href;
  if (await reading.isForbidden(next)) throw new Error(LEADS_INSIDE);
  return fetchPageHtml(next, reading, redirects - 1);
}

function load(url: string, reading: PlainReading): Promise<{ location: string } | { html: string }> {
  return new Promise((resolve, reject) => {
    const { userAgent, anyStatus, lookup, timeoutMs = LONGEST_MS } = reading;
    const headers = { 'user-agent': userAgent, 'accept-language': 'en-US,en;q=0.9', ...reading.headers };
    const send = /^https:/i.test(url) ? secureRequest : plainRequest;
    const request = send(url, { headers, timeout: TIMEOUT_MS, lookup }, (response) => {
      const { statusCode: status = 0, headers: answered } = response;
      if (status >= 301 && status <= 308 && answered.location) {
        response.destroy();
        resolve({ location: answered.location });
        return;
      }
      if (status >= 400 && !(anyStatus && !isTrouble(status))) {
        response.destroy();
        reject(new Error(`the site answered with HTTP ${status}`));
        return;
      }
      const chunks: Buffer[] = [];
      let length = 0;
      const finish = () => resolve({ html: decode(Buffer.concat(chunks), answered['content-type']) });
      // If the connection breaks, the part that has arrived is used.
      response.on('error', finish);
      const unpack = UNPACK.get(answered['content-encoding']?.toLowerCase() ?? '');
      const body = unpack ? response.pipe(unpack()) : response;
      body.on('data', (chunk: Buffer) => {
        chunks.push(chunk);
        length += chunk.length;
        if (length <= LONGEST_HTML) return;
        finish();
        response.destroy();
        body.destroy();
      });
      body.on('end', finish);
      body.on('error', finish);
    });
    request.on('timeout', () => request.destroy(new Error('request timeout')));
    request.on('error', (error: NodeJS.ErrnoException) =>
      reject(error.code ? new Error(networkTrouble(error)) : error),
    );
    const late = setTimeout(() => request.destroy(new Error('request timeout')), timeoutMs);
    request.on('close', () => clearTimeout(late));
    request.end();
  });
}

/** Whether an error page means that the site is not working. Then it says nothing about the company. */
const isTrouble = (status: number) => status === 429 || (status >= 500 && status < 600);

/** Some sites send compressed pages although this was not requested. */
const UNPACK = new Map<string, () => Transform>([
  ['gzip', createUnzip],
  ['deflate', createUnzip],
  ['br', createBrotliDecompress],
  ['zstd', createZstdDecompress],
]);

/** Decodes like a browser: by the byte order mark, then by the encoding in the header or the page. */
function decode(html: Buffer, contentType = ''): string {
  const marked = MARKS.find(([mark]) => html.subarray(0, mark.length).equals(mark))?.[1];
  const named = /charset=["']?([\w-]+)/i;
  const encoding = marked ?? (named.exec(contentType) ?? named.exec(html.toString('latin1', 0, 2048)))?.[1];
  try {
    if (encoding) return new TextDecoder(encoding).decode(html);
  } catch {} // the page names an unknown encoding
  const text = new TextDecoder().decode(html);
  // Older sites in other languages may not declare their encoding.
  const [broken, whole] = [/\ufffd/g, /[\u0080-\ufffc]/g].map((signs) => text.match(signs)?.length ?? 0);
  return broken > whole ? new TextDecoder('windows-1252').decode(html) : text;
}

const MARKS = [
  [Buffer.from([0xef, 0xbb, 0xbf]), 'utf-8'],
  [Buffer.from([0xff, 0xfe]), 'utf-16le'],
  [Buffer.from([0xfe, 0xff]), 'utf-16be'],
] as const;
