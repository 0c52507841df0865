/*
 * Checks how the e-mail store recognises people and addresses, and the smaller records it keeps:
 * evaluations, suppressions, counters, cached searches and the list of changes for an external
 * copy. Each test opens its own store, so no rows are shared. Where time matters, it is set before
 * the write, because the rows take their timestamps from it.
 */
import { expect, test } from 'vitest';
import { isFreeMailDomain, normDomain, normEmail } from '../../../src/email/store/store.ts';
import { at, campaignIn, temporaryEmails } from './temporary.ts';

test('a person is recognised by their address, and known facts are kept', () => {
  const store = temporaryEmails();
  const id = store.upsertProspect({
    email: ' Bo@Pots.example',
    icpScore: 80,
    domain: 'https://www.Pots.example/x',
  });
  // The address differs only in case and a leading space, so the first id comes back and 'other'
  // is ignored. The null score must not erase the 80 stored before, while the new name is added.
  expect(store.upsertProspect({ email: 'bo@pots.EXAMPLE', id: 'other', name: 'Bo', icpScore: null })).toBe(
    id,
  );
  const [person] = store.listChangedSince('prospects');
  expect(person).toMatchObject({
    id,
    email: 'bo@pots.example',
    name: 'Bo',
    icp_score: 80,
    domain: 'pots.example',
  });
  // Without an address there is nothing to recognise a person by, so equal input creates two
  // people.
  const unknown = [0, 1].map(() => store.upsertProspect({ company: 'Pots', email: '' }));
  expect(new Set(unknown).size).toBe(2);
  // A known id comes first: the address is added to that row, which is also why it is refused to
  // another person below.
  expect(store.upsertProspect({ id: unknown[0], email: 'cy@pots.example' })).toBe(unknown[0]);

  const refused = (prospect: string, address: unknown) => store.updateProspectEmail(prospect, address);
  for (const wrong of ['bo@pots', 'bo pots@a.example', '', null, '@pots.example', 'bo@pots.e']) {
    expect(refused(id, wrong)).toEqual({
      ok: false,
      error: 'That does not look like a valid email address.',
    });
  }
  expect(refused(id, 'CY@pots.example')).toEqual({
    ok: false,
    error: 'cy@pots.example already belongs to another prospect in your queue.',
  });
  // The address is valid and free here, so only the unknown id can be the reason.
  expect(refused('none', 'new@pots.example')).toEqual({ ok: false, error: 'Prospect not found.' });
});

test('research about a person is found with any spelling of the key', () => {
  const store = temporaryEmails();
  store.markEvaluated('a', 'domain:pots.example', 'low_score', 20);
  store.markEvaluated('a', 'Domain:Pots.example', 'queued');
  expect(store.wasEvaluated('a', 'domain:pots.example')).toBe('queued');
  expect(store.wasEvaluated('b', 'domain:pots.example')).toBeNull();
});

test('an address that is suppressed again keeps its history', () => {
  const store = temporaryEmails();
  at('2026-03-01T10:00:00.000Z');
  store.addSuppression({ email: 'Bo@pots.example', domain: 'pots.example', reason: 'bounced' });
  at('2026-03-02T10:00:00.000Z');
  // The new reason replaces the old one, but the first date stays, and so does the domain that
  // this call leaves out.
  store.addSuppression({ email: 'bo@pots.example', reason: 'manual' });
  store.addSuppression({ email: 'cy@pots.example', reason: 'manual' });
  expect(store.listSuppression()).toMatchObject([
    { email: 'cy@pots.example' },
    { domain: 'pots.example', reason: 'manual', created_at: '2026-03-01T10:00:00.000Z' },
  ]);
  // The cast gets past the type checker, so that the constraint in the database itself has to
  // reject the reason.
  expect(() => store.addSuppression({ email: 'x@y.zz', reason: 'tired' as 'manual' })).toThrow('CHECK');
});

