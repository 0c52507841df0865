/*
 * Checks how drafted messages reach people and what stops them. The first test sends one message
 * through the queue and types another by hand in the agents' browser, for three platforms. The
 * second puts five messages in line, takes back four of them while the first is being sent, and
 * reads the reasons from the progress events. Both build on `startMessages`, store the drafts
 * before the start, and log in once the application runs.
 */
import { expect, test, vi } from 'vitest';
import type { OutreachSendProgress, Tarvo } from '../../src/shared/shared.ts';
import { messageIn, startMessages, type Writer } from './messages.ts';

test.each<Writer>(['x', 'reddit', 'instagram'])(
  'a drafted message on %s is edited, approved and sent, from the queue or by hand',
  async (agentId) => {
    const { start, logIn, draft, letters, connect } = await startMessages();
    const [toMila, toOtto] = [draft(agentId, 'mila', 'Hello Mila.'), draft(agentId, 'otto', 'Hello Otto.')];
    // "mila" on X is another person.
    if (agentId === 'reddit') draft('x', 'mila', 'Hello.');
    const { signIn, ask, output } = await start();
    await signIn();
    await logIn();

    const text = 'How do you chase unpaid invoices today?\n\nAsking for a friend.';
    await ask('updateOutreachDraft', { agentId, messageId: toMila, draft: text });
    expect(await ask('approveOutreach', { agentId, messageId: toMila })).toMatchObject({ ok: true });
    // Otto's draft is not approved, so one message is queued and his stays for the part by hand.
    expect(await ask('sendOutreachAll', { agentId })).toEqual({ ok: true, queued: 1 });
    expect(await messageIn(ask, toMila, 'sent')).toMatchObject({ finalSentText: text, lastError: null });
    expect(letters[agentId].all).toMatchObject([{ from: 'ada', to: 'mila', text }]);

    const open = () => ask('openProspectInBrowser', { agentId, messageId: toOtto, target: 'dm' });
    await vi.waitFor(async () => expect(await open()).toEqual({ ok: true }), { timeout: 280_000 });
    const browser = await connect();
    const pages = await browser.pages();
    const page = pages.find((one) => /\/i\/chat\/|chat\.reddit|\/otto\//.test(one.url()));
    // `>>>` also searches inside shadow roots. The textarea named `q` is excluded, so that the
    // text does not end up in the wrong field.
    await page?.locator('>>> :is(textarea:not([name="q"]), [data-lexical-editor])').click();
    await page?.keyboard.type('Hello Otto, how are you?');
    await page?.keyboard.press('Enter');
    await browser.disconnect();
    await vi.waitFor(() => expect(letters[agentId].to('otto')).toEqual(['Hello Otto, how are you?']));
    // On Reddit the message is marked by hand, and the stored text stays the draft, `Hello Otto.`.
    // On the other two it becomes sent without this call and carries the text that was typed.
    if (agentId === 'reddit') await ask('markOutreachSent', { agentId, messageId: toOtto });
    const sent = await messageIn(ask, toOtto, 'sent');
    expect(sent.finalSentText).toBe(agentId === 'reddit' ? 'Hello Otto.' : 'Hello Otto, how are you?');
    expect(output()).not.toContain('Error');
  },
);

test('decisions of the user while messages are being sent stop the affected ones, and the reason is shown', async () => {
  const { start, logIn, draft, letters, x } = await startMessages();
  const people = ['mila', 'otto', 'pia', 'rik'];
  const [mila, otto, pia, rik] = people.map((person) => draft('x', person, `Hello ${person}.`));
  const sam = draft('reddit', 'sam', 'Hello Sam.');
  const { signIn, ask, page } = await start();
  await signIn();
  await logIn();
  // The listener is in place before anything is sent, so that no progress is missed. The events
  // are collected in the page, as the callback runs there.
  await page.evaluate(() => {
    const { tarvo, told = [] } = globalThis as unknown as { tarvo: Tarvo; told?: OutreachSendProgress[] };
    Object.assign(globalThis, { told });
    tarvo.onOutreachSendProgress((progress) => told.push(progress));
  });

  // Slower answers keep Mila's message under way while the calls below change the ones behind it.
  x.thinks = 1500;
  await ask('approveOutreach', { agentId: 'x', messageIds: [mila, otto, pia] });
  await ask('sendOutreachAll', { agentId: 'x' });
  for (const [agentId, messageId] of [['x', rik] as const, ['reddit', sam] as const]) {
    await ask('sendOutreachNow', { agentId, messageId });
  }
  await ask('addXSuppression', { input: '@otto' });
  await ask('updateOutreachDraft', { agentId: 'x', messageId: pia, draft: 'Dear Pia.' });
  await ask('skipOutreachMessage', { agentId: 'x', messageId: rik });
  await ask('skipOutreachMessage', { agentId: 'reddit', messageId: sam });

  const told = () => page.evaluate(() => (globalThis as unknown as { told: OutreachSendProgress[] }).told);
  await vi.waitFor(async () => expect((await told()).at(-1)?.phase).toBe('idle'), { timeout: 280_000 });
  const ends = (await told()).filter(({ phase }) => phase === 'sent' || phase === 'failed');
  // An event without an error reads as `sent`.
  expect(ends.map(({ handle, error = 'sent' }) => `${handle}: ${error}`)).toEqual([
    'mila: sent',
    // Agents take turns.
    'sam: Draft is already skipped',
    'otto: On your X do-not-contact list',
    'pia: Draft changed after approval. Review and approve it again.',
    'rik: Draft is already skipped',
  ]);
  expect([...letters.x.all, ...letters.reddit.all].map(({ to }) => to)).toEqual(['mila']);
});
