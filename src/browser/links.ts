// A link that the user follows out of the application opens in this browser: there the user is logged in as the
// agents are.

import { type Handlers, messageOf } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { InAppPages } from './in-app.ts';

const LOAD_MS = 20_000;

export function linkRequests(host: Host, { showUserView }: Pick<InAppPages, 'showUserView'>): Handlers {
  return {
    async 'open-in-app-browser'({ url }) {
      if (!url) return { ok: false, error: 'No URL' };
      // Addresses come from web pages, and others than these lead into this computer.
      if (!/^https?:\/\//i.test(url)) return { ok: false, error: 'This link does not lead to a web page.' };
      try {
        const page = await showUserView();
        host.showAgentBrowser(null, 'Browsing', { userView: true });
        // A slow page is there to be looked at all the same.
        await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS }).catch(() => {});
        host.calLog(`open-in-app-browser → ${url}`);
        return { ok: true };
      } catch (error) {
        host.calLog(`open-in-app-browser FAILED: ${messageOf(error)}`);
        return { ok: false, error: messageOf(error) };
      }
    },
  };
}
