// The settings of a provider while the user is editing them, and whether they were tested.

import { type DefaultAiSettings, several } from '../../../shared/shared.ts';
import { type CatalogueModel, fromStored, type Provider, type ProviderSettings } from './providers.ts';

export interface Draft {
  /** A new object after every change, so that a successful test never applies to later changes. */
  settings: ProviderSettings;
  /** The settings with which the last test succeeded. */
  passed?: ProviderSettings;
  hasStoredKey: boolean;
  isEndpointOpen: boolean;
  /** The list is open once there is a choice, or something was chosen. */
  isListOpen: boolean;
  models: CatalogueModel[];
  /** The result of loading the list of models, for the user. */
  fetched?: string;
  search: string;
  /** The model's name was typed, because its list could not be loaded. */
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

/** With `keepsPass`, a failed test does not cancel an earlier success. */
export async function testConnection({ test }: Provider, draft: Draft, keepsPass = false): Promise<void> {
  const { settings } = draft;
  draft.result = undefined;
  const answer = await test(settings).catch(() => ({ ok: false as const, error: 'Something went wrong.' }));
  draft.result = { ok: answer.ok, text: answer.ok ? answer.joke : answer.error || 'Could not connect.' };
  if (answer.ok || !keepsPass) draft.passed = answer.ok ? settings : undefined;
  draft.isTested = true;
}

/** If the list cannot be loaded, the user can type a model's name. */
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
