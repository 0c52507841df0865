// What is stored once for all agents: the `defaults` object in `config.json`.

import type { AiSettings, LearningMode } from './agent.ts';
import type { Iso } from './basics.ts';

export interface AgentDefaults {
  ai?: DefaultAiSettings | null;
  company?: CompanyProfile | null;
  integrations?: StoredIntegrations;
  /** Older form with a single provider, updated together with `integrations`. */
  enrichment?: { provider: string; apiKeyEnc?: string; apiKey?: string; dailyCap?: number };
  linkedinSuppression?: SuppressedLinkedinProfile[];
  xSuppression?: SuppressedXProfile[];
  learningMode?: LearningMode;
  [more: string]: unknown;
}

/** The provider that new agents start with. Each save replaces the whole object. */
export interface DefaultAiSettings extends AiSettings {}

export interface SuppressedLinkedinProfile {
  slug: string;
  url: string;
  name: string;
  addedAt: Iso;
}

export interface SuppressedXProfile {
  handle: string;
  url: string;
  name: string;
  addedAt: Iso;
}

/** The company as described for the agent that was set up last. It is suggested for the next one. */
export interface CompanyProfile {
  personaName: string;
  personaBio: string;
  productDesc: string;
  productUrl: string;
  siteUrl: string;
  generatedPersona: string;
  scrapedSite: KeptSite | null;
  updatedAt: Iso;
}

export interface KeptSite {
  ok: true;
  url: string;
  /** The address as the user typed it. */
  requestedUrl: string;
  title: string;
  description: string;
  ogTitle: string;
  headings: string[];
  bodyText: string;
  practical?: string;
}

/** What was read from a product's web site. */
export interface ScrapedSite {
  ok: true;
  url: string;
  requestedUrl?: string;
  title: string;
  description: string;
  ogTitle: string;
  ogSiteName: string;
  headings: string[];
  bodyText: string;
  /**
   * Texts from the site's footer and from its pages on prices and visits. Strangers often ask about these
   * first.
   */
  practical?: string;
}

export type EnrichmentProvider = 'hunter' | 'apollo';

/** Other services that the user has connected, with all defaults filled in. */
export interface IntegrationSettings {
  enrichment: {
    provider: EnrichmentProvider | null;
    providers: Partial<Record<EnrichmentProvider, EnrichmentSetup>>;
  };
  clay: { tables: ClayTable[] };
  linkedinResearch: { enabled: boolean };
  supabase: SupabaseSettings;
}

export interface EnrichmentSetup {
  apiKeyEnc: string;
  /** Only in files of earlier versions, until they are saved again. */
  apiKey?: string;
  dailyCap: number;
}

/** The settings as stored on disk, where any member may be missing. */
export type StoredIntegrations = Stored<IntegrationSettings>;

type Stored<T> = T extends unknown[] ? T : T extends object ? { [Name in keyof T]?: Stored<T[Name]> } : T;

export interface ClayTable {
  id: string;
  name: string;
  webhookUrl: string;
  /** Encrypted token for the table; empty when it needs none. */
  authTokenEnc: string;
  /** Only in files of earlier versions, until they are saved again. */
  authToken?: string;
}

export interface SupabaseSettings {
  connEnc: string;
  hostHint: string;
  tables: { social: boolean; email: boolean; dm: boolean };
  autoSync: boolean;
  intervalMinutes: number;
  tablePrefix: string;
  lastSyncAt: Iso | null;
  lastError: string | null;
}
