import { expect, test, vi } from 'vitest';
import { messageIn, startMessages, type Writer } from './messages.ts';

test.each<Writer>(['x', 'reddit'])(
  'a drafted message on %s is edited, approved and sent, by the queue or by hand',
  async (agentId) => {
    const { start, logIn, draft, letters, connect } = await startMessages();
    const [toMila, toOtto] = [draft(agentId, 'mila', 'Hello Mila.'), draft(agentId, 'otto', 'Hello Otto.')];
    const { signIn, ask, output } = await start();
    await signIn();
    await logIn();

    const text = 'How do you chase unpaid invoices today?\n\nAsking for a friend.';
    await ask('updateOutreachDraft', { agentId, messageId: toMila, draft: text });
    expect(await ask('approveOutreach', { agentId, messageId: toMila })).toMatchObject({ ok: true });
    expect(await ask('sendOutreachAll', { agentId })).toEqual({ ok: true, queued: 1 });
    expect(await messageIn(ask, toMila, 'sent')).toMatchObject({ finalSentText: text, lastError: null });
    expect(letters[agentId].all).toMatchObject([{ from: 'ada', to: 'mila', text }]);

    const open = () => ask('openProspectInBrowser', { agentId, messageId: toOtto, target: 'dm' });
    await vi.waitFor(async () => expect(await open()).toEqual({ ok: true }), { timeout: 30_000 });
    const browser = await connect();
    const pages = await browser.pages();
    const page = pages.find((one) => /\/i\/chat\/|chat\.reddit/.test(one.url()));
    await page?.locator('>>> textarea:not([name="q"])').fill('Hello Otto, how are you?');
    await page?.keyboard.press('Enter');
    await browser.disconnect();
    await vi.waitFor(() => expect(letters[agentId].to('otto')).toEqual(['Hello Otto, how are you?']));
    if (agentId === 'reddit') await ask('markOutreachSent', { agentId, messageId: toOtto });
    const sent = await messageIn(ask, toOtto, 'sent');
    expect(sent.finalSentText).toBe(agentId === 'x' ? 'Hello Otto, how are you?' : 'Hello Otto.');
    expect(output()).not.toContain('Error');
  },
);
