// Reads the forms that models fill in about a company, even if they change the structure.

import { isRecord, textIn } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';

/** What strangers ask first. Texts are written from this description alone, so it must be there. */
export const PRACTICAL_FACTS =
  'its price or how it is charged, the place or area that it serves, and its days or hours, each as the site has it and only where the site tells it';

/** The object with this member, even if it is nested; otherwise any object in the answer. */
export function readForm(answer: string, member: string): Record<string, unknown> | undefined {
  const found = readJsonObject(answer);
  const forms = [found, ...Object.values(found ?? {})].filter(isRecord);
  return forms.find((form) => member in form) ?? forms[0];
}

/** The value as one text. Lists and objects are joined. */
export function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).filter(Boolean).join('\n');
  if (!isRecord(value)) return value === null || value === undefined ? '' : String(value).trim();
  const parts = Object.entries(value).map(([name, part]) => `--- ${name} ---\n\n${textOf(part)}`);
  return parts.join('\n\n');
}

/** The value as a list of short texts. A single text is split at its commas. */
export function listOf(value: unknown): string[] {
  const items = Array.isArray(value) ? value : textIn(value).split(/[,;\n]/);
  return items
    .map((item) => (isRecord(item) ? textIn(Object.values(item)[0]) : textOf(item)))
    .filter((item) => item !== '');
}
