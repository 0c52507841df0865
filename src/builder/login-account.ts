// Finds the account that is logged in on the new agent's site, and whether the agent can work with it. Stores
// the user's word that an account is the right one.

import { type AgentBrowser, isOnPlatform, loginPlatform } from '../browser/browser.ts';
import { confirmAccount, confirmedAccountOf } from '../engine/engine.ts';
import {
  accountOf,
  type ConfirmedAccount,
  type Handlers,
  messageOf,
  type PlatformKey,
  platformChannel,
  platformFacts,
} from '../shared/shared.ts';
import { loggedInAs, platformLogins, type SendError } from '../sites/sites.ts';
import { changeAgent, findAgent, type Host } from '../store/store.ts';

export interface LoginAccountServices {
  browser: Pick<AgentBrowser, 'newHiddenPage'>;
}

export function loginAccountRequests(host: Host, { browser }: LoginAccountServices): Handlers {
  /** What the user confirms for one agent counts for all that write under the same name. */
  const agentsOf = (platform: PlatformKey, own: string) =>
    host.store
      .loadAgents()
      .filter(
        (agent) => platformChannel(agent.platform) === platformChannel(platform) && accountOf(agent) === own,
      );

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
        const objectionTo = (confirmed?: ConfirmedAccount) =>
          confirmAccount({ page, platform, confirmedAccount: confirmed, emit() {} }, site, own).then(
            () => undefined,
            (error: SendError) => error,
          );
        let objection = await objectionTo(confirmedAccount);
        const before = !confirmedAccount && agentsOf(platform, own).find(confirmedAccountOf);
        if (objection && before) objection = await objectionTo(before.confirmedAccount);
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
      const agent = findAgent(host.store, agentId);
      if (!agent) return { ok: false, error: 'Agent not found' };
      const own = accountOf(agent);
      const others = agentsOf(agent.platform, own).filter((other) => !confirmedAccountOf(other));
      for (const { id } of [agent, ...others]) {
        changeAgent(host.store, id, ({ wayOut }) => ({
          confirmedAccount: { ...account, own },
          ...(typeof wayOut === 'object' && { wayOut: undefined, idleReason: undefined }),
        }));
      }
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true };
    },
  };
}
