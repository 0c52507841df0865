// Hunter finds addresses by name and company.

import {
  type Answer,
  firstError,
  httpsGetJson,
  namesOf,
  objectOf,
  type Provider,
  textOf,
} from './provider.ts';

/**
 * Looks up a person's address and checks an API key. Both requests pass their raw answer through
 * dataOf, which throws on a reported error or missing data. A null from findEmail therefore means
 * that the names or place were lacking, or that no address scored high enough.
 */
const API = 'https://api.hunter.io/v2';
const LABEL = 'Hunter';
const MIN_SCORE = 50;

export const hunter: Provider = {
  id: 'hunter',
  label: LABEL,

  async findEmail(person, apiKey) {
    const names = namesOf(person);
    // The domain wins when both are known, and only one of them is sent.
    const place = person.domain || person.company;
    if (!names || !place) return null;
    const query = new URLSearchParams({
      ...names,
      api_key: apiKey,
      [person.domain ? 'domain' : 'company']: place,
    });
    const data = dataOf(await httpsGetJson(`${API}/email-finder?${query}`), `${LABEL} error`);
    const email = textOf(data.email);
    // A missing or non-numeric score counts as 0 and is rejected; 49 is too, while 87 gives
    // confidence 0.87.
    const score = Number(data.score) || 0;
    return email && score >= MIN_SCORE
      ? { email, confidence: Math.min(score, 100) / 100, source: 'hunter' }
      : null;
  },

  async verifyKey(apiKey) {
    const invalid = `Invalid ${LABEL} key`;
    const data = dataOf(await httpsGetJson(`${API}/account?api_key=${encodeURIComponent(apiKey)}`), invalid);
    const account = textOf(data.email);
    if (!account) throw new Error(invalid);
    const requests = objectOf(data.requests);
    // Falls back to `requests` itself when it has no `searches`; either count may stay undefined.
    const { used, available } = objectOf(requests.searches ?? requests) as Record<string, number | undefined>;
    return { ok: true, account, used, available };
  },
};

function dataOf(answer: Answer, otherwise: string): Answer {
  const error = firstError(answer, 'details', otherwise);
  // An answer without data was not written by Hunter itself but by something in between, such as a proxy, and
  // proves nothing.
  if (error || !answer.data) throw new Error(error ?? otherwise);
  return objectOf(answer.data);
}
