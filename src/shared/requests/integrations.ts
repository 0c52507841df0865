// Other services that the user connects: address finders, Clay tables and a Postgres database.

import type { EnrichmentProvider, SupabaseSettings } from '../records/records.ts';
import { answers } from './request.ts';

export interface FinderView {
  hasKey: boolean;
  keyHint: string | null;
  dailyCap: number;
  callsToday: number;
  /** Why look-ups fail at present, such as a key that is refused; empty when nothing is known against it. */
  trouble: string;
}

/** What is connected, with every key and token left out. */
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
  /** Null switches address finding off; an absent key keeps the stored one. */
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
  /** Tests the typed address, or else the stored one. */
  'test-supabase': answers<{ connString?: string }, { host: string }>().as('testSupabase'),
  'supabase-sync-now': answers<undefined, { pushed: number }, { pushed: number }>().as('supabaseSyncNow'),
};
