// The forms that models fill in about a company, also where they take them apart in their own way.

import { isRecord, textIn } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';

/** What a stranger asks first. Texts that are written from a description know nothing else of the product. */
export const PRACTICAL_FACTS =
  'its price or how it is charged, the place or area that it serves, and its days or hours, each as the site has it and only where the site tells it';

/** The object that has this member, inside another one perhaps, or else whatever object there is. */
export function readForm(answer: string, member: string): Record<string, unknown> | undefined {
  const found = readJsonObject(answer);
  const forms = [found, ...Object.values(found ?? {})].filter(isRecord);
  return forms.find((form) => member in form) ?? forms[0];
}

/** One text, also of several parts, which may have names. */
export function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).filter(Boolean).join('\n');
  if (!isRecord(value)) return value === null || value === undefined ? '' : String(value).trim();
  const parts = Object.entries(value).map(([name, part]) => `--- ${name} ---\n\n${textOf(part)}`);
  return parts.join('\n\n');
}

/** A list of short texts, also where they stand in a row. */
export function listOf(value: unknown): string[] {
  const items = Array.isArray(value) ? value : textIn(value).split(/[,;\n]/);
  return items
    .map((item) => (isRecord(item) ? textIn(Object.values(item)[0]) : textOf(item)))
    .filter((item) => item !== '');
}
