/*
 * Checks the form for sending accounts and the suppression list. Plain tests cover how form values
 * become a footer, a stored account or a line of text. The others use a page that `open` leaves in
 * the "Sending accounts" dialog, where `type`, `press` and `answer` fill fields, use the footer
 * buttons and reply to questions. Since the page gets copies of the accounts, a test changes the
 * original array or an answer and lets the page read again. Many steps build on the form as the
 * step before left it, so their order matters.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { accountOf, footerOf, formOf } from '../../src/pages/main/mailboxes/form.ts';
import { secureAfter } from '../../src/pages/main/mailboxes/providers.ts';
import { attached } from '../../src/pages/main/mailboxes/removing.ts';
import type { ListedEmailAccount } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { mailbox, profile } from './emails.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

// Port 465 turns TLS on, 587 and 2525 turn it off, and any other port keeps the setting: 2526
// returns whatever it was given. A custom port must not undo the user's own choice.
test.each([
  ['465', false, true],
  ['587', true, false],
  ['2525', true, false],
  ['2526', true, true],
  ['2526', false, false],
])('port %s with TLS %s gets TLS %s', (port, before, after) => {
  expect(secureAfter(port, before)).toBe(after);
});

test('the footer of every e-mail always says how to unsubscribe', () => {
  // The spaces around the address and the line break after the signature are there to be trimmed.
  // Otherwise the joined footer would contain stray blanks or an empty line.
  const form = { ...formOf(), physicalAddress: ' Harbour 12 ', signatureText: 'Maya\n' };
  const unsubscribeLine =
    'If you\'d rather not hear from me, just reply "unsubscribe" and I won\'t email you again.';
  expect(footerOf(form)).toBe(`Maya\nHarbour 12\n${unsubscribeLine}`);
  // Without a signature the From name takes its place, so the footer still says who is writing.
  expect(footerOf({ ...form, fromName: 'Maya Lindt', signatureText: '' })).toMatch(
    /^Maya Lindt\nHarbour 12\n/,
  );
  // Wording of the user's own is kept in any of these languages and scripts. What the lines have
  // in common is a quoted word to reply with, in several styles of quotation marks.
  for (const own of [
    'Antworten Sie kurz mit "Abmelden", dann schreibe ich nicht mehr.',
    'Répondez « stop » et je ne vous écris plus.',
    'Yazmamı istemiyorsanız "iptal" diye yanıtlayın.',
    'Если письма не нужны, ответьте «отписаться».',
    'إذا كنت لا ترغب في رسائلي، أجب بكلمة «إلغاء».',
    'להסרה השיבו "הסר" ולא אכתוב שוב.',
    '今後メールが不要でしたら、「配信停止」とご返信ください。',
  ]) {
    expect(footerOf({ ...form, unsubscribeText: own })).toContain(own);
  }
  // The text mentions unsubscribing but asks for a click instead of a reply, so the standard line
  // has to be in the footer.
  expect(footerOf({ ...form, unsubscribeText: 'Click here to unsubscribe' })).toContain(unsubscribeLine);
  // An instruction to reply counts even without quotation marks. The `$` makes sure that the
  // standard line is not added after it.
  expect(footerOf({ ...form, unsubscribeText: 'Reply STOP and I stop.' })).toMatch(
    /\nReply STOP and I stop\.$/,
  );
});

test('empty fields are stored with the usual values', () => {
  // A cap of 0 is treated like an empty field and becomes 50, not the lowest allowed value.
  // Folders are read one per line, with blanks trimmed and empty lines dropped.
  const account = accountOf({ ...formOf(), smtpPort: '', dailyCap: '0', inboxFolders: ' INBOX \n\nArchive' });
  expect(account).toMatchObject({ smtpPort: 465, dailyCap: 50, inboxFolders: ['INBOX', 'Archive'] });
  // Other numbers are limited to the range from 1 to 500: -3 becomes 1 and 5000 becomes 500.
  expect(['-3', '5000'].map((dailyCap) => accountOf({ ...formOf(), dailyCap }).dailyCap)).toEqual([1, 500]);
  // Stored folders that are not valid JSON give an empty field instead of an exception, so the
  // account can still be opened and edited.
  expect(formOf(mailbox('a', { inbox_folders_json: 'no list' })).inboxFolders).toBe('');
});

test('the number of things that still use a mailbox is shown', () => {
  const campaigns = [
    { id: '1', name: '' },
    { id: '2', name: '' },
  ];
  // Each noun follows its own count, and a part with a count of zero is left out together with the
  // "and".
  expect(attached({ campaigns, draftCount: 1 })).toBe('2 campaigns and 1 unsent draft');
  expect(attached({ campaigns: [], draftCount: 2 })).toBe('2 unsent drafts');
});

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// Closing after each test gives the next one a fresh page. The plain tests above never set `main`,
// which the optional call allows for.
afterEach(() => main?.close());

/**
 * The caller keeps `accounts` and may add to it or change an entry later. An answer passed in
 * `answers` replaces the default, as the tests with Google sign-in do for its availability.
 */
