// The business profile's name, and short forms of it. Pure functions.

import type { Agent } from '../../../shared/shared.ts';

export const NO_NAME = 'Business Profile';

/** Older profiles have names that describe their purpose, which are not shown. */
export function outreachProfileDisplayName(name: string | undefined): string {
  const given = name?.trim() ?? '';
  return /^(email outreach( (agent|researcher))?)?$/i.test(given) ? NO_NAME : given;
}

export function profileText({ productDesc, personaBio }: Agent): string {
  return productDesc || personaBio || '';
}

/** Such as "northwind.example". */
export function siteOf({ productUrl = '' }: Agent): string {
  return productUrl.replace(/^https?:\/\/(www\.)?/i, '').replace(/\/.*$/, '');
}
