// The requests of the open page: whether all are answered, and whether the site wants fewer of them. The
// browser's own counter includes requests of earlier pages that were aborted, and would never reach zero.

import type { HTTPRequest, Page } from 'puppeteer-core';
import type { Ms } from '../shared/shared.ts';
import { waitFor } from './polling.ts';

const QUIET_MS = 800;
/** Chats keep a request open to wait for news. Requests that take longer than this are ignored. */
const LONGEST_MS = 5000;

interface Requests {
  /** Requests without an answer yet, with their start times. */
  open: Map<HTTPRequest, Ms>;
  lastChange: Ms;
  /** The site has refused one of them, since there were too many. */
  wereTooMany: boolean;
  /** Some data did not arrive, so a part of the page may be missing. */
  haveFailed: boolean;
}

/**
 * Whether this is how pages load more of a list. Requests to others are for advertisements and statistics, which
 * some networks block.
 */
const isForData = (request: HTTPRequest) =>
  /^(xhr|fetch)$/.test(request.resourceType()) && siteOf(request.url()) === siteOf(request.frame()?.url());

/** "x.com" for "https://api.x.com/". */
const siteOf = (address = '') => URL.parse(address)?.hostname.split('.').slice(-2).join('.');

/**
 * The requests of each page. Pages are identified by their keyboard, since some tasks use a wrapper around
 * the page.
 */
const followed = new WeakMap<Page['keyboard'], Requests>();

/** Call this before the page loads anything, since earlier requests are not counted. */
export function followRequests(page: Page): Requests {
  const known = followed.get(page.keyboard);
  if (known) return known;
  const requests: Requests = {
    open: new Map(),
    lastChange: Date.now(),
    wereTooMany: false,
    haveFailed: false,
  };
  const { open } = requests;
  followed.set(page.keyboard, requests);
  let next: HTTPRequest | undefined;
  const end = (request: HTTPRequest) => {
    if (open.delete(request)) requests.lastChange = Date.now();
  };
  page.on('request', (request) => {
    requests.lastChange = Date.now();
    open.set(request, requests.lastChange);
    if (request.isNavigationRequest() && request.frame() === page.mainFrame()) next = request;
  });
  page.on('response', (response) => {
    if (response.status() === 429) requests.wereTooMany = true;
    if (response.status() >= 400 && isForData(response.request())) requests.haveFailed = true;
  });
  page.on('requestfinished', end);
  page.on('requestfailed', (request) => {
    // Requests of the page before are aborted, and are not in the list any more.
    if (open.has(request) && isForData(request)) requests.haveFailed = true;
    end(request);
  });
  page.on('framenavigated', (frame) => {
    // The address can also change without a page load.
    if (frame !== page.mainFrame() || !next) return;
    for (const request of open.keys()) if (request !== next) open.delete(request);
    next = undefined;
    requests.wereTooMany = false;
    requests.haveFailed = false;
  });
  return requests;
}

/** Whether all data that the page has asked for has arrived, however long that takes. */
export function hasAllData(page: Page): boolean {
  const { open, haveFailed } = followRequests(page);
  return !haveFailed && !open.keys().some(isForData);
}

/** False when the page keeps requesting more, so it may not be complete. */
export async function isComplete(page: Page, { ms }: { ms: Ms }): Promise<boolean> {
  const requests = followRequests(page);
  const isQuiet = async () => {
    const now = Date.now();
    const isWaiting = requests.open.values().some((since) => now - since < LONGEST_MS);
    return !isWaiting && now - requests.lastChange >= QUIET_MS;
  };
  return (await waitFor(isQuiet, { ms, everyMs: 400 })) === true;
}
