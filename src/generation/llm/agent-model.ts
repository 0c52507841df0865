// Decides which language model works for an agent.

import {
  type Agent,
  AI_PROVIDERS,
  type AiSettings,
  chosenModel,
  HOSTED,
  normalizeBaseUrl,
  providerOf,
} from '../../shared/shared.ts';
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

/**
 * What changes for `own` when the user replaces the model of `old`: everything if both use the same model with
 * the same key, and only the key if they share that. Undefined if it does not concern them.
 */
export function replacedAi(own: AiSettings, old: AiSettings, wanted: AiSettings): AiSettings | undefined {
  if (accessOf(own) !== accessOf(old)) return undefined;
  if (modelOf(own) === modelOf(old)) return { apiKey: '', ...wanted };
  const isNewKey = accessOf({ ...wanted, apiKey: old.apiKey }) === accessOf(old);
  return isNewKey ? { apiKey: wanted.apiKey } : undefined;
}

/** What a new model ends: nobody knows yet whether it works, but the trouble with the old one is over. */
export function endedByModel(before: Agent | undefined, after: AiSettings): Partial<Agent> {
  const isNew = before && (accessOf(before) !== accessOf(after) || modelOf(before) !== modelOf(after));
  return isNew && before.wayOut === 'model' ? { wayOut: undefined, idleReason: undefined } : {};
}

const accessOf = ({ aiProvider, apiKey = '', customBaseUrl }: AiSettings): string =>
  [providerOf(aiProvider), normalizeBaseUrl(customBaseUrl), apiKey.trim()].join(' ');

function modelOf(settings: AiSettings): string {
  const provider = providerOf(settings.aiProvider);
  return (
    chosenModel(provider, settings).id || (provider === HOSTED ? '' : AI_PROVIDERS[provider].defaultModel)
  );
}
