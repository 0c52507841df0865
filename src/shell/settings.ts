// Small requests of the pages: opening addresses and folders, one-time flags, and the default AI settings.

import { endedByModel, replacedAi } from '../generation/generation.ts';
import type { DefaultAiSettings, Handlers } from '../shared/shared.ts';
import { changeAgents, findAgent, type Host } from '../store/store.ts';

export interface Desktop {
  /** Opens an address in the system's browser. Returns false when that fails. */
  openAddress(url: string): Promise<boolean>;
  /** Opens a folder in the system's file manager. */
  openFolder(path: string): unknown;
}

export function settingsRequests(host: Host, desktop: Desktop): Handlers {
  const { store } = host;

  // Replaces only the `ai` member of the stored defaults and keeps the others. Without an
  // argument, the member is left out of what is saved. In both cases, e-mail agents whose `wayOut`
  // is 'model' then have it cleared together with their `idleReason`.
  function changeDefaultAi(ai?: DefaultAiSettings): void {
    const { ai: _before, ...others } = store.loadDefaults();
    store.saveDefaults(ai ? { ...others, ai } : others);
    // Agents that write e-mails always use the default.
    const mended = changeAgents(store, ({ platform, wayOut }) =>
      platform === 'email-outreach' && wayOut === 'model'
        ? { wayOut: undefined, idleReason: undefined }
        : undefined,
    );
    // Their campaigns stop asking for another model.
    for (const { id: agentId } of mended) host.emit('outreach-email-updated', { agentId });
  }

  return {
    async 'open-url'(text) {
      const typed = String(text ?? '').trim();
      if (!typed) return { ok: false, error: 'empty url' };
      const address = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`;
      if (await desktop.openAddress(address)) return { ok: true };
      return { ok: false, error: `No browser opened. The address is ${address}` };
    },
    'open-data-dir'() {
      // The result is not awaited, so the page gets `ok` before it is known whether a folder
      // opened.
      desktop.openFolder(store.dataDir);
      return { ok: true };
    },

    'mark-intro-seen'() {
      store.setFlag('hasSeenIntro', true);
      return { ok: true };
    },
    'mark-source-asked'(source) {
      host.trackEvent('onboarding_source_selected', { source });
      return { ok: true };
    },

    'get-default-ai': () => store.loadDefaults().ai ?? null,
    'set-default-ai'(ai) {
      changeDefaultAi(ai);
      return { ok: true };
    },
    'replace-ai'({ agentId, ai }) {
      // This agent's settings are the pattern: the other agents and the defaults are compared with
      // it, so one request can change several agents.
      const before = findAgent(store, agentId);
      if (!before) return { ok: false, error: 'Agent not found' };
      const changed = changeAgents(store, (agent) => {
        const own = replacedAi(agent, before, ai);
        // `endedByModel` gets the agent before and after the replacement. Its members are spread
        // last, so they win over those in `own`.
        return own && { ...own, ...endedByModel(agent, { ...agent, ...own }) };
      });
      const defaults = store.loadDefaults();
      const byDefault = defaults.ai && replacedAi(defaults.ai, before, ai);
      // Goes through `changeDefaultAi` so that waiting e-mail agents are released as well.
      if (byDefault) changeDefaultAi({ ...defaults.ai, ...byDefault });
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true, agentIds: changed.map(({ id }) => id) };
    },
    'clear-default-ai'() {
      changeDefaultAi();
      return { ok: true };
    },
  };
}
