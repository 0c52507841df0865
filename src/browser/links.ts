// Opens links that the user clicks in this browser, where the user is logged in just like the agents.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { friendlyPageError, type Handlers, messageOf } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { InAppPages } from './in-app.ts';
import { followAnswer } from './navigation.ts';

const LOAD_MS = 20_000;
/** How long to wait for the site's answer after a failed load: it may only become known then. */
const ANSWER_MS = 500;

export function linkRequests(host: Host, { showUserView }: Pick<InAppPages, 'showUserView'>): Handlers {
  return {
    async 'open-in-app-browser'({ url }) {
      if (!url) return { ok: false, error: 'No URL' };
      // The address comes from a web page. Anything but http could open a file or program on this computer.
      if (!/^https?:\/\//i.test(url)) return { ok: false, error: 'This link does not lead to a web page.' };
      try {
        const page = await showUserView();
        host.showAgentBrowser(null, 'Browsing', { askedAt: Date.now(), userOn: 'user' });
        if (await leadsToFile(page, url)) {
          return {
            ok: false,
            error: "This link leads to a file. Files can be downloaded in the browser's own window.",
          };
        }
        host.logCalendar(`open-in-app-browser → ${url}`);
        return { ok: true };
      } catch (error) {
        host.logCalendar(`open-in-app-browser FAILED: ${messageOf(error)}`);
        return { ok: false, error: friendlyPageError(messageOf(error)) };
      }
    },
  };
}

/** Loads the link; true when it leads to a file. A page that is slow, or is missing, is shown as it is. */
async function leadsToFile(page: Page, url: string): Promise<boolean> {
  const answer = followAnswer(page);
  try {
    await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS });
    return false;
  } catch (error) {
    if (!messageOf(error).includes('net::ERR_ABORTED')) return false;
    await pause(ANSWER_MS);
    return answer.isFile();
  } finally {
    answer.forget();
  }
}
