// Decides which language model works for an agent.

import type { Agent, AiSettings } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';

/** The e-mail agent always uses the user's default model, or otherwise the hosted one. */
export function effectiveAi({ store }: Pick<Host, 'store'>, agent: Agent): AiSettings {
  if (agent.platform !== 'email-outreach') return agent;
  const { ai } = store.loadDefaults();
  // The agent's own address is cleared, since the default key must not be sent there.
  return ai?.aiProvider
    ? { ...agent, customBaseUrl: '', ...ai }
    : { ...agent, aiProvider: 'tarvo-ai', apiKey: '' };
}
