// Stand-ins for Hunter and Apollo, which find e-mail addresses for money.

import type { Site } from '../sites.ts';
import { json, type Trouble, withTrouble } from './trouble.ts';

/**
 * Both services share the key, the people and the counter. The handlers read these fields anew for
 * each request, so a test can change them at any time.
 */
export interface FinderDouble {
  hunter: Site;
  apollo: Site;
  /** The keys that they accept. */
  key: string;
  /** By "First Last domain or company": Hunter's score, and Apollo's word for it. */
  people: Record<string, { email: string; score?: number; status?: string }>;
  /** Searches that were charged. */
  paid: number;
  trouble?: Trouble;
}

export function createFinders(people: FinderDouble['people'] = {}): FinderDouble {
  // Joins the words that are not empty: "Lea", "Marsh" and "inkpot.example" become "Lea Marsh
  // inkpot.example", which must match a key of `people` exactly, capitals included. A search that
  // finds nobody is counted too.
  const find = (...words: (string | null | undefined)[]) => {
    finders.paid++;
    return finders.people[words.filter(Boolean).join(' ')];
  };
  // A function, because `finders` does not exist yet when `withTrouble` is called.
  const trouble = () => finders.trouble;
  const busy = (details: string) => json({ errors: [{ id: 'too_many_requests', code: 429, details }] }, 429);
  const finders: FinderDouble = {
    key: 'k3y-of-the-user',
    people,
    paid: 0,
    hunter: withTrouble(trouble, busy('You have reached the limit'), ({ url }) => {
      const { searchParams: query, pathname } = url;
      const key = query.get('api_key');
      // Checked before the path, so a wrong key is refused for the account as well, and no search
      // is counted.
      if (key !== finders.key) {
        const details = `No user found for the API key supplied (${key})`;
        return json({ errors: [{ id: 'authentication_failed', code: 401, details }] }, 401);
      }
      if (pathname === '/v2/account') {
        const searches = { used: 3, available: 25 };
        return json({ data: { email: 'ada@northwind.example', requests: { searches } } });
      }
      if (pathname !== '/v2/email-finder') return undefined;
      // The company is used only if the query has no `domain` at all. An empty one passes `??` and
      // is then dropped by `find`, which leaves just the name.
      const found = find(
        query.get('first_name'),
        query.get('last_name'),
        query.get('domain') ?? query.get('company'),
      );
      return json({ data: { email: found?.email ?? null, score: found?.score ?? null } });
    }),
    apollo: withTrouble(trouble, json({ error: 'The maximum number of api calls is 50' }, 429), (request) => {
      const { url, method, headers, body } = request;
      const isKnown = headers['x-api-key'] === finders.key;
      // Answers even when the key is wrong, which shows only in `is_logged_in`.
      if (url.pathname === '/api/v1/auth/health') return json({ healthy: true, is_logged_in: isKnown });
      if (url.pathname !== '/api/v1/people/match' || method !== 'POST') return undefined;
      if (!isKnown) return json({ error: 'Invalid access credentials.', error_code: 'INVALID_ACCESS' }, 401);
      const wanted = JSON.parse(body);
      const found = find(wanted.first_name, wanted.last_name, wanted.domain ?? wanted.organization_name);
      return json({
        person: found ? { name: 'x', email: found.email, email_status: found.status ?? 'guessed' } : null,
      });
    }),
  };
  return finders;
}
