/*
 * Tests messages that the user pastes and sends personally in a conversation the app has opened.
 * `byHand` replaces the messenger's `openComposer` with one whose `watch` returns whatever `send`
 * has stored, so a test decides when the user "sends". While a conversation is open the engine is
 * not idle, which `isHeld` reads. The tests follow this hold from opening to release, along with
 * the clipboard and the stored status.
 */
import { expect, test, vi } from 'vitest';
import type { SendOutcome } from '../../src/engine/engine.ts';
import { messagingOf, writer } from './setup.ts';

// A pause of 30 seconds takes 30 milliseconds this way. The inner `setTimeout` is the global one
// and not the mocked export, so the function does not call itself.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // Pauses take only a thousandth of the time.
  setTimeout: (ms = 0, value?: unknown) => new Promise((done) => setTimeout(done, ms / 1000, value)),
}));

function byHand() {
  const setup = messagingOf([writer(), writer('b')]);
  // Undefined means that the user has not sent anything yet. `watch` reads the variable when it is
  // called, so a later `send` is seen by the next call.
  let sent: SendOutcome | undefined;
  setup.messenger.openComposer = async () => ({ hint: 'Paste it.', watch: async () => sent });
  return {
    ...setup,
    open: (messageId: number) =>
      setup.ask('open-prospect-in-browser', { agentId: 'a', messageId, target: 'dm' }),
    send(finalText: string) {
      sent = { finalText, conversationUrl: 'https://x.com/i/chat/1' };
    },
    isHeld: () => !setup.engine.isIdle(),
  };
}

test('a message that the user pastes and sends is recorded with the sent text', async () => {
  const { open, send, draft, copied, outreach, recordFeedback, isHeld } = byHand();
  const [mila] = draft(['mila']);
  expect(await open(mila)).toEqual({ ok: true });
  expect(copied).toEqual(['Hello mila.']);
  expect(isHeld()).toBe(true);
  send('Dear Mila.');
  // The sending is noticed in the background, after `open` has long answered, so the release has
  // to be awaited.
  await vi.waitFor(() => expect(isHeld()).toBe(false));
  expect(outreach.getMessage(mila)).toMatchObject({ status: 'sent', final_sent_text: 'Dear Mila.' });
  // 'Dear Mila.' differs from the draft 'Hello mila.', so the feedback counts as an edit.
  expect(recordFeedback).toHaveBeenCalledWith('a', expect.objectContaining({ action: 'edited' }));
});

test('a person to whom another agent has written gets a second message only by hand', async () => {
  const { ask, open, draft, outreach } = byHand();
  const [mila] = draft(['mila']);
  // Agent 'b' has already written to the same person, which blocks the automatic way but not the
  // one by hand.
  outreach.setStatus(draft(['mila'], { agentId: 'b' })[0], 'sent');
  expect(await ask('outreach-send-now', { agentId: 'a', messageId: mila })).toEqual({
    ok: false,
    error: 'Another of your agents has already written to @mila.',
  });
  expect(await open(mila)).toEqual({ ok: true });
});

test('two clicks open one conversation', async () => {
  const { open, draft, copied } = byHand();
  const [mila] = draft(['mila']);
  // Both calls begin before either has finished. Each is answered with success, but the text is
  // copied only once.
  expect(await Promise.all([open(mila), open(mila)])).toEqual([{ ok: true }, { ok: true }]);
  expect(copied).toEqual(['Hello mila.']);
});

test('changing other drafts does not close the conversation, while finishing its own draft or sending does', async () => {
  const { open, ask, draft, isHeld, progress, status } = byHand();
  const [mila, otto, pia] = draft(['mila', 'otto', 'pia']);
  await open(mila);
  // `otto` is not the draft on the open page, so skipping it must leave the hold in place.
  await ask('outreach-skip', { agentId: 'a', messageId: otto });
  expect(isHeld()).toBe(true);
  await ask('outreach-mark-sent', { agentId: 'a', messageId: mila });
  await vi.waitFor(() => expect(isHeld()).toBe(false));
  await open(pia);
  // `pia` is still open by hand when the order to send it arrives. It goes out all the same, so
  // the hold does not block its own draft.
  await ask('outreach-send-now', { agentId: 'a', messageId: pia });
  expect(await progress()).toEqual(['pia sent']);
  expect(status(pia)).toBe('sent');
});

test('a conversation cannot be opened on a page in which a message is being typed', async () => {
  const { open, ask, draft, site, messenger, progress } = byHand();
  const openComposer = vi.spyOn(messenger, 'openComposer');
  const [mila, otto] = draft(['mila', 'otto']);
  const typing = Promise.withResolvers<void>();
  // The promise stays open and keeps the sending of `mila` halfway, so the browser is in use while
  // `otto` is to be opened.
  site.beforeSending = () => typing.promise;
  await ask('outreach-send-now', { agentId: 'a', messageId: mila });
  expect(await open(otto)).toEqual({
    ok: false,
    error: 'An agent is using the browser right now — try again in a moment.',
  });
  typing.resolve();
  expect(await progress()).toEqual(['mila sent']);
  // The refusal comes before the page is touched, and the message being typed is sent undisturbed.
  expect(openComposer).not.toHaveBeenCalled();
});

test('a person on the do-not-contact list is not opened, and a page that fails is released', async () => {
  const { open, draft, store, messenger, isHeld } = byHand();
  const [mila, otto] = draft(['mila', 'otto']);
  // The list contains only `mila`, so `otto` can still get as far as the failing page below.
  store.saveDefaults({ ...store.loadDefaults(), xSuppression: [{ handle: 'mila' }] } as never);
  expect(await open(mila)).toEqual({
    ok: false,
    error: 'This person is on your X do-not-contact list.',
  });
  messenger.openComposer = async () => {
    throw new Error('DM composer did not open');
  };
  expect(await open(otto)).toEqual({ ok: false, error: 'DM composer did not open' });
  // An error while opening must also release the hold, or the engine would stay busy with a
  // conversation that does not exist.
  await vi.waitFor(() => expect(isHeld()).toBe(false));
});
