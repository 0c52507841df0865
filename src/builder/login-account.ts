// Finds the account that is logged in on the new agent's site, and whether the agent can work with it. Stores
// the user's word that an account is the right one.

import { type AgentBrowser, isOnPlatform, loginPlatform } from '../browser/browser.ts';
import { confirmAccount } from '../engine/engine.ts';
import { accountOf, type Handlers, messageOf, platformFacts } from '../shared/shared.ts';
import { loggedInAs, platformLogins, type SendError } from '../sites/sites.ts';
import { changeAgent, type Host } from '../store/store.ts';

export interface LoginAccountServices {
  browser: Pick<AgentBrowser, 'newHiddenPage'>;
}

export function loginAccountRequests(host: Host, { browser }: LoginAccountServices): Handlers {
  return {
    async 'read-login-account'({ platform, own, confirmedAccount }) {
      const site = loginPlatform(platform);
      if (!site) return { ok: true, account: '' };
      // Uses a hidden page, since the user may still be working on the login page.
      const { page, close } = await browser.newHiddenPage();
      try {
        const found = await loggedInAs(page, site, { mayLeave: true });
        // For a known account no page was loaded, and only a page shows the site's language.
        const login = platformLogins[site];
        const isMissing = !platformFacts(platform)?.inAnyLanguage && !isOnPlatform(login, page.url());
        if (isMissing) await login.findAccount?.(page);
        const work = { page, platform, confirmedAccount, emit() {} };
        const objection = await confirmAccount(work, site, own).then(
          () => undefined,
          (error: SendError) => error,
        );
        const canConfirm = login.isAccount && (!objection || objection.code === 'other-account');
        return {
          ok: true,
          account: found?.name ?? '',
          ...(canConfirm && found && { found }),
          ...(objection && { warning: messageOf(objection) }),
        };
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      } finally {
        await close();
      }
    },

    'confirm-account'({ agentId, account }) {
      const changed = changeAgent(host.store, agentId, (agent) => ({
        confirmedAccount: { ...account, own: accountOf(agent) },
        wayOut: undefined,
        idleReason: undefined,
      }));
      if (!changed) return { ok: false, error: 'Agent not found' };
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true };
    },
  };
}
