// What every such service can do, and how it is talked to.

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
  /** Null when the service knows no address. Throws what it says is wrong. */
  findEmail(person: PersonToFind, apiKey: string): Promise<FoundAddress | null>;
  verifyKey(apiKey: string): Promise<KeyCheck>;
}

/** Whatever the service sends; every field may be missing. */
export type Answer = Record<string, unknown>;

const TIMEOUT_MS = 15_000;
const LONGEST = 500_000;
const NO_JSON = 'Enrichment API returned non-JSON';

export const httpsGetJson = (url: string, headers: Record<string, string> = {}) => request(url, headers);

export const httpsPostJson = (url: string, body: Answer, headers: Record<string, string> = {}) =>
  request(url, headers, body);

/** Services say in the answer itself what went wrong, so its status is not looked at. */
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

/** Both names; undefined when one is missing, and nobody can be asked. */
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

/** The text of a field that may hold anything; empty when it holds no text. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const objectOf = (value: unknown): Answer =>
  value && typeof value === 'object' ? (value as Answer) : {};

/** The first thing that the service finds wrong; undefined when there is none. */
export function firstError({ errors }: Answer, field: string, otherwise: string): string | undefined {
  if (!Array.isArray(errors) || errors.length === 0) return undefined;
  return textOf(objectOf(errors[0])[field]) || textOf(errors[0]) || otherwise;
}
