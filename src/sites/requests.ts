// Whether the page that is shown has loaded all that it asked for. The browser's own count also holds
// requests that were cut off when an earlier page was left, and would never reach zero.

import type { HTTPRequest, Page } from 'puppeteer-core';
import type { Ms } from '../shared/shared.ts';
import { waitFor } from './polling.ts';

const QUIET_MS = 800;
/** Chats keep a request open to hear of news: longer ones are not waited for. */
const LONGEST_MS = 5000;

interface Requests {
  /** Requests without an answer yet, each with its start. */
  open: Map<HTTPRequest, Ms>;
  lastChange: Ms;
}

/** The requests of each page, known by its keyboard: some tasks wrap their page. */
const followed = new WeakMap<Page['keyboard'], Requests>();

/** Call this before the page loads anything: earlier requests are not seen. */
export function followRequests(page: Page): Requests {
  const known = followed.get(page.keyboard);
  if (known) return known;
  const requests: Requests = { open: new Map(), lastChange: Date.now() };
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
  page.on('requestfinished', end);
  page.on('requestfailed', end);
  page.on('framenavigated', (frame) => {
    // Sites also change their address without loading anything.
    if (frame !== page.mainFrame() || !next) return;
    for (const request of open.keys()) if (request !== next) open.delete(request);
    next = undefined;
  });
  return requests;
}

/** False when the page goes on asking for more, so that something may be missing from it. */
export async function isComplete(page: Page, { ms }: { ms: Ms }): Promise<boolean> {
  const requests = followRequests(page);
  const isQuiet = async () => {
    const now = Date.now();
    const isWaiting = requests.open.values().some((since) => now - since < LONGEST_MS);
    return !isWaiting && now - requests.lastChange >= QUIET_MS;
  };
  return (await waitFor(isQuiet, { ms, everyMs: 400 })) === true;
}
