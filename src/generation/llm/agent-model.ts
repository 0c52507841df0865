// Which language model works for an agent.

import type { Agent, AiSettings } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';

/** The e-mail agent uses the user's default model, or the hosted one, and never one of its own. */
export function effectiveAi({ store }: Pick<Host, 'store'>, agent: Agent): AiSettings {
  if (agent.platform !== 'email-outreach') return agent;
  const { ai } = store.loadDefaults();
  // A key is sent only to the address that was chosen with it.
  return ai?.aiProvider
    ? { ...agent, customBaseUrl: '', ...ai }
    : { ...agent, aiProvider: 'tarvo-ai', apiKey: '' };
}
