/*
 * Runs the request handlers for the do-not-contact list against a temporary database: adding,
 * listing and removing addresses. suppressionRequests returns the handlers by name, and the tests
 * call them as the app would. Where an answer alone proves too little, the tests read the database
 * afterwards. The fake store supplies just the LinkedIn list, which is kept apart from the one for
 * e-mail.
 */
import { expect, test } from 'vitest';
import { suppressionRequests } from '../../../src/email/review/never-written.ts';
import { campaignIn, temporaryEmails } from '../store/temporary.ts';

/** Bo has a profile on the do-not-contact list for LinkedIn. */
const store = {
  loadDefaults: () => ({
    linkedinSuppression: [{ slug: 'bo', url: 'https://www.linkedin.com/in/bo/', name: 'Bo', addedAt: '' }],
  }),
};

test.each([
  [' Ada@Acme.example ', true],
  ['@acme.example', false],
  ['ada@', false],
])('%j can be added to the suppression list: %j', async (email, isListed) => {
  const db = temporaryEmails();
  const add = suppressionRequests({ emit() {}, store }, db)['email-add-suppression'];
  expect(await add?.({ email }, { via: 'app' })).toMatchObject({ ok: isListed });
  expect(db.listSuppression().map((entry) => entry.email)).toEqual(isListed ? ['ada@acme.example'] : []);
});

test('a long list has every address, so that each can be removed', async () => {
  const db = temporaryEmails();
  // Counting from 0 to 500 inclusive makes 501 addresses. The newest comes first in the answer, so
  // the one added first is last, and an answer cut at 500 would lose it.
  for (let i = 0; i <= 500; i++) db.addSuppression({ email: `${i}@acme.example`, reason: 'unsubscribed' });
  const list = suppressionRequests({ emit() {}, store }, db)['email-list-suppression'];
  const answer = await list?.(undefined, { via: 'app' });
  expect(answer?.entries?.at(-1)).toMatchObject({ email: '0@acme.example' });
});

test('e-mails planned for a suppressed address are not sent, not even when it is removed from the list', async () => {
  const db = temporaryEmails();
  const { draft } = campaignIn(db);
  const { id } = draft('ada@acme.example');
  db.setSchedule(id, '2026-03-02T10:00:00.000Z');
  const other = draft('bo@acme.example');
  const told: string[] = [];
  const requests = suppressionRequests({ emit: (event) => told.push(event), store }, db);
  await requests['email-add-suppression']?.({ email: 'ADA@acme.example' }, { via: 'app' });
  await requests['email-remove-suppression']?.({ email: 'ada@acme.example' }, { via: 'app' });
  expect(db.dueScheduled('2099')).toEqual([]);
  expect([db.getMessage(id)?.status, db.getMessage(other.id)?.status]).toEqual([
    'cancelled',
    'pending_review',
  ]);
  expect(told).toEqual(['outreach-email-updated', 'calendar-updated']);
});

test('a person who is removed from the list may still be on the one for LinkedIn', async () => {
  const db = temporaryEmails();
  const { campaignId } = campaignIn(db);
  const person = (name: string, rowIndex: number) => ({
    rowIndex,
    contactEmail: `${name}@acme.example`,
    linkedinUrl: `https://linkedin.com/in/${name}`,
  });
  db.insertListRows(campaignId, 'a', ['bo', 'cy'].map(person));
  const remove = suppressionRequests({ emit() {}, store }, db)['email-remove-suppression'];
  const answers = ['Bo@acme.example', 'cy@acme.example'].map((email) => remove?.({ email }, { via: 'app' }));
  // Bo's row has the profile without 'www' and the LinkedIn list has it with 'www', so comparing
  // whole URLs would miss him.
  expect(await Promise.all(answers)).toEqual([
    { ok: true, isOnLinkedinList: true },
    { ok: true, isOnLinkedinList: false },
  ]);
});
