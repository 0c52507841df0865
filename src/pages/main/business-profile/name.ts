// The business profile's name, and short forms of it. Pure functions.

import type { Agent } from '../../../shared/shared.ts';

/** Older profiles have names that describe their purpose, which are not shown. */
const EARLIER_DEFAULT = /^(email outreach( (agent|researcher))?|business profile)$/i;

/** The name that the user has given; empty without one. */
export const givenName = (name = ''): string => name.trim().replace(EARLIER_DEFAULT, '');

export const outreachProfileDisplayName = (name: string | undefined): string =>
  givenName(name) || 'Business Profile';

export function profileText({ productDesc, personaBio }: Agent): string {
  return productDesc || personaBio || '';
}

/** Such as "northwind.example". */
export function siteOf({ productUrl = '' }: Agent): string {
  return productUrl.replace(/^https?:\/\/(www\.)?/i, '').replace(/\/.*$/, '');
}