async function open(accounts: ListedEmailAccount[], answers: Answers = {}) {
  main = await pages.open('main', {
    answers: {
      listEmailAccounts: () => ({ ok: true, accounts: structuredClone(accounts) }),
      googleEmailAvailability: { ok: true, enabled: false, reason: 'Google sign-in is not set up here.' },
      ...answers,
    },
  });
  await main.send('init', initial([profile]));
  await main.click('nav button::-p-text(Outreach)');
  await main.click('button::-p-text(Sending accounts)');
}

/**
 * Typing adds to what a field already holds. The tests use this to turn "secret" into "secret!"
 * and to alter a stored name by one character.
 */
const type = (field: string, text: string) => main.page.type(`#mailbox-${field}`, text);
/**
 * Limited to the footer of the dialog, so a button with the same words elsewhere on the page is
 * not pressed by mistake.
 */
const press = (text: string) => main.click(`#email-account-modal footer button::-p-text(${text})`);
const result = '#email-account-modal .result';
const answer = (text: string) => main.click(`.question button::-p-text(${text})`);

describe('a new mailbox', () => {
  test('is saved after it has sent a test e-mail with the values in the form', async () => {
    const accounts: ListedEmailAccount[] = [];
    await open(accounts, {
      verifyEmailAccount: { ok: false, error: 'The login was refused.' },
      // Adding the account here lets the list show it after saving, because the page's next read
      // goes through the same array.
      saveEmailAccount() {
        accounts.push(mailbox('maya'));
        return { ok: true, id: 'maya', verified: true };
      },
    });
    await main.reads('#email-account-modal h2', /Sending accounts/);
    await main.reads('#email-account-modal .notice h2', 'No sending accounts yet');
    await main.click('button::-p-text(Other mailbox)');
    // The form is checked in steps, and each press reports the next thing missing: server and
    // address first, then the From name, the postal address and finally the password.
    await press('Add account');
    await main.reads(result, 'From email, SMTP host and username are required.');

    // The provider fills in the server, and the username is taken from the address. Neither is
    // typed in this test, yet both are in the saved account.
    await main.page.select('#mailbox-provider', 'gmail');
    await type('fromEmail', 'maya@northwind.example');
    await press('Add account');
    await main.reads(result, 'A From name is required: it also signs your emails.');
    await type('fromName', 'Maya');
    await press('Add account');
    await main.reads(result, 'A physical mailing address is required by CAN-SPAM.');
    await main.page.keyboard.type('Harbour 12'); // the cursor is in the empty field
    await press('Add account');
    await main.reads(result, 'Enter the account password.');
    await type('password', 'secret');
    await press('Test sending connection');
    await main.reads(result, 'The login was refused.');

    main.answers.verifyEmailAccount = { ok: true };
    await press('Test sending connection');
    await main.reads(result, '✓ Sending connection works. Test inbox access separately.');
    // Changing the password makes the successful test above worthless. Adding the account must
    // test again, and as that test now fails, nothing may be saved.
    await type('password', '!');
    main.answers.verifyEmailAccount = { ok: false, error: 'The password is wrong.' };
    await press('Add account');
    await main.reads(result, 'The password is wrong.');
    expect(main.count('saveEmailAccount')).toBe(0);
    main.answers.verifyEmailAccount = { ok: true };
    await press('Add account');
    await main.reads('.toast', 'Email account saved & verified');
    // The password travels beside the account and not within it, so it can't end up among the
    // account's ordinary fields.
    const [{ account, password }] = await main.called('saveEmailAccount');
    expect(password).toBe('secret!');
    expect(account).toMatchObject({ smtpHost: 'smtp.gmail.com', username: 'maya@northwind.example' });
    expect(JSON.stringify(account)).not.toContain('secret');
    await main.reads('.mailbox-row', /maya@northwind\.example Verified ✓ Reply protection active 8 of 10/);
    // Everything is saved, so it closes without a question.
    await main.click('#email-account-modal .modal-close-btn');
    await main.page.waitForFunction(() => !document.querySelector('#email-account-modal'));
  });

  test('through Google waits for the browser, and ignores an answer that comes too late', async () => {
    // The promise is resolved by hand, which lets the test leave the form first and deliver the
    // reply afterwards.
    const { promise, resolve } = Promise.withResolvers<{ ok: true; connectionId: string; email: string }>();
    await open([], {
      googleEmailAvailability: { ok: true, enabled: true, reason: null },
      connectGoogleEmail: () => promise,
    });
    // `:enabled` makes the click wait until the page knows that Google sign-in is available.
    await main.click('button:enabled::-p-text(Continue with Google)');
    await main.reads(result, 'Complete the connection in your browser.');
    await main.click('button::-p-text(All sending accounts)');
    await main.click('button::-p-text(Other mailbox)');
    // This reply belongs to the form that was left. If it were still accepted, the address would
    // appear in the new form, which the test looks at in the Google tab.
    resolve({ ok: true, connectionId: 'g1', email: 'maya@northwind.example' });
    await main.click('[role=tab]::-p-text(Google)');
    expect(await main.value('#mailbox-fromEmail')).toBe('');

    main.answers.connectGoogleEmail = { ok: true, connectionId: 'g2', email: 'maya@northwind.example' };
    await main.click('.google button');
    await main.reads(result, 'Google connected. Save your sender details to finish.');
    await type('fromName', 'Maya');
    await type('physicalAddress', 'Harbour 12');
    // When the user switches between Google and a password, the new way must be tested.
    main.answers.connectGoogleEmail = () => new Promise(() => {});
    // Connecting starts again although g2 is already there, and this time the reply never comes.
    // Switching to the password tab has to work even so.
    await main.click('.google button');
    await main.reads(result, 'Complete the connection in your browser.');
    await main.click('[role=tab]::-p-text(Password)');
    await main.page.select('#mailbox-provider', 'gmail');
    await type('password', 'secret');
    await press('Add account');
    // The test of the password login must take place, because the earlier Google connection says
    // nothing about it.
    await main.called('verifyEmailAccount');
    await main.click('[role=tab]::-p-text(Google)');
    // Going back to Google does not bring g2 back: the user has to connect again before the
    // account can be added.
    await press('Add account');
    await main.reads(result, 'Connect Google first.');
    main.answers.connectGoogleEmail = { ok: true, connectionId: 'g3', email: 'maya@northwind.example' };
    await main.click('.google button');
    await main.reads(result, 'Google connected. Save your sender details to finish.');
    main.answers.saveEmailAccount = { ok: false, error: 'Google connection expired. Connect again.' };
    await press('Add account');
    await main.reads(result, 'Google connection expired. Connect again.');
    // The refused save carried g3, the newest connection, and not one of the earlier ones.
    const [{ account }] = await main.called('saveEmailAccount');
    expect(account).toMatchObject({ googleConnectionId: 'g3', fromEmail: 'maya@northwind.example' });
    // A failed save uses up the connection, so a second press asks for a new one instead of
    // sending g3 again.
    await press('Add account');
    await main.reads(result, 'Connect Google first.');
  });
});

