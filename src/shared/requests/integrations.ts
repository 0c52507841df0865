// Other services that the user connects: services that find e-mail addresses, Clay tables, and a Postgres
// database.

import type { EnrichmentProvider, SupabaseSettings } from '../records/records.ts';
import { answers } from './request.ts';

export interface FinderView {
  hasKey: boolean;
  keyHint: string | null;
  dailyCap: number;
  callsToday: number;
  /** Why searches currently fail, such as a refused key; empty when there is no known problem. */
  trouble: string;
}

/** What is connected, without keys and tokens. */
export interface IntegrationsView {
  enrichment: {
    provider: EnrichmentProvider | null;
    providers: Partial<Record<EnrichmentProvider, FinderView>>;
  };
  clay: { tables: { id: string; name: string; webhookUrl: string; hasToken: boolean }[] };
  linkedinResearch: { enabled: boolean };
  supabase: { configured: boolean } & Pick<
    SupabaseSettings,
    'hostHint' | 'tables' | 'autoSync' | 'intervalMinutes' | 'lastSyncAt' | 'lastError'
  >;
}

export const integrationRequests = {
  'get-integrations': answers<undefined, IntegrationsView>().as('getIntegrations'),
  /** Null switches the search for addresses off. Without a key, the stored one is kept. */
  'set-enrichment-settings': answers<{
    provider: EnrichmentProvider | null;
    apiKey?: string;
    dailyCap?: number;
  }>().as('setEnrichmentSettings'),
  'test-enrichment': answers<
    { provider: EnrichmentProvider; apiKey?: string },
    { account: string; used?: number; available?: number }
  >().as('testEnrichment'),
  'set-linkedin-research': answers<{ enabled: boolean }>().as('setLinkedinResearch'),

  'set-clay-settings': answers<{
    tableId?: string;
    name: string;
    webhookUrl: string;
    authToken?: string;
  }>().as('setClaySettings'),
  'delete-clay-table': answers<{ tableId: string }>().as('deleteClayTable'),
  'test-clay': answers<{ tableId?: string; webhookUrl?: string; authToken?: string }>().as('testClay'),
  'clay-push-rows': answers<
    { agentId: string; campaignId: string; statuses?: string[]; rowIds?: string[]; tableId?: string },
    { pushed: number; failed: number }
  >().as('clayPushRows'),

  'set-supabase-settings': answers<{
    connString?: string;
    tables?: Partial<SupabaseSettings['tables']>;
    autoSync?: boolean;
  }>().as('setSupabaseSettings'),
  'clear-supabase-settings': answers<undefined>().as('clearSupabaseSettings'),
  /** Tests the given address, or the stored one if none is given. */
  'test-supabase': answers<{ connString?: string }, { host: string }>().as('testSupabase'),
  'supabase-sync-now': answers<undefined, { pushed: number }, { pushed: number }>().as('supabaseSyncNow'),
};
