// Finds the account that is logged in on the new agent's site, and whether the agent can work with it.

import { type AgentBrowser, isOnPlatform, loginPlatform } from '../browser/browser.ts';
import { confirmAccount } from '../engine/engine.ts';
import { type Handlers, messageOf, platformFacts } from '../shared/shared.ts';
import { loggedInAs, platformLogins } from '../sites/sites.ts';

export interface LoginAccountServices {
  browser: Pick<AgentBrowser, 'newHiddenPage'>;
}

export function loginAccountRequest({ browser }: LoginAccountServices): Handlers {
  return {
    async 'read-login-account'({ platform, own }) {
      const site = loginPlatform(platform);
      if (!site) return { ok: true, account: '' };
      // Uses a hidden page, since the user may still be working on the login page.
      const { page, close } = await browser.newHiddenPage();
      try {
        const account = (await loggedInAs(page, site, { mayLeave: true }))?.name ?? '';
        // For a known account no page was loaded, and only a page shows the site's language.
        const login = platformLogins[site];
        const isMissing = !platformFacts(platform)?.inAnyLanguage && !isOnPlatform(login, page.url());
        if (isMissing) await login.findAccount?.(page);
        const warning = await confirmAccount({ page, platform }, site, own).then(() => '', messageOf);
        return warning ? { ok: true, account, warning } : { ok: true, account };
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      } finally {
        await close();
      }
    },
  };
}
