// Moves between the pages of the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isNavigationAbort, type SafeGotoOptions } from '../../browser/browser.ts';
import type { EmitAgentEvent } from '../../shared/shared.ts';
import { load } from '../loading.ts';
import { type Action, actOnPage } from '../page-functions.ts';
import { waitForElement } from '../settled.ts';
import { subredditUrl } from './addresses.ts';

export const LOAD_MS = 30_000;

/**
 * Loads an address, and tries once more when the connection was lost. Throws a `RateLimitError` on status
 * 429, and for any other failure the same errors as `safeGoto`.
 */
export async function navigate(page: Page, url: string, options: SafeGotoOptions = {}): Promise<void> {
  const tryOnce = () => load(page, url, 'reddit', { timeout: 60_000, ...options });
  try {
    await tryOnce();
  } catch (error) {
    const { message } = error as Error;
    if (isNavigationAbort(error) || !/detached|net::/.test(message)) throw error;
    await pause(3000);
    await tryOnce();
  }
}

/**
 * Loads a page and gives it time, so that it can be read. `wanted` selects the elements that may appear late.
 */
export async function visit(page: Page, url: string, wanted?: string): Promise<void> {
  await navigate(page, url);
  await pause(1200);
  if (wanted) await waitForElement(page, wanted);
}

/**
 * What the site's own data say about a post or a person, in every language the same. `path` is the address of
 * their page. Undefined when the site does not tell.
 */
export async function readData(page: Page, path: string): Promise<unknown> {
  return actOnPage(page, askForData, `${path.replace(/\/$/, '')}.json?limit=1&raw_json=1`).catch(
    () => undefined,
  );
}

const askForData: Action<[path: string], Promise<unknown>> = {
  async run(_dom, path) {
    const answer = await fetch(path);
    return answer.ok ? answer.json() : undefined;
  },
};

/** Joins a subreddit unless the user is already a member. Never throws. */
export async function joinSubreddit(page: Page, subreddit: string, emit?: EmitAgentEvent): Promise<void> {
  try {
    await navigate(page, subredditUrl(subreddit), { timeout: LOAD_MS });
    await pause(3000);
    await waitForElement(page, 'shreddit-join-button');
    if (!(await actOnPage(page, clickJoin))) return;
    emit?.('log', { level: 'info', msg: `Joined r/${subreddit}` });
    await pause(2000);
  } catch (error) {
    emit?.('log', { level: 'warn', msg: `joinSubreddit r/${subreddit}: ${(error as Error).message}` });
  }
}

const clickJoin: Action<[], boolean> = {
  run(dom) {
    if (dom.says(dom.allText(), 'reddit.joined') === 'yes') return false;
    const buttons = dom.findAll('button, shreddit-join-button');
    const join = buttons.find((button) => dom.says(dom.textOf(button), 'reddit.join') === 'yes');
    join?.click();
    return join !== undefined;
  },
};
