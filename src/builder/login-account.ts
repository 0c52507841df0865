// The account with which the user is logged in where the new agent will write.

import { type AgentBrowser, loginPlatform } from '../browser/browser.ts';
import { confirmAccount } from '../engine/engine.ts';
import { type Handlers, messageOf } from '../shared/shared.ts';

export interface LoginAccountServices {
  browser: Pick<AgentBrowser, 'newHiddenPage'>;
}

export function loginAccountRequest({ browser }: LoginAccountServices): Handlers {
  return {
    async 'read-login-account'({ platform, own }) {
      const site = loginPlatform(platform);
      if (!site) return { ok: true, account: '' };
      // A page of its own, since the user may still be busy with the login page.
      const { page, close } = await browser.newHiddenPage();
      try {
        const account = await confirmAccount({ page }, site, '', { mayLeave: true });
        const warning = account && (await confirmAccount({ page }, site, own).then(() => '', messageOf));
        return warning ? { ok: true, account, warning } : { ok: true, account };
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      } finally {
        await close();
      }
    },
  };
}
