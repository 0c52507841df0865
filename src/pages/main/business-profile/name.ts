// The business profile's name, and short forms of it. Pure functions.

import type { Agent } from '../../../shared/shared.ts';

export const NO_NAME = 'Business Profile';

/** Profiles of earlier versions have names that say what they do. */
export function outreachProfileDisplayName(name: string | undefined): string {
  const given = name?.trim() ?? '';
  return /^(email outreach( (agent|researcher))?)?$/i.test(given) ? NO_NAME : given;
}

export function profileText({ productDesc, personaBio }: Agent): string {
  return productDesc || personaBio || '';
}

/** "northwind.example" */
export function siteOf({ productUrl = '' }: Agent): string {
  return productUrl.replace(/^https?:\/\/(www\.)?/i, '').replace(/\/.*$/, '');
}
