import { expect, test } from 'vitest';
import { suppressionRequests } from '../../../src/email/review/never-written.ts';
import { temporaryEmails } from '../store/temporary.ts';

test.each([
  [' Ada@Acme.example ', true],
  ['@acme.example', false],
  ['ada@', false],
])('%j never gets an e-mail: %j', async (email, isListed) => {
  const db = temporaryEmails();
  const add = suppressionRequests(db)['email-add-suppression'];
  expect(await add?.({ email }, { via: 'app' })).toMatchObject({ ok: isListed });
  expect(db.listSuppression().map((entry) => entry.email)).toEqual(isListed ? ['ada@acme.example'] : []);
});
