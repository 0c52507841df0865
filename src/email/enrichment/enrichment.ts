// Services that know the addresses of people, for the user's money: asked last, seldom twice, and never more
// often a day than the user allows.

import { withoutSecret } from '../../generation/generation.ts';
import {
  type EmailOutreachConfig,
  type EmitAgentEvent,
  type EnrichmentProvider,
  messageOf,
} from '../../shared/shared.ts';
import type { EmailStore } from '../store/store.ts';
import { apollo } from './apollo.ts';
import { hunter } from './hunter.ts';
import type { FoundAddress, KeyCheck, PersonToFind, Provider } from './provider.ts';

export type { KeyCheck, PersonToFind } from './provider.ts';

/** The services that the user can connect. */
const PROVIDERS: Record<EnrichmentProvider, Provider> = { hunter, apollo };

export interface EnrichmentResult extends FoundAddress {
  method: 'enrichment';
  provider: EnrichmentProvider;
}

type EnrichmentSetup = Partial<Pick<EmailOutreachConfig, 'enrichment' | 'enrichmentDailyCap'>> & {
  shouldStop?(): boolean;
};

export interface EnrichmentWork {
  config: EnrichmentSetup;
  emit: EmitAgentEvent;
  db: Pick<EmailStore, 'cacheGet' | 'cacheSet' | 'enrichmentCallsToday' | 'bumpEnrichment'>;
  /** The service did not answer, or may not be asked again today: nobody knows yet. */
  unanswered?(why: string): void;
}

const DAYS = 14;
/** The last refusal or failure of a service, until it answers again or a day has passed. */
const troubleKey = (provider: string) => `enrich-trouble:${provider}`;
export const DEFAULT_ENRICHMENT_CAP = 50;
/** A service's message can be of any length. */
const LONGEST_TROUBLE = 200;

/** Null when the user has connected none. */
function getEnrichment({ enrichment }: EnrichmentSetup): { provider: Provider; apiKey: string } | null {
  if (!enrichment?.apiKey || !Object.hasOwn(PROVIDERS, enrichment.provider)) return null;
  return { provider: PROVIDERS[enrichment.provider], apiKey: enrichment.apiKey };
}

/** Null when nothing is known. Never throws. */
export async function enrichEmail(
  person: PersonToFind,
  { config, emit, db, unanswered }: EnrichmentWork,
): Promise<EnrichmentResult | null> {
  const setup = getEnrichment(config);
  if (!setup) return null;
  const { provider, apiKey } = setup;
  const warn = (msg: string) => {
    emit('log', { level: 'warn', msg });
    unanswered?.(msg);
    return null;
  };
  const key = `enrich:${provider.id}:${person.domain || person.company || ''}:${slugOf(person)}`;
  const known = db.cacheGet<EnrichmentResult | ''>(key, DAYS);
  if (known !== null) return known || null;

  // A user who stops the agent pays for nothing more.
  if (config.shouldStop?.()) return null;
  const cap = config.enrichmentDailyCap || DEFAULT_ENRICHMENT_CAP;
  if (db.enrichmentCallsToday(provider.id) >= cap) {
    return warn(`${provider.label} daily lookup cap (${cap}) reached — skipping enrichment until tomorrow.`);
  }
  // Counted before the question: two agents must not share the last one.
  db.bumpEnrichment(provider.id);
  try {
    const found = await provider.findEmail(person, apiKey);
    const result = found && { ...found, method: 'enrichment' as const, provider: provider.id };
    db.cacheSet(key, result ?? '');
    noteLookupTrouble(db, provider.id, '');
    return result;
  } catch (error) {
    const trouble = `${provider.label} lookup failed: ${withoutSecret(messageOf(error), apiKey).slice(0, LONGEST_TROUBLE)}`;
    noteLookupTrouble(db, provider.id, trouble);
    return warn(trouble);
  }
}

/** Why look-ups fail at present, for the user; empty when nothing is known against them. */
export const lookupTrouble = (db: Pick<EmailStore, 'cacheGet'>, provider: string): string =>
  db.cacheGet<string>(troubleKey(provider), 1) ?? '';

export function noteLookupTrouble(
  db: Pick<EmailStore, 'cacheGet' | 'cacheSet'>,
  provider: string,
  trouble: string,
): void {
  if (trouble || lookupTrouble(db, provider)) db.cacheSet(troubleKey(provider), trouble);
}

/** Tries out a key that the user has entered. Costs no look-up. Throws what the service says is wrong. */
export async function verifyProviderKey(id: string, apiKey: string): Promise<KeyCheck> {
  if (!Object.hasOwn(PROVIDERS, id)) throw new Error('Unknown enrichment provider');
  try {
    return await PROVIDERS[id as EnrichmentProvider].verifyKey(apiKey);
  } catch (error) {
    throw new Error(withoutSecret(messageOf(error), apiKey));
  }
}

const slugOf = ({ fullName, firstName, lastName }: PersonToFind) =>
  (fullName || [firstName, lastName].filter(Boolean).join(' '))
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .slice(0, 60);
