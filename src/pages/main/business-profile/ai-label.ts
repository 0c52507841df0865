// The name of the default language model, as campaigns show it.

import {
  AI_PROVIDERS,
  type AiProvider,
  chosenModel,
  type DefaultAiSettings,
  HOSTED,
} from '../../../shared/shared.ts';

/**
 * Missing settings or the hosted provider give “Tarvo AI”, a provider outside AI_PROVIDERS gives
 * its raw key, and others give the chosen model's name or, without one, a fallback from
 * AI_PROVIDERS.
 */
export function outreachDefaultAiLabel(stored: DefaultAiSettings | null): string {
  const provider = stored?.aiProvider || HOSTED;
  if (provider === HOSTED) return 'Tarvo AI';
  if (!stored || !Object.hasOwn(AI_PROVIDERS, provider)) return provider;
  const { name, usualModel } = AI_PROVIDERS[provider as AiProvider];
  return (
    chosenModel(provider as AiProvider, stored).name || (provider === 'openai' ? usualModel.shown : name)
  );
}
