// A stand-in for a Clay table with its webhook, for `serveSites`. It stores the rows that are sent with its
// token.

import type { Site } from './sites.ts';

export interface ClayDouble {
  site: Site;
  webhookUrl: string;
  token: string;
  rows: Record<string, unknown>[];
  /** The token of each request. */
  tokens: (string | undefined)[];
  /** Answers for the next requests, whose rows are not stored. */
  refusals: { status: number; body?: string }[];
}

export function createClay(): ClayDouble {
  const clay: ClayDouble = {
    webhookUrl: 'https://api.clay.com/v3/sources/webhook/northwind',
    token: 'clay-secret',
    rows: [],
    tokens: [],
    refusals: [],
    site({ method, headers, body }) {
      if (method !== 'POST') return undefined;
      const given = headers['x-clay-webhook-auth']?.toString();
      clay.tokens.push(given);
      const refusal = given === clay.token ? clay.refusals.shift() : { status: 401, body: 'Wrong token' };
      if (refusal) return refusal;
      clay.rows.push(JSON.parse(body));
      return '{"success":true}';
    },
  };
  return clay;
}
