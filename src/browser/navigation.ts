// Loads a page for an agent, within a time limit. If the browser aborts a load, this checks whether the page
// arrived all the same, and otherwise loads it again. A rate limit is never retried.

import type { GoToOptions, HTTPResponse, Page } from 'puppeteer-core';
import { siteName } from '../shared/shared.ts';
import { pause, withCdpTimeout } from './bounded.ts';

const MAX_NAVIGATIONS = 3;
const RETRY_WINDOW_MS = 45_000;
const DEFAULT_TIMEOUT_MS = 30_000;
const GRACE_MS = 12_000;
const STOP_MS = 5_000;

/** The site refuses further requests for now. After a run that ends with this error, the account rests for a day. */
export class RateLimitError extends Error {
  readonly platform: string;

  constructor(platform: string, message = `Rate limited by ${platform}`) {
    super(message);
    this.name = 'RateLimitError';
    this.platform = platform;
  }
}

/** The current page refused to be left, even after several attempts. */
export class NavigationAbortedError extends Error {
  readonly platform: string;
  readonly url: string;
  readonly attempts: number;

  constructor(platform: string, url: string, attempts: number, cause: unknown) {
    super(
      `${siteName(platform)} cancelled this page load ${attempts} times in a row (${url}). ` +
        'The page did not let the browser leave. The agent will try again on its next cycle, and the app ' +
        'rebuilds the browser if this keeps happening.',
      { cause },
    );
    this.name = 'NavigationAbortedError';
    this.platform = platform;
    this.url = url;
    this.attempts = attempts;
  }
}

/** The address leads to a file, which the agents' browser does not download. */
class NoPageError extends Error {
  constructor(url: string, cause: unknown) {
    super(`${url} is a file to download, not a page. Agents do not download files.`, { cause });
    this.name = 'NoPageError';
  }
}

export interface SafeGotoOptions extends GoToOptions {
  /** Called when the browser did not answer in time. */
  onStall?: (label: string) => void;
  /** Called when a load that the browser had aborted succeeded after all. */
  onAbortRecovery?: (recovery: {
    url: string;
    mode: 'arrived' | 'retried' | 'arrived-after-retry';
    attempt: number;
  }) => void;
  /** Pause before a second load; twice as long before a third. 750 ms when absent. */
  abortRetryMs?: number;
}

/**
 * Loads an address. Returns null when the load did not finish properly, but the page has arrived and can be
 * read. Throws `RateLimitError` on status 429, `NoPageError` when the address leads to a file,
 * `NavigationAbortedError` when the current page cannot be left, and passes on all other errors.
 */
export async function safeGoto(
  page: Page,
  url: string,
  options: SafeGotoOptions,
  platform: string,
): Promise<HTTPResponse | null> {
  const { onStall, onAbortRecovery, abortRetryMs = 750, ...loading } = options;
  const bound = (loading.timeout ?? DEFAULT_TIMEOUT_MS) + GRACE_MS;
  const giveUpAt = Date.now() + RETRY_WINDOW_MS;

  for (let attempt = 1; ; attempt++) {
    const answer = followAnswer(page);
    try {
      const response = await withCdpTimeout(
        () => page.goto(url, { timeout: DEFAULT_TIMEOUT_MS, ...loading }),
        bound,
        'page load',
        onStall,
      );
      if (response?.status() === 429) throw new RateLimitError(platform);
      if (attempt > 1) onAbortRecovery?.({ url, mode: 'retried', attempt });
      return response;
    } catch (error) {
      const hangs = (error as Error)?.name === 'TimeoutError';
      if (!hangs && !String((error as Error)?.message).includes('net::ERR_ABORTED')) throw error;
      if (hangs && answer.status() === 429) throw new RateLimitError(platform);
      // If a load hangs without an answer, the page on show may still be the previous one.
      if (showsTarget(page.url(), url) && (!hangs || answer.status() !== undefined)) {
        onAbortRecovery?.({ url, mode: attempt === 1 ? 'arrived' : 'arrived-after-retry', attempt });
        return null;
      }
      await stopLoading(page, onStall);
      const wait = abortRetryMs * attempt;
      const isLast = attempt === MAX_NAVIGATIONS || Date.now() + wait >= giveUpAt;
      if (!isLast) await pause(wait);
      // Checked only after the pause, since the site's answer may arrive after the failure.
      if (answer.isFile()) throw new NoPageError(url, error);
      if (isLast && hangs) throw error;
      if (isLast) throw new NavigationAbortedError(platform, url, attempt, error);
    } finally {
      answer.forget();
    }
  }
}

export const isNavigationAbort = (error: unknown): boolean => error instanceof NavigationAbortedError;

/** Whether an address is the wanted one. Ignores "www.", trailing slashes and additional parameters. */
export function showsTarget(shown: string, wanted: string): boolean {
  if (!URL.canParse(shown) || !URL.canParse(wanted)) return false;
  const [there, target] = [new URL(shown), new URL(wanted)];
  return (
    plainHost(there) === plainHost(target) &&
    plainPath(there) === plainPath(target) &&
    [...target.searchParams].every(([name, value]) => there.searchParams.getAll(name).includes(value))
  );
}

const plainHost = (url: URL) => url.host.replace(/^www\./, '');
const plainPath = (url: URL) => url.pathname.replace(/\/+$/, '');

/**
 * Remembers the site's answers, since the browser also aborts a load when it gets a file instead of a page.
 */
export function followAnswer(page: Page) {
  let last: HTTPResponse | undefined;
  const note = (response: HTTPResponse) => {
    if (response.request().isNavigationRequest() && response.frame() === page.mainFrame()) last = response;
  };
  page.on('response', note);
  return {
    /** Status of the page itself; undefined until the site has answered. */
    status: () => last?.status(),
    isFile(): boolean {
      const { 'content-type': type = '', 'content-disposition': disposition = '' } = last?.headers() ?? {};
      return last?.status() === 200 && (/^attachment/i.test(disposition) || !/^(text\/html|$)/i.test(type));
    },
    forget: () => page.off('response', note),
  };
}

async function stopLoading(page: Page, onStall?: (label: string) => void): Promise<void> {
  const stop = async () => {
    const session = await page.createCDPSession();
    await session.send('Page.stopLoading');
    await session.detach();
  };
  // Errors are ignored: the next load shows whether the page still answers.
  await withCdpTimeout(stop, STOP_MS, 'stop loading', onStall).catch(() => {});
}