describe('a mailbox that is deleted', () => {
  const usage = { ok: true as const, campaigns: [{ id: 'c', name: '' }], draftCount: 0 };
  // Opens the first mailbox and asks for its deletion. After a cancelled question the form is
  // still open, so the tests then press "Delete" directly.
  const remove = async () => {
    await main.click('.mailbox-row');
    await press('Delete');
  };

  test('can leave its e-mails to another one', async () => {
    // The second account is the one that can take over the campaign, and the question refers to it
    // by its label "Work".
    await open([mailbox('a'), mailbox('b', { label: 'Work' })], {
      emailAccountUsage: usage,
      deleteEmailAccount: { ok: true, reassigned: true },
    });
    await remove();
    await main.reads('.question p', /^1 campaign still send from this mailbox\. Move them to "Work"\?/);
    await answer('Cancel');
    // The old question has to be gone before "Delete" is pressed again, or the next answer could
    // hit the wrong one.
    await main.gone('.question');
    await press('Delete');
    // Removing without moving leaves e-mails with no sender, so it takes a second confirmation.
    // Cancelling that one must not delete anything either.
    await answer('Remove only');
    await main.reads('.question p', 'Remove it and leave those emails without a sender?');
    await answer('Cancel');
    expect(main.count('deleteEmailAccount')).toBe(0);
    await press('Delete');
    await answer('Move and remove');
    // `reassignTo` names the mailbox that takes over. This is the first deletion sent, after two
    // rounds that were cancelled.
    expect(await main.called('deleteEmailAccount')).toEqual([
      { accountId: 'a', force: true, reassignTo: 'b' },
    ]);
    await main.reads('.toast', 'Account removed and its emails moved.');
  });

  test('stays if it is unknown what uses it', async () => {
    await open([mailbox('a')], {
      emailAccountUsage: { ok: false, error: 'The database is locked.', campaigns: [], draftCount: 0 },
    });
    await remove();
    await main.reads(result, 'The database is locked.');
    // Now the usage can be read but the accounts can't, so there is no telling where the campaign
    // could move. Either failure alone has to stop the deletion before any call.
    Object.assign(main.answers, { emailAccountUsage: usage, listEmailAccounts: { ok: false, accounts: [] } });
    await press('Delete');
    await main.reads(result, 'Your sending accounts could not be read.');
    expect(main.count('deleteEmailAccount')).toBe(0);
  });
});

