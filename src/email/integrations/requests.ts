// Requests to show and change address finders, Clay tables and the reading of LinkedIn profiles.

import {
  type AnswerOf,
  answerTo,
  type ClayTable,
  type EnrichmentProvider,
  type Handlers,
  type IntegrationSettings,
  type IntegrationsView,
  orRefusal,
  type PayloadOf,
  tryOrLog,
} from '../../shared/shared.ts';
import {
  DEFAULT_ENRICHMENT_CAP,
  lookupTrouble,
  recordLookupFailure,
  verifyProviderKey,
} from '../enrichment/enrichment.ts';
import type { EmailStore } from '../store/store.ts';
import type { IntegrationStore } from './settings.ts';

export interface SettingsServices {
  settings: IntegrationStore;
  db: Pick<EmailStore, 'enrichmentCallsToday' | 'cacheGet' | 'cacheSet'>;
}

export function settingsRequests(services: SettingsServices): Handlers {
  const { settings, db } = services;

  async function testKey({
    provider: given,
    apiKey,
  }: PayloadOf<'test-enrichment'>): Promise<AnswerOf<'test-enrichment'>> {
    const provider = given || 'hunter';
    const key = apiKey || settings.keyOf(settings.load().enrichment.providers[provider]);
    return key ? verifyProviderKey(provider, key) : { ok: false, error: 'Enter an API key first' };
  }

  return {
    'get-integrations': orRefusal(() => ({ ok: true, ...viewOf(settings.load(), services) })),

    'set-enrichment-settings': orRefusal(({ provider, apiKey, dailyCap }) => {
      const stored = settings.load();
      if (!provider) {
        settings.save({ ...stored, enrichment: { provider: null, providers: {} } });
        return { ok: true };
      }
      const { providers } = stored.enrichment;
      const setup = providers[provider];
      if (!apiKey && !settings.keyOf(setup)) return { ok: false, error: 'An API key is required' };
      providers[provider] = {
        apiKeyEnc: apiKey ? settings.encryptSecret(apiKey) : (setup?.apiKeyEnc ?? ''),
        apiKey: apiKey ? undefined : setup?.apiKey,
        dailyCap: capOf(dailyCap) || setup?.dailyCap || DEFAULT_ENRICHMENT_CAP,
      };
      settings.save({ ...stored, enrichment: { provider, providers } });
      // Deletes the earlier key's error.
      if (apiKey) tryOrLog('new key of an address finder', () => recordLookupFailure(db, provider, ''));
      return { ok: true };
    }),

    'test-enrichment': (payload) => answerTo(testKey(payload)),

    'set-linkedin-research': orRefusal(({ enabled }) => {
      settings.save({ ...settings.load(), linkedinResearch: { enabled: Boolean(enabled) } });
      return { ok: true };
    }),

    'set-clay-settings': orRefusal(({ tableId, name, webhookUrl, authToken }) => {
      const url = String(webhookUrl ?? '').trim();
      if (!url) return { ok: false, error: "Enter the Clay table's webhook URL" };
      const stored = settings.load();
      const { tables } = stored.clay;
      const table = tables.find(({ id }) => id === tableId);
      const given = String(name ?? '').trim();
      const sealed = authToken?.trim() ? settings.encryptSecret(authToken.trim()) : '';
      if (table) {
        table.name = given || table.name || 'Clay table';
        table.webhookUrl = url;
        if (authToken !== undefined) Object.assign(table, { authTokenEnc: sealed, authToken: undefined });
      } else {
        tables.push({
          id: newId(tables),
          name: given || `Clay table ${tables.length + 1}`,
          webhookUrl: url,
          authTokenEnc: sealed,
        });
      }
      settings.save(stored);
      return { ok: true };
    }),

    'delete-clay-table': orRefusal(({ tableId }) => {
      const stored = settings.load();
      settings.save({ ...stored, clay: { tables: stored.clay.tables.filter(({ id }) => id !== tableId) } });
      return { ok: true };
    }),
  };
}

const capOf = (cap: unknown) => Math.max(Math.trunc(Number(cap) || 0), 0);

/** Two tables may be added within the same millisecond. */
function newId(tables: ClayTable[]): string {
  let at = Date.now();
  while (tables.some(({ id }) => id === `clay-${at}`)) at++;
  return `clay-${at}`;
}

const LOST_CONNECTION =
  'The stored connection string cannot be read on this computer. Paste it again, or disconnect.';

/** Contains no secrets. Of a key, only the last characters are shown, so that the user recognises it. */
function viewOf(stored: IntegrationSettings, { settings, db }: SettingsServices): IntegrationsView {
  const { provider, providers } = stored.enrichment;
  const useOf = (id: string) => {
    try {
      return { callsToday: db.enrichmentCallsToday(id), trouble: lookupTrouble(db, id) };
    } catch {
      return { callsToday: 0, trouble: '' }; // everything else can still be shown
    }
  };
  const { connEnc, hostHint, tables, autoSync, intervalMinutes, lastSyncAt, lastError } = stored.supabase;
  const configured = Boolean(settings.connectionOf(stored));
  return {
    enrichment: {
      provider,
      providers: Object.fromEntries(
        (Object.keys(providers) as EnrichmentProvider[]).map((id) => {
          const key = settings.keyOf(providers[id]);
          const dailyCap = providers[id]?.dailyCap ?? DEFAULT_ENRICHMENT_CAP;
          const keyHint = key ? `…${key.slice(-4)}` : null;
          return [id, { hasKey: Boolean(key), keyHint, dailyCap, ...useOf(id) }];
        }),
      ),
    },
    clay: {
      tables: stored.clay.tables.map((table) => ({
        id: table.id,
        name: table.name,
        webhookUrl: table.webhookUrl,
        hasToken: Boolean(settings.tokenOf(table)),
      })),
    },
    linkedinResearch: stored.linkedinResearch,
    supabase: {
      configured,
      hostHint,
      tables,
      autoSync,
      intervalMinutes,
      lastSyncAt,
      lastError: connEnc && !configured ? LOST_CONNECTION : lastError,
    },
  };
}
