/*
 * Sends messages and invitations on a double of LinkedIn and checks both what arrives there and
 * what the application counts. Drafts are put in the store before or during the run, then approved
 * and sent through the queue, or opened in the browser for the user to finish. The second test
 * lets the site show a warning, which must stop the sending until the user resumes it.
 */
import { expect, test, vi } from 'vitest';
import { messageIn, sendAll, startMessages } from './messages.ts';

/**
 * A line holds the slug, the name, the degree of connection and, for some, how Connect is offered.
 * Otto can be invited; Rik, marked none, cannot, which the first test uses for its refusal.
 */
const PEOPLE = `
maya: Maya Brandt, 1st | Founder at Northwind
pia: Pia Lindqvist, 1st | Freelance illustrator
otto: Otto Brenner, 2nd, menu | Head of Finance
rik: Rik Maas, 3rd, none | Sells bikes`;

test('a message and an invitation are sent on LinkedIn, from the queue or by hand, and are counted', async () => {
  const { start, logIn, draft, linkedin, connect } = await startMessages();
  linkedin.introduce(PEOPLE);
  const agentId = 'linkedin';
  const text = 'Nine years of invoices, Maya. Which month was the worst?';
  const note = 'Your payment run is on Thursdays. Whoever writes to you on a Friday waits, I suppose?';
  const toMaya = draft(agentId, 'maya', text);
  const toOtto = draft(agentId, 'otto', note, 'connection_request');
  // Left out of the approval below, so the queue does not touch it and it remains for sending by
  // hand.
  const toPia = draft(agentId, 'pia', 'Who frames a bank statement?');
  const { signIn, ask } = await start();
  await signIn();
  await logIn();
  await ask('approveOutreach', { agentId, messageIds: [toMaya, toOtto] });
  await sendAll(ask, agentId, [toMaya, toOtto]);
  expect(await messageIn(ask, toMaya, 'sent')).toMatchObject({ finalSentText: text, lastError: null });
  expect(await messageIn(ask, toOtto, 'sent')).toMatchObject({ finalSentText: note, lastError: null });
  expect(linkedin.letters.all).toMatchObject([{ from: 'ada', to: 'maya', text }]);
  expect(linkedin.invitations).toEqual([{ from: 'ada', to: 'otto', note }]);

  const open = () => ask('openProspectInBrowser', { agentId, messageId: toPia, target: 'dm' });
  await vi.waitFor(
    async () => expect(await open()).toEqual({ ok: true, mode: 'direct_message', ready: true }),
    { timeout: 280_000 },
  );
  const browser = await connect();
  const page = (await browser.pages()).find((one) => one.url().includes('/in/pia'));
  // The form is open but empty: the application brings the user to the right place and does not
  // type the draft.
  expect(await page?.$eval('.msg-form__contenteditable', ({ textContent }) => textContent)).toBe('');
  await browser.disconnect();
  // Nothing was sent on the site, so the user's word is what makes this message count.
  await ask('markOutreachSent', { agentId, messageId: toPia });

  const invite = (messageId: number) => ask('openProspectInBrowser', { agentId, messageId, target: 'dm' });
  const toBea = draft(agentId, 'bea', 'Who writes the reminders?', 'connection_request');
  expect(await invite(toBea)).toEqual({ ok: true, mode: 'connection_request', ready: true });
  expect(await invite(draft(agentId, 'rik', 'Hello.', 'connection_request'))).toEqual({
    ok: false,
    error: 'Connect is unavailable or an invitation is already pending',
  });
  // The three sends are those to Maya and Otto and the one to Pia marked by hand. Only Otto's is
  // an invitation: opening the page for Bea without marking it as sent adds nothing, nor does the
  // refusal for Rik.
  const safety = await ask('getLinkedInSafety', { agentId });
  expect(safety).toMatchObject({ ok: true, sendsToday: 3, invitationsToday: 1 });
});

test('a warning of LinkedIn after one message stops the others until the user has checked it', async () => {
  const { start, logIn, draft, linkedin } = await startMessages();
  linkedin.introduce(PEOPLE);
  const agentId = 'linkedin';
  const ids = ['maya', 'pia'].map((slug) => draft(agentId, slug, `Hello ${slug}, how are the invoices?`));
  linkedin.trouble.notice = 'We noticed some unusual activity.';
  const { signIn, ask } = await start();
  await signIn();
  await logIn();
  await ask('approveOutreach', { agentId, messageIds: ids });
  await ask('sendOutreachAll', { agentId });
  const status = () => ask('getLinkedInSafety', { agentId });
  const pausedReason = 'LinkedIn safety stop: unusual activity';
  await vi.waitFor(async () => expect(await status()).toMatchObject({ pausedReason }), { timeout: 280_000 });
  // Both messages must be approved after the stop, so neither is lost or taken for sent. Once the
  // stop is lifted, each arrives exactly once.
  for (const id of ids) await messageIn(ask, id, 'approved');
  // The warning has to go before the resume, or the next send would run into it again.
  linkedin.trouble = {};
  expect(await ask('resumeLinkedInSafety', { agentId })).toMatchObject({ ok: true, pausedReason: null });
  await sendAll(ask, agentId, ids);
  expect(linkedin.letters.all.map(({ to }) => to).sort()).toEqual(['maya', 'pia']);
});
