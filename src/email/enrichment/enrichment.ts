// Paid services that find people's addresses. They are asked last, rarely twice about the same person, and
// never more often in a day than the user allows.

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
  /** The service did not answer, or must not be asked again today, so the result is unknown. */
  unanswered?(why: string): void;
}

const DAYS = 14;
/** The last refusal or error of a service. Kept until the service answers again, or for a day. */
const troubleKey = (provider: string) => `enrich-trouble:${provider}`;
export const DEFAULT_ENRICHMENT_CAP = 50;
/** A service's message can be of any length. */
const LONGEST_TROUBLE = 200;

/** Null when no service is connected. */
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

  // Checked before each paid request, in case the user has stopped the agent.
  if (config.shouldStop?.()) return null;
  const cap = config.enrichmentDailyCap || DEFAULT_ENRICHMENT_CAP;
  if (db.enrichmentCallsToday(provider.id) >= cap) {
    return warn(`${provider.label} daily lookup cap (${cap}) reached — skipping enrichment until tomorrow.`);
  }
  // Counted before the request, so that two agents cannot both use the last one of the day.
  db.bumpEnrichment(provider.id);
  try {
    const found = await provider.findEmail(person, apiKey);
    const result = found && { ...found, method: 'enrichment' as const, provider: provider.id };
    db.cacheSet(key, result ?? '');
    recordLookupFailure(db, provider.id, '');
    return result;
  } catch (error) {
    const trouble = `${provider.label} lookup failed: ${withoutSecret(messageOf(error), apiKey).slice(0, LONGEST_TROUBLE)}`;
    recordLookupFailure(db, provider.id, trouble);
    return warn(trouble);
  }
}

/** Why requests to the service currently fail, as a message; empty when they do not. */
export const lookupTrouble = (db: Pick<EmailStore, 'cacheGet'>, provider: string): string =>
  db.cacheGet<string>(troubleKey(provider), 1) ?? '';

export function recordLookupFailure(
  db: Pick<EmailStore, 'cacheGet' | 'cacheSet'>,
  provider: string,
  trouble: string,
): void {
  if (trouble || lookupTrouble(db, provider)) db.cacheSet(troubleKey(provider), trouble);
}

/** Tests a key that the user has entered, without using up a request. Throws the service's error message. */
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
