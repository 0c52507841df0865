// The services that the user has connected, stored in the defaults of `config.json`. They are read again each
// time, and written as a whole. Keys and tokens are stored encrypted, and only decrypted where they are used.

import type {
  AgentDefaults,
  ClayTable,
  EnrichmentProvider,
  EnrichmentSetup,
  IntegrationSettings,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import { DEFAULT_ENRICHMENT_CAP } from '../enrichment/enrichment.ts';
import type { MailSecrets } from '../mail-secrets.ts';

export type IntegrationStore = ReturnType<typeof createIntegrationStore>;

export function createIntegrationStore(
  store: Pick<Store, 'loadDefaults' | 'saveDefaults'>,
  secrets: MailSecrets,
) {
  /**
   * Empty also when this computer can no longer decrypt the value: one lost key must not stop everything
   * else.
   */
  function opened(sealed: string | undefined, plain = ''): string {
    if (!sealed) return plain;
    try {
      return secrets.decryptSecret({ secret_enc: sealed });
    } catch {
      return '';
    }
  }
  const sealed = (enc: string | undefined, plain: string | undefined) =>
    plain && !enc ? secrets.encryptSecret(plain) : (enc ?? '');

  const load = () => settingsOf(store.loadDefaults());

  function save(settings: IntegrationSettings): void {
    const { provider } = settings.enrichment;
    const providers = Object.fromEntries(
      Object.entries(settings.enrichment.providers).map(([id, { apiKey, apiKeyEnc, dailyCap }]) => [
        id,
        { apiKeyEnc: sealed(apiKeyEnc, apiKey), dailyCap },
      ]),
    ) as IntegrationSettings['enrichment']['providers'];
    const tables = settings.clay.tables.map(({ authToken, ...table }) => ({
      ...table,
      authTokenEnc: sealed(table.authTokenEnc, authToken),
    }));
    const active = provider ? providers[provider] : undefined;
    store.saveDefaults({
      ...store.loadDefaults(),
      integrations: { ...settings, enrichment: { provider, providers }, clay: { tables } },
      enrichment: provider && active?.apiKeyEnc ? { provider, ...active } : undefined,
    });
  }

  return {
    load,
    save,
    keyOf: (setup: EnrichmentSetup | undefined) => opened(setup?.apiKeyEnc, setup?.apiKey),
    tokenOf: (table: ClayTable | null) => opened(table?.authTokenEnc, table?.authToken),
    connectionOf: ({ supabase }: IntegrationSettings) => opened(supabase.connEnc),
    ...secrets,

    /** The table with this id, or else the first one. */
    getClayTable(tableId: string | undefined): ClayTable | null {
      const { tables } = load().clay;
      return tables.find(({ id }) => id === tableId) ?? tables[0] ?? null;
    },

    /** The service that currently looks up addresses, if one is chosen and has a key. */
    activeEnrichment(): { provider: EnrichmentProvider; apiKey: string; dailyCap: number } | null {
      const { provider, providers } = load().enrichment;
      const setup = provider ? providers[provider] : undefined;
      const apiKey = opened(setup?.apiKeyEnc, setup?.apiKey);
      return provider && setup && apiKey ? { provider, apiKey, dailyCap: setup.dailyCap } : null;
    },
  };
}

/** Fills in all defaults, and converts what earlier versions stored. */
function settingsOf({ integrations = {}, enrichment: single }: AgentDefaults): IntegrationSettings {
  const { enrichment, linkedinResearch, supabase } = integrations;
  const providers = Object.fromEntries(
    Object.entries(enrichment?.providers ?? {}).map(([id, setup]) => [id, setupOf(setup)]),
  ) as IntegrationSettings['enrichment']['providers'];
  let provider = enrichment?.provider || null;
  const known = single?.provider as EnrichmentProvider | undefined;
  if (known && (single?.apiKeyEnc || single?.apiKey) && !providers[known]) {
    providers[known] = setupOf(single);
    provider ??= known;
  }
  return {
    enrichment: { provider, providers },
    clay: { tables: tablesOf(integrations.clay) },
    linkedinResearch: { enabled: Boolean(linkedinResearch?.enabled) },
    supabase: {
      connEnc: supabase?.connEnc || '',
      hostHint: supabase?.hostHint || '',
      tables: { social: true, email: true, dm: true, ...supabase?.tables },
      autoSync: supabase?.autoSync !== false,
      intervalMinutes: supabase?.intervalMinutes || 30,
      tablePrefix: supabase?.tablePrefix || 'tarvo_',
      lastSyncAt: supabase?.lastSyncAt || null,
      lastError: supabase?.lastError || null,
    },
  };
}

const setupOf = ({ apiKeyEnc = '', apiKey, dailyCap }: Partial<EnrichmentSetup> = {}): EnrichmentSetup => ({
  apiKeyEnc,
  apiKey: apiKeyEnc ? undefined : apiKey,
  dailyCap: dailyCap || DEFAULT_ENRICHMENT_CAP,
});

/** Earlier versions had a single table, without a name. */
interface EarlierClay {
  tables?: ClayTable[];
  webhookUrl?: string;
  authToken?: string;
  authTokenEnc?: string;
}

function tablesOf({ tables = [], webhookUrl, authToken, authTokenEnc = '' }: EarlierClay = {}): ClayTable[] {
  if (tables.length > 0 || !webhookUrl) return tables;
  return [{ id: 'clay-1', name: 'My Clay table', webhookUrl, authTokenEnc, authToken }];
}
