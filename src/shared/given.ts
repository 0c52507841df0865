// Checks values that come from other programs. Each value is converted to the form in which it is stored, or
// refused with a sentence that names it.

import { validTime } from './day.ts';

export function text(value: unknown, longest = 2_000): string {
  if (value === null || value === undefined || typeof value === 'object') return '';
  return String(value).trim().replace(/\s+/g, ' ').slice(0, longest);
}

interface ListRules {
  max?: number;
  /**
   * Converts an entry to its stored form. Return an empty text to drop the entry; throw to refuse the list.
   */
  clean?(entry: string): string;
}

/** A list of texts without duplicates. */
export function list(value: unknown, label: string, rules: ListRules = {}): string[] {
  const { max = 30, clean = (entry) => text(entry, 160) } = rules;
  if (value === null || value === undefined) return [];
  if (!Array.isArray(value) || value.some((entry) => typeof entry !== 'string')) {
    throw new Error(`${label} must be an array of strings`);
  }
  return [...new Set(value.map((entry) => clean(entry)).filter(Boolean))].slice(0, max);
}

interface NumberRules {
  fallback: number;
  min: number;
  max: number;
  label: string;
  isFractional?: boolean;
}

export function number(value: unknown, rules: NumberRules): number {
  const { fallback, min, max, label, isFractional = false } = rules;
  if (value === null || value === undefined || value === '') return fallback;
  const read = typeof value === 'object' ? NaN : Number(value);
  if (!(read >= min && read <= max)) throw new Error(`${label} must be between ${min} and ${max}`);
  return isFractional ? read : Math.round(read);
}

export const bool = (value: unknown): boolean => value === true;

export function clock(value: unknown, fallback: string, label: string): string {
  if (value === null || value === undefined || value === '') return fallback;
  const time = String(value).trim();
  if (!validTime(time)) throw new Error(`${label} must use 24-hour HH:MM format`);
  return time;
}

interface AddressRules {
  label?: string;
  isRequired?: boolean;
  /** Host names, with or without subdomain. */
  sites?: string[];
}

export function url(value: unknown, rules: AddressRules = {}): string {
  const { label = 'URL', isRequired = false, sites } = rules;
  const typed = text(value);
  if (!typed && isRequired) throw new Error(`${label} is required`);
  if (!typed) return '';
  const address = URL.parse(/^https?:\/\//i.test(typed) ? typed : `https://${typed}`);
  if (!address) throw new Error(`${label} must be a valid http or https URL`);
  const { hostname } = address;
  if (sites && !sites.some((site) => hostname === site || hostname.endsWith(`.${site}`))) {
    throw new Error(`${label} must point to ${sites.join(' or ')}`);
  }
  return address.href;
}