test('a user who connects the inbox of a mailbox later sees what is missing', async () => {
  // The account can already send but has no IMAP host and its inbox is switched off, which is
  // allowed until reply protection is enabled.
  await open([mailbox('a', { imap_host: null, inbox_enabled: 0, inbox_status: 'disconnected' })], {
    saveEmailAccount: { ok: true, id: 'a', verified: true },
  });
  await main.click('.mailbox-row');
  await main.click('label::-p-text(Enable reply protection)');
  await press('Save changes');
  await main.reads(result, 'Add an IMAP host to connect the inbox.');
  await type('imapHost', 'imap.northwind.example');
  await press('Save changes');
  // Takes the first save that was sent. It already contains the host, so the attempt without one
  // was stopped in the form.
  const [{ account }] = await main.called('saveEmailAccount');
  expect(account).toMatchObject({ inboxEnabled: true, imapHost: 'imap.northwind.example' });
});

test('typed text is kept when the state of the inbox changes, and not discarded without a question', async () => {
  const accounts = [mailbox('a')];
  await open(accounts);
  await main.click('.mailbox-row');
  await type('fromName', '!');
  // The stored account changes while the form holds an unsaved "!", and the event makes the page
  // read it. The health notice must update without the name being reset.
  Object.assign(accounts[0], { inbox_status: 'error', inbox_error: 'Login refused' });
  await main.send('email-inbox-status', null);
  await main.reads('.inbox-health p', /Inbox needs attentionLogin refused/);
  expect(await main.value('#mailbox-fromName')).toBe('Maya Lindt!');
  await main.page.keyboard.press('Escape');
  // The close button can still be used after Escape, so that key did not throw the changes away.
  await main.click('#email-account-modal .modal-close-btn');
  await main.reads('.question p', 'Discard your unsaved changes?');
});

