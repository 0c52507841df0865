// What is entered for one provider while the settings are open, and whether it is known to work.

import { type DefaultAiSettings, several } from '../../../shared/shared.ts';
import { type CatalogueModel, fromStored, type Provider, type ProviderSettings } from './providers.ts';

export interface Draft {
  /** Replaced whole at every change, so that a passed test vouches for nothing that came after it. */
  settings: ProviderSettings;
  /** The settings that passed the last test. */
  passed?: ProviderSettings;
  hasStoredKey: boolean;
  isEndpointOpen: boolean;
  /** The list opens once there is something to choose from, or a choice. */
  isListOpen: boolean;
  models: CatalogueModel[];
  /** How the last reading of the models went. */
  fetched?: string;
  search: string;
  /** The model's name was typed, because no list could be read. */
  isTyped: boolean;
  result?: { ok: boolean; text: string };
  isTested: boolean;
}

export function newDraft(provider: Provider, stored: DefaultAiSettings | null): Draft {
  const settings = fromStored(provider, stored);
  return {
    settings,
    hasStoredKey: settings.apiKey !== '',
    isEndpointOpen: settings.baseUrl !== '',
    isListOpen: settings.model.id !== '',
    models: [],
    search: '',
    isTyped: false,
    isTested: false,
  };
}

export function isVerified({ settings, passed }: Draft): boolean {
  return settings === passed;
}

/** With `keepsPass`, a failed test does not undo an earlier one that passed. */
export async function testConnection({ test }: Provider, draft: Draft, keepsPass = false): Promise<void> {
  const { settings } = draft;
  draft.result = undefined;
  const answer = await test(settings).catch(() => ({ ok: false as const, error: 'Something went wrong.' }));
  draft.result = { ok: answer.ok, text: answer.ok ? answer.joke : answer.error || 'Could not connect.' };
  if (answer.ok || !keepsPass) draft.passed = answer.ok ? settings : undefined;
  draft.isTested = true;
}

/** Without a list, a model can still be named by hand. */
export async function fetchModels({ models }: Provider, draft: Draft): Promise<void> {
  const answer =
    typeof models === 'object' && 'read' in models
      ? await models.read(draft.settings).catch(() => undefined)
      : undefined;
  draft.fetched = 'Retry fetch';
  if (!answer) return;
  draft.models = answer.models ?? [];
  draft.isListOpen = true;
  draft.search = '';
  if (answer.ok && draft.models.length > 0)
    draft.fetched = `Fetched ${several(draft.models.length, 'model')}`;
}