test('addresses and domains are normalised', () => {
  expect([normEmail(null), normEmail(' Bo@Pots.Example\n')]).toEqual(['', 'bo@pots.example']);
  expect(normEmail('Info@Töpferei.example')).toBe('info@xn--tpferei-90a.example');
  expect(normDomain(' HTTPS://www.Pots.example/a/b ')).toBe('pots.example');
  expect(normDomain('www.www.pots.example')).toBe('www.pots.example');
  expect(['http://www.GMAIL.com/', 'web.de', 'yahoo.co.uk'].every(isFreeMailDomain)).toBe(true);
  expect(['pots.example', 'live.acme.com', ''].some(isFreeMailDomain)).toBe(false);
});

test('counters are reset every day, and count only what they are asked for', () => {
  const store = temporaryEmails();
  const { campaignId, draft } = campaignIn(store);
  // These are local times, and month 2 is March. The second time is two minutes later, just past
  // local midnight.
  at(new Date(2026, 2, 1, 23, 59));
  store.bumpDaily('a', { drafted: 1, discovered: 1 });
  store.bumpDaily('a', { drafted: 1, pages: 2 });
  store.bumpAccountSent('box');
  store.bumpEnrichment('finder');
  draft('bo@pots.example');
  draft('bo@pots.example', { sequenceStep: 1 });
  const today = () => [
    store.getDaily('a').drafted,
    store.getDaily('a').pages_visited,
    store.draftedToday('a', campaignId),
    store.accountSentToday('box'),
    store.enrichmentCallsToday('finder'),
  ];
  // A follow-up does not count as a new person.
  expect(today()).toEqual([2, 2, 1, 1, 1]);
  at(new Date(2026, 2, 2, 0, 1));
  expect(today()).toEqual([0, 0, 0, 0, 0]);
});

test('search results are cached as long as the reader wants, including empty ones', () => {
  const store = temporaryEmails();
  at('2026-03-01T00:00:00.000Z');
  store.cacheSet('site', '');
  at('2026-03-01T07:00:00.000Z');
  // The entry is 7 hours old: too old for 0.25 days (6 hours), but not for one day. An empty
  // string is a stored result, null means none.
  expect([store.cacheGet('site', 0.25), store.cacheGet('site', 1), store.cacheGet('none', 1)]).toEqual([
    null,
    '',
    null,
  ]);
});

test('an external copy gets each change once, including deletions', () => {
  const store = temporaryEmails();
  at('2026-03-01T10:00:00.000Z');
  const ids = Array.from({ length: 5 }, () => store.upsertProspect({ company: 'Pots' })).sort();
  // A deleted row stays in the table and must still be listed, or the copy would never learn of
  // the deletion.
  store.getDb().run(`UPDATE prospects SET deleted_at = updated_at WHERE id = ?`, ids[0]);
  const seen: string[] = [];
  let last: { updated_at: string; id: string } | undefined;
  for (;;) {
    // Five rows with the same time come as pages of 2, 2 and 1. The time alone could not tell
    // where a page ended, so the id is passed too.
    const page = store.listChangedSince('prospects', last?.updated_at, last?.id, 2);
    seen.push(...page.map(({ id }) => id));
    last = page.at(-1) ?? last;
    if (page.length < 2) break;
  }
  expect(seen).toEqual(ids);
  at('2026-03-02T10:00:00.000Z');
  store.upsertProspect({ id: ids[3], name: 'Bo' });
  expect(store.listChangedSince('prospects', last?.updated_at, last?.id)).toMatchObject([{ id: ids[3] }]);
  expect(() => store.listChangedSince('campaigns' as 'messages')).toThrow('Not a syncable table: campaigns');
  store.setSyncMeta('cursor', 'a');
  store.setSyncMeta('cursor', 'b');
  expect([store.getSyncMeta('cursor'), store.getSyncMeta('none')]).toEqual(['b', null]);
});