test('addresses are added to the suppression list and removed from it', async () => {
  const entries = [{ email: 'old@example.org', reason: 'bounced' }] as never[];
  await open([], {
    // This answer hands out the array itself, so entries added further down appear at the next
    // read.
    listEmailSuppression: () => ({ ok: true, entries }),
    addEmailSuppression: ({ email }: { email: string }) =>
      email === 'root@localhost' ? { ok: false, code: 'invalid' } : { ok: true },
  });
  await main.click('#email-account-modal .modal-close-btn');
  await main.click('button::-p-text(Suppression list)');
  await main.reads('.suppression tbody tr', /^old@example\.org\s*bounced\s*—\s*Remove$/);
  const field = '.suppression textarea';
  // A bare domain is no address. The text stays in the field, so the test can put "Ada@" in front
  // of it and send the result.
  await main.page.type(field, 'northwind.example');
  await main.page.keyboard.press('Enter');
  await main.reads('#email-suppression-report', 'Enter a valid email address.');
  await main.page.focus(field);
  await main.page.keyboard.press('Home');
  await main.page.keyboard.type('Ada@');
  await main.page.keyboard.press('Enter');
  expect(await main.called('addEmailSuppression')).toEqual([{ email: 'Ada@northwind.example' }]);
  // Waits until the accepted address has left the field, or the next text would be mixed with it.
  // The selector is passed as an argument because the function runs in the page and can't see the
  // test's variables.
  await main.page.waitForFunction(
    (place) => !(document.querySelector(place) as HTMLInputElement).value,
    {},
    field,
  );

  // Addresses that are only typed are not on the list yet.
  await main.page.type(
    field,
    'Bea Ott <bea＠example.org>、root@localhost، \u200ecem@example.org\u200f; Dora',
  );
  await main.click('#email-suppression-modal .modal-close-btn');
  await main.reads('.question p', 'What you typed is not on the list yet. Close without adding it?');
  // Escape dismisses the question and keeps the dialog with its text, so the same input can be
  // added now.
  await main.page.keyboard.press('Escape');
  await main.click('#email-suppression-add');
  const added = await main.called('addEmailSuppression', 4);
  // The first call was Ada's, so it is cut off. The display name, the full-width @ and the
  // invisible direction marks are gone, and the Japanese and Arabic commas separate addresses just
  // as the semicolon does. "Dora" causes no call.
  expect(added.map(({ email }) => email).slice(1)).toEqual([
    'bea@example.org',
    'root@localhost',
    'cem@example.org',
  ]);
  // What could not be added stays for correction: first the text without an address, then the
  // address that was refused. The two accepted ones are removed.
  await main.page.waitForFunction(
    (place) => (document.querySelector(place) as HTMLInputElement).value === 'Dora\nroot@localhost',
    {},
    field,
  );

  await main.click('.suppression td button');
  await main.reads('.question p', /^Remove old@example\.org from this list\?/);
  expect(main.count('removeEmailSuppression')).toBe(0);
  // Added while the question is open, so they show up once the removal makes the page read again.
  // The old entry stays in the array, which gives 1 + 501 = 502.
  entries.push(...Array.from({ length: 501 }, (_, i) => ({ email: `${i}@example.org` }) as never));
  await main.click('.question .danger');
  expect(await main.called('removeEmailSuppression')).toEqual([{ email: 'old@example.org' }]);

  // Of a long list, only a part is drawn at first. An address is searched for in all of it.
  await main.click('.suppression button::-p-text(Show more (500 of 502))');
  // The numbers run from 0 to 500, so the last row proves that the whole list is drawn.
  await main.reads('.suppression tbody tr:last-child', /^500@example\.org/);
  // The search ignores case. The match has no stored reason and is shown as "manual", and the
  // pattern covers the whole table body, so no other row may remain.
  await main.page.type('.suppression [type=search]', '499@Example');
  await main.reads('.suppression tbody', /^499@example\.org\s*manual\s*—\s*Remove$/);
});
