// Reads the site of the user's product, so that the user need not describe it. Uses a hidden page of the
// browser, and if that fails, a plain request.

import { setTimeout as pause } from 'node:timers/promises';
import type { HTTPRequest, Page } from 'puppeteer-core';
import { type HiddenPage, withCdpTimeout } from '../../browser/browser.ts';
import { type IpcResult, messageOf, type ScrapedSite, textIn } from '../../shared/shared.ts';
import { type Dom, readPage } from '../../sites/sites.ts';
import { describeSite } from './describe-site.ts';
import type { PageFacts } from './html.ts';
import { isInsideAddress, leadsInside } from './network.ts';
import { fetchPageHtml, LEADS_INSIDE, LONGEST_HTML } from './plain-read.ts';

/** Reads the site at this address. Never throws. */
export type ScrapeSite = (address: string) => Promise<IpcResult<Omit<ScrapedSite, 'ok'>>>;

export interface SiteReaderOptions {
  newHiddenPage(): Promise<HiddenPage>;
  buildChromeUA(): string;
  /** Whether an address is in the user's own network. */
  isInside?(address: string): boolean;
}

const LOAD_MS = 15_000;
const READ_MS = 5_000;
/** How long a page that is drawn by scripts may take until it shows something. */
const DRAWN_MS = 3_000;
const MIN_DRAWN = 200;

export function createSiteReader(options: SiteReaderOptions): ScrapeSite {
  const { newHiddenPage, buildChromeUA, isInside = isInsideAddress } = options;

  return async (address) => {
    const typed = textIn(address);
    if (!typed) return { ok: false, error: 'URL required' };
    const url = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`;
    // Only the user may enter an address in their own network; links and redirects of other sites may not
    // lead there.
    const mayEnter = await leadsInside(url, isInside);
    const isForbidden = async (next: string) => !mayEnter && (await leadsInside(next, isInside));
    try {
      return { ok: true, url, ...(await readInBrowser(url, isForbidden)) };
    } catch (failure) {
      try {
        const reading = { userAgent: buildChromeUA(), isForbidden };
        const facts = await describeSite(url, (next, timeoutMs) =>
          fetchPageHtml(next, { ...reading, timeoutMs }),
        );
        return { ok: true, url, ...facts };
      } catch (error) {
        return { ok: false, error: inWords(messageOf(failure)) || messageOf(error) };
      }
    }
  };

  async function readInBrowser(
    url: string,
    isForbidden: (url: string) => Promise<boolean>,
  ): Promise<PageFacts> {
    const { page, close } = await newHiddenPage();
    try {
      const refused = await guard(page, isForbidden);
      return await describeSite(url, async (address, timeout = LOAD_MS) => {
        const response = await page
          .goto(address, { waitUntil: 'domcontentloaded', timeout })
          .catch((error) => {
            throw refused.yes ? new Error(LEADS_INSIDE) : error;
          });
        const status = response?.status() ?? 0;
        if (status >= 400) throw new Error(`the site answered with HTTP ${status}`);
        await untilDrawn(page);
        if (refused.yes) throw new Error(LEADS_INSIDE);
        return withCdpTimeout(() => readPage(page, readHtml, LONGEST_HTML), READ_MS, 'read page');
      });
    } finally {
      await close().catch(() => {});
    }
  }
}

/** Plain words for the browser's technical errors. They continue a sentence of the page. */
const TROUBLES: [RegExp, string][] = [
  [/net::ERR_(INTERNET_DISCONNECTED|NETWORK_\w+)/, 'there is no connection to the internet'],
  [/net::ERR_NAME_NOT_RESOLVED|invalid URL/, 'no site answers at this address'],
  [/net::ERR_\w+/, 'the site could not be reached'],
  [/^Navigation timeout/, 'the page did not load in time'],
];

const inWords = (reason: string): string => TROUBLES.find(([sign]) => sign.test(reason))?.[1] ?? reason;

/** Prevents the page from loading anything in the user's network, through redirects or scripts. */
async function guard(page: Page, isForbidden: (url: string) => Promise<boolean>) {
  const refused = { yes: false };
  await page.setRequestInterception(true);
  page.on('request', async (request: HTTPRequest) => {
    const isPage = request.isNavigationRequest() && request.frame() === page.mainFrame();
    if (isPage && (await isForbidden(request.url()))) {
      refused.yes = true;
      await request.abort('accessdenied').catch(() => {});
    } else {
      await request.continue().catch(() => {});
    }
  });
  return refused;
}

/** Waits until scripts have drawn the page. A short page is finished when it no longer changes. */
async function untilDrawn(page: Page): Promise<void> {
  const end = Date.now() + DRAWN_MS;
  for (let still = 0, before = 0; still < 5 && Date.now() < end; await pause(100)) {
    const length = await readPage(page, (dom) => dom.allText().length).catch(() => 0);
    if (length >= MIN_DRAWN) return;
    still = length > 0 && length === before ? still + 1 : 0;
    before = length;
  }
}

/** The page without scripts, styles and drawings, which often make up most of it. */
function readHtml(_: Dom, longest: number): string {
  const copy = document.documentElement.cloneNode(true) as HTMLElement;
  for (const element of copy.querySelectorAll('script, style, svg')) element.remove();
  return copy.outerHTML.slice(0, longest);
}
