// The interface of all these services, and how to send requests to them.

import { exchange, parseJson } from '../../generation/generation.ts';
import type { EnrichmentProvider } from '../../shared/shared.ts';

export interface PersonToFind {
  fullName?: string | null;
  firstName?: string | null;
  lastName?: string | null;
  domain?: string | null;
  company?: string | null;
}

export interface FoundAddress {
  email: string;
  /** 0 to 1. */
  confidence: number;
  source: EnrichmentProvider;
}

export interface KeyCheck {
  ok: true;
  account: string;
  used?: number;
  available?: number;
}

export interface Provider {
  id: EnrichmentProvider;
  label: string;
  /** Null when the service knows no address. Throws the service's error message. */
  findEmail(person: PersonToFind, apiKey: string): Promise<FoundAddress | null>;
  verifyKey(apiKey: string): Promise<KeyCheck>;
}

/** The service's raw answer; any field may be missing. */
export type Answer = Record<string, unknown>;

const TIMEOUT_MS = 15_000;
const LONGEST = 500_000;
const NO_JSON = 'Enrichment API returned non-JSON';

export const httpsGetJson = (url: string, headers: Record<string, string> = {}) => request(url, headers);

export const httpsPostJson = (url: string, body: Answer, headers: Record<string, string> = {}) =>
  request(url, headers, body);

/** The services report errors in the answer's text, so the HTTP status is not needed. */
async function request(url: string, headers: Record<string, string>, body?: Answer): Promise<Answer> {
  const { text } = await exchange(url, {
    headers: { accept: 'application/json', ...headers },
    body,
    timeoutMs: TIMEOUT_MS,
    timeoutText: 'Enrichment API timeout',
    longest: LONGEST,
  });
  const answer = text.length > LONGEST ? undefined : parseJson(text);
  if (!answer || typeof answer !== 'object') throw new Error(NO_JSON);
  return answer as Answer;
}

/** First and last name; undefined when one is missing, since the services need both. */
export function namesOf({
  fullName,
  firstName,
  lastName,
}: PersonToFind): { first_name: string; last_name: string } | undefined {
  const words = (fullName ?? '').trim().split(/\s+/);
  const isWhole = words.length >= 2;
  const first = firstName?.trim() || (isWhole ? words[0] : '');
  const last = lastName?.trim() || (isWhole ? words.at(-1) : '');
  return first && last ? { first_name: first, last_name: last } : undefined;
}

/** The field's text; empty when the field holds anything else. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const objectOf = (value: unknown): Answer =>
  value && typeof value === 'object' ? (value as Answer) : {};

/** The first error in the service's answer; undefined when there is none. */
export function firstError({ errors }: Answer, field: string, otherwise: string): string | undefined {
  if (!Array.isArray(errors) || errors.length === 0) return undefined;
  return textOf(objectOf(errors[0])[field]) || textOf(errors[0]) || otherwise;
}
