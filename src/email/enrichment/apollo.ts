// Apollo finds people by name and company, and shows their address where the user's plan allows it.

import {
  firstError,
  httpsGetJson,
  httpsPostJson,
  namesOf,
  objectOf,
  type Provider,
  textOf,
} from './provider.ts';

const API = 'https://api.apollo.io/api/v1';
const LABEL = 'Apollo';

export const apollo: Provider = {
  id: 'apollo',
  label: LABEL,

  async findEmail(person, apiKey) {
    const names = namesOf(person);
    const place = person.domain
      ? { domain: person.domain }
      : person.company && { organization_name: person.company };
    if (!names || !place) return null;
    const wanted = { ...names, reveal_personal_emails: false, ...place };
    const answer = await httpsPostJson(`${API}/people/match`, wanted, { 'x-api-key': apiKey });
    const error = textOf(answer.error) || firstError(answer, 'message', `${LABEL} error`);
    // An answer without a person was not written by Apollo itself but by something in between, such as a
    // proxy, and proves nothing.
    if (error || !('person' in answer)) throw new Error(error ?? `${LABEL} error`);
    const { email, email_status: status } = objectOf(answer.person);
    const address = textOf(email);
    // The text that Apollo returns for addresses that the user's plan does not include.
    if (!address || /email_not_unlocked/i.test(address)) return null;
    return { email: address, confidence: status === 'verified' ? 0.9 : 0.7, source: 'apollo' };
  },

  async verifyKey(apiKey) {
    const answer = await httpsGetJson(`${API}/auth/health`, { 'x-api-key': apiKey });
    const error = textOf(answer.error);
    if (error) throw new Error(error);
    if (answer.is_logged_in !== true) {
      throw new Error(`Invalid ${LABEL} key (or your plan does not include API access)`);
    }
    return { ok: true, account: `${LABEL} API key` };
  },
};
