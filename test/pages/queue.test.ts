/*
 * Checks the queue of drafts that wait for approval, in a real page with a simulated main process.
 * `open` answers the page's calls from a `drafts` record that the test owns, so a draft that is
 * sent or deleted is gone at the next read. Tests act by keyboard or mouse, send events as the
 * main process would, and then compare the visible rows with the recorded calls. Many of them hold
 * a promise open to look at the page while an action is running. `main` is replaced by each `open`
 * and closed after each test.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import type { LiveAgent, PendingDraft } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
afterEach(() => main.close());

const maya = agent('maya', { personaName: 'Maya', approvalMode: 'manual' });
const scout = agent('scout', { personaName: 'Scout', platform: 'twitter-post', approvalMode: 'manual' });

/** Drafts with higher numbers are further down. */
function draft(id: string, fields: Partial<PendingDraft> = {}): PendingDraft {
  // The number in the id is subtracted from the time, so `d1` is newer than `d2` and stands above
  // it. It also appears in the text and the URL, which lets a test tell from a call which draft
  // was meant.
  return {
    id,
    type: 'reply',
    content: `Text of ${id}`,
    status: 'pending',
    generatedAt: 1_000_000 - Number(id.replace(/\D/g, '')),
    context: { postUrl: `https://www.reddit.com/${id}`, postAuthor: 'bea', postText: `Post of ${id}` },
    ...fields,
  };
}

/** Opens the page with the queue, whose drafts change as they would in the main process. */
async function open(drafts: Record<string, PendingDraft[]>, agents = [maya], answers: Answers = {}) {
  // This just announces a change; it does not make one. To let a draft disappear from elsewhere,
  // call `remove` first and `told` second, or a page that reads the queue again would still find
  // the draft.
  const told = (
    agentId: string,
    itemId: string,
    action: 'deleted' | 'updated',
    source: 'app' | 'mcp' = 'app',
  ) => main.send('pending-backlog-updated', { agentId, itemId, action, source });
  const remove = (agentId: string, itemId: string) => {
    drafts[agentId] = drafts[agentId].filter(({ id }) => id !== itemId);
  };
  main = await pages.open('main', {
    answers: {
      // An agent without an entry in `drafts` has an empty queue, which is not an error.
      getPendingBacklog: (agentId) => drafts[agentId] ?? [],
      deletePendingItem({ agentId, itemId }) {
        remove(agentId, itemId);
        return { ok: true };
      },
      // The draft is changed in place, so later reads also return the new text. A test that wants
      // a refusal overrides this answer, and then `drafts` stays as it was.
      patchPendingItem({ agentId, itemId, patch }) {
        const item = drafts[agentId].find(({ id }) => id === itemId) as PendingDraft;
        Object.assign(item, patch);
        return { ok: true, item };
      },
      executeBacklogItem({ agentId, item }) {
        remove(agentId, item.id);
        return { ok: true };
      },
      getLearningMode: { ok: true, mode: 'adaptive' },
      saveScheduledItem: { ok: true },
      ...answers,
    },
  });
  await main.send('init', initial(agents));
  await main.page.click('nav button::-p-text(Actions)');
  return { told, remove };
}

const rows = () => main.texts('.queue-row .text');
const current = '.queue-row.current';
const press = (key: string) => main.page.keyboard.press(key as 'Enter');
/**
 * Control has to be held while Enter goes down, and is released afterwards so that later keys are
 * plain again.
 */
const pressMainButton = async () => {
  await main.page.keyboard.down('Control');
  await press('Enter');
  await main.page.keyboard.up('Control');
};
/** Waits as long as a reader would, since two decisions within a second count as one. */
const read = () => main.page.evaluate(() => new Promise((next) => setTimeout(next, 1050)));

describe('from the keyboard', () => {
  // Four drafts are enough for each kind of decision: d1 is approved as it is, d2 is edited and
  // then approved, d3 is rejected, and d4 remains.
  test('drafts are read, edited, approved and rejected', async () => {
    await open({ maya: [draft('d1'), draft('d2'), draft('d3'), draft('d4')] });
    await main.reads(`${current} .text`, 'Text of d1');
    await pressMainButton();
    await main.reads(`${current} .text`, 'Text of d2');

    // The text is typed at the end of the draft. Inside the editor the same keys save instead of
    // send, so d2 stays current with its new text, and the space at the end is gone.
    await press('e');
    await main.page.waitForSelector('#draft-text');
    await main.page.keyboard.type(' and more ');
    await pressMainButton();
    await main.reads(`${current} .text`, 'Text of d2 and more');
    // Saving and sending use the same keys. Without this pause the next press would count as part
    // of the save, and d2 would not go out.
    await read();
    await pressMainButton();

    await main.reads(`${current} .text`, 'Text of d3');
    await press('x');
    await press('Enter');
    await main.reads(`${current} .text`, 'Text of d4');
    await main.reads('#queue-count', '· 1 to review');

    const published = await main.called('executeBacklogItem', 2);
    expect(published.map(({ item }) => item.content)).toEqual(['Text of d1', 'Text of d2 and more']);
    // Three entries come from two drafts, because d2 counts once as edited and once as approved.
    // Rejecting d3 without a reason adds no entry here; it marks the post as rejected instead.
    const feedback = (await main.called('saveFeedback', 3)).map(({ entry }) => [entry.action, entry.teach]);
    expect(feedback).toEqual([
      ['approved', true],
      ['edited', true],
      ['approved', true],
    ]);
    expect(await main.called('markTargetRejected')).toEqual([
      { agentId: 'maya', url: 'https://www.reddit.com/d3', author: 'bea' },
    ]);
  });

  test('the keys are the same on Hebrew and Arabic keyboards', async () => {
    await open({ maya: [draft('d1')] });
    await main.reads(`${current} .text`, 'Text of d1');
    await main.page.evaluate(() => {
      // The character is Hebrew, but `code` names the physical key, the one with E on a Latin
      // keyboard. Shortcuts that looked at `key` alone would not react.
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'ק', code: 'KeyE', bubbles: true }));
    });
    await main.page.waitForSelector('#draft-text');
  });

  test('a screen reader finds a way to the buttons of every draft', async () => {
    await open({ maya: [draft('d1'), draft('d2'), draft('d3')] });
    await main.reads(`${current} .text`, 'Text of d1');
    await main.click('::-p-aria([name="Open this draft"]):last-of-type');
    // The row itself must have the focus, not just look current, so that a screen reader continues
    // there and comes to the buttons of this draft next.
    await main.reads(`${current}:focus .text`, 'Text of d2');
    await main.reads(`${current} .primary`, /^Reply now/);
  });

  test('no draft is sent before the user had time to read it', async () => {
    const { told, remove } = await open({ maya: [draft('d1'), draft('d2'), draft('d3')] });
    await main.reads(`${current} .text`, 'Text of d1');
    // The keys are held down, and then pressed again.
    await main.page.keyboard.down('Control');
    // The first `down` is a press, and the next two arrive as repeats of a held key. The release
    // and new press that follow come too soon to be a second decision, so d2 must stay although it
    // is current by then.
    for (let time = 0; time < 3; time++) await main.page.keyboard.down('Enter');
    await main.page.keyboard.up('Enter');
    await press('Enter');
    await main.page.keyboard.up('Control');
    await main.reads(`${current} .text`, 'Text of d2');
    expect(main.count('executeBacklogItem')).toBe(1);

    // The current draft is rejected from somewhere else.
    await read();
    // The pause before this step rules out that the next press is ignored merely because d1 was
    // sent a moment ago. What has to stop it is that d3 has moved up without the user choosing it.
    remove('maya', 'd2');
    await told('maya', 'd2', 'deleted');
    await main.reads('#queue-count', '· 1 to review');
    await pressMainButton();
    expect(main.count('executeBacklogItem')).toBe(1);
    // Moving to d3 is the user's own step, and makes it the current draft.
    await press('ArrowDown');
    await main.reads(`${current} .text`, 'Text of d3');
  });

  test('a draft whose text was scrolled away is shown before it is sent', async () => {
    // Forty drafts make the list long enough to scroll the first one nearly out of it.
    await open({ maya: Array.from({ length: 40 }, (_, index) => draft(`d${index}`)) });
    await main.reads(`${current} .text`, 'Text of d0');
    const { top, bottom } = await main.page.$eval('.queue-rows', (list) => {
      const row = list.querySelector('.current') as HTMLElement;
      const footer = row.querySelector('footer') as HTMLElement;
      // The footer is put at the upper edge of the list, so the buttons are visible while the text
      // above them is not. The check on `top` below makes sure that this worked.
      list.scrollTop = footer.offsetTop - 2;
      return list.getBoundingClientRect().toJSON();
    });
    const place = () => main.page.$eval(current, (row) => row.getBoundingClientRect().toJSON());
    expect((await place()).top).toBeLessThan(top);
    await pressMainButton();
    // The first press just brings the row back into view. The allowance of one pixel below is for
    // fractions in the layout.
    expect(main.count('executeBacklogItem')).toBe(0);
    const row = await place();
    expect([row.top >= top - 1, row.bottom <= bottom + 1]).toEqual([true, true]);
    // No pause is needed here: the press that merely scrolled was not a decision, so the next one
    // may send at once.
    await pressMainButton();
    expect(await main.called('executeBacklogItem')).toMatchObject([{ item: { content: 'Text of d0' } }]);
  });

  test('a user who returns to the queue starts with the first draft', async () => {
    await open({ maya: [draft('d1'), draft('d2')] });
    await main.reads(`${current} .text`, 'Text of d1');
    // The position is moved to d2 first, since a queue that remembered its place would otherwise
    // look the same as one that starts again.
    await press('ArrowDown');
    await main.reads(`${current} .text`, 'Text of d2');
    await main.click('nav button::-p-text(Agents)');
    await main.click('nav button::-p-text(Actions)');
    await main.reads(`${current} .text`, 'Text of d1');
    expect(await main.page.$$(current)).toHaveLength(1);
  });

  test('a draft that is out of view is scrolled into view before it can be sent', async () => {
    // With 80 lines the draft is taller than the list, so it cannot be seen as a whole when the
    // queue opens. As with scrolled text, the first press shows more and the second one sends.
    const content = 'A line of a long post.\n'.repeat(80);
    await open({ maya: [draft('d1', { content }), draft('d2')] });
    await main.page.waitForSelector(current);
    await pressMainButton();
    expect(main.count('executeBacklogItem')).toBe(0);
    await pressMainButton();
    await main.called('executeBacklogItem');
  });
});

test('typed text and running actions survive every event', async () => {
  // The promise stays open until the test resolves it, so d1 is being sent while everything else
  // happens to the page.
  const publishing = Promise.withResolvers<{ ok: false; error: string; reason: string }>();
  const drafts = { maya: [draft('d1'), draft('d2')] };
  await open(drafts, [maya], { executeBacklogItem: () => publishing.promise });
  await main.reads(`${current} .text`, 'Text of d1');
  await main.click(`${current} .primary`);
  await main.reads(`${current} .text`, 'Text of d2');
  // The panel of d2 is filled with two chips and typed words before the events arrive. If an event
  // rebuilt the row, these entries would be lost and the saved note below would differ.
  await press('x');
  await main.click('.skip-panel button::-p-text(Tell Tarvo why)');
  await main.click('.skip-panel .chip::-p-text(Dead thread)');
  await main.click('.skip-panel .chip::-p-text(Wrong topic)');
  await main.page.type('.skip-panel textarea', 'Too late.');

  // Two different events bring the same d0. It must appear once, above the others because it is
  // the newest, and without a change to the panel or to the running d1.
  await main.send('backlog-item-ready', { agentId: 'maya', item: draft('d0') });
  await main.send('pending-item-ready', { agentId: 'maya', item: draft('d0') });
  await main.send('agent-status', { agentId: 'maya', running: true });
  expect(await rows()).toEqual(['Text of d0', 'Text of d1', 'Text of d2']);
  await main.reads('[data-key="maya d1"] footer .buttons', /Replying…$/);
  // While d1 is being sent, none of its buttons may be usable, or it could be sent twice.
  expect(await main.page.$$eval('[data-key="maya d1"] footer button:enabled', (all) => all.length)).toBe(0);
  await main.click('.skip-panel button::-p-text(Skip and learn)');
  // The note lists the reasons in the order of the chips, not of the clicks: the dead thread was
  // clicked first but comes second. The typed words follow at the end.
  expect(await main.called('saveFeedback')).toMatchObject([
    { entry: { action: 'deleted', note: 'wrong topic for this agent; dead or stale thread; Too late.' } },
  ]);

  // The refusal arrives after all these events and must still find its row. The reason
  // `login_required` adds a button for the login to the error text.
  publishing.resolve({ ok: false, error: 'Nobody is logged in.', reason: 'login_required' });
  await main.reads('[data-key="maya d1"] .note', 'Nobody is logged in. Log in to Reddit');
  await main.send('status', { agentId: 'maya', status: 'needs-login' });
  await main.reads('.needs-you', 'Needs you');
  // The answers have to be in place before the click, because the page asks for the login and the
  // agents as a result of it.
  Object.assign(main.answers, { getAgents: [maya], openBrowserForRedditLogin: { ok: true, error: null } });
  await main.click('.note button');
  // After the login, all notices about it disappear.
  await main.page.waitForFunction(() => !document.querySelector('.note, .needs-you'));
});

test('a draft that could not be removed is still shown', async () => {
  const deletePendingItem = { ok: false, error: 'The disk is full.' } as const;
  // The plain refusal replaces the answer that would remove the draft, so d1 has to remain in its
  // place above d2.
  await open({ maya: [draft('d1'), draft('d2')] }, [maya], { deletePendingItem });
  await main.page.waitForSelector(current);
  await press('x');
  await press('Enter');
  await main.reads('.toast', 'The disk is full.');
  expect(await rows()).toEqual(['Text of d1', 'Text of d2']);
});

test('drafts that cannot be read are not shown as an empty queue', async () => {
  // If a failed read looked like an empty queue, the user would believe that nothing is waiting.
  // The button in the notice must read again, and the empty answer then leads to the other
  // message.
  await open({}, [maya], { getPendingBacklog: () => Promise.reject(new Error('Locked')) });
  await main.reads('.queue .notice p', 'What waits for you could not be read.');
  main.answers.getPendingBacklog = [];
  await main.click('.queue .notice button');
  await main.reads('.queue .notice h2', 'No approvals waiting.');
});

test('the editor counts characters like the site, and keeps a text that was refused', async () => {
  // Twitter counts a link as 23 characters whatever its length. That gives 256 + 1 + 23 = 280,
  // exactly the limit, although the string itself has 363 characters.
  const content = `${'a'.repeat(256)} https://northwind.example/${'long'.repeat(20)}`;
  const answers: Answers = { patchPendingItem: { ok: false, error: 'Disk full' } };
  await open({ scout: [draft('d1', { type: 'post', content, context: {} })] }, [scout], answers);
  await main.page.waitForSelector(current);
  await press('e');
  await main.reads('output.char-counter', '280 / 280');
  await main.page.keyboard.type('!!');
  await main.reads('output.char-counter', '280 / 280'); // still part of the link
  // The space ends the link, so these two characters count and make 282. Two presses of Backspace
  // take them away again, which brings the text back to the limit before it is saved.
  await main.page.keyboard.type(' ?');
  await main.reads('#draft-problem', 'Trim 2 characters to save.');
  await press('Backspace');
  await press('Backspace');
  await pressMainButton();
  await main.reads('.toast', 'Disk full');
  // Nothing was stored, so the editor must stay open with the text as typed. Escape then asks
  // before it throws the text away.
  expect(await main.value('#draft-text')).toBe(`${content}!!`);
  await press('Escape');
  await main.click('.question button::-p-text(Discard)');
});

describe('a post with several versions', () => {
  const options = ['One', 'Two', 'Three'];
  // `content` repeats the first option, which is therefore the selected one. A function is used so
  // that each test gets a draft of its own.
  const post = () => draft('d1', { type: 'post', content: 'One', options, context: { topic: 'support' } });

  test('says when the choice could not be stored', async () => {
    // Choosing an option is stored at once through `patchPendingItem`, so a failure must be
    // reported even though the user pressed no save button.
    await open({ scout: [post()] }, [scout], { patchPendingItem: { ok: false, error: 'Disk full' } });
    await main.click(`${current} .chip::-p-text(Option 2)`);
    await main.reads('.toast', 'Disk full');
  });

  test('is rewritten in the version that was selected', async () => {
    const writing = Promise.withResolvers<{ ok: true; content: string }>();
    await open({ scout: [post()] }, [scout], { regenBacklogItem: () => writing.promise });
    await main.page.waitForSelector(current);
    await press('r');
    await main.called('regenBacklogItem');
    // The event arrives while the rewriting is still under way and may make the page read the
    // draft anew. The result must nevertheless go to the option for which it was requested.
    await main.send('pending-backlog-updated', {
      agentId: 'scout',
      itemId: 'd1',
      action: 'updated',
      source: 'mcp',
    });
    writing.resolve({ ok: true, content: 'One, again' });
    const [{ patch }] = await main.called('patchPendingItem');
    // The three fields have to agree: `content` is the option at `selectedOption`. The new text
    // replaces just the first option, and the other two keep their places.
    expect(patch).toEqual({
      content: 'One, again',
      options: ['One, again', 'Two', 'Three'],
      selectedOption: 0,
    });
  });

  test('can be scheduled version by version', async () => {
    const scheduledAt = Date.now();
    const drafts = { scout: [post()] };
    await open(drafts, [scout], { getBacklogSlot: { ok: true, scheduledAt } });
    await main.click(`${current} .chip::-p-text(Option 2)`);
    // After `Two` is planned, `One` and `Three` are left, and the first of them is selected next.
    // `entries` counts from 0, so the number of calls to wait for is `number + 1`.
    for (const [number, left] of ['Two', 'One', 'Three'].entries()) {
      await main.reads(`${current} .text`, left);
      await press('s');
      // Enter must not be pressed before the field has the focus, or it would not reach the panel.
      await main.page.waitForSelector('.schedule-panel input:focus');
      // If the key is held down, only one post is planned.
      for (let time = 0; time < 3; time++) await main.page.keyboard.down('Enter');
      await main.page.keyboard.up('Enter');
      await main.called('saveScheduledItem', number + 1);
    }
    await main.reads('.queue .notice h2', 'No approvals waiting.');
    const items = (await main.called('saveScheduledItem')).map(({ item }) => item);
    expect(items.map(({ content }) => content)).toEqual(['Two', 'One', 'Three']);
    // A planned item is one finished text. If it kept the options, the versions that are planned
    // separately would travel along with it.
    expect(items[0]).not.toHaveProperty('options');
    // The planned time must not be before the suggested one, which could already have passed.
    expect(items[0].scheduledAt).toBeGreaterThanOrEqual(scheduledAt);
  });
});

test('a draft that waits for another run says for which one, and can be taken back', async () => {
  // This stands for a sending that waits its turn. It is answered only by taking the draft back,
  // as if the main process had given up the wait.
  const answer = Promise.withResolvers<{ ok: false; reason: string }>();
  await open({ maya: [draft('d1')] }, [maya, scout], {
    executeBacklogItem: () => answer.promise,
    takeBackBacklogItem() {
      answer.resolve({ ok: false, reason: 'taken-back' });
      return { ok: true };
    },
  });
  // Scout's run is what the draft of the other agent has to wait for, and its name must appear in
  // the note.
  await main.send('agent-status', { agentId: 'scout', running: true });
  await main.click(`${current} button::-p-text(Reply now)`);
  await main.reads('.queue-row .note', /^Goes out when Scout has finished\./);
  await main.click('.queue-row button::-p-text(Take back)');
  // `:enabled` makes the click wait until the page has dealt with the returned draft. The second
  // call then shows that taking back is not a rejection: the draft can be sent again.
  await main.click(`${current} button:enabled::-p-text(Reply now)`);
  await main.called('executeBacklogItem', 2);
});

test('a draft that waits because one was just sent says when it is its turn', async () => {
  // The promise is left open for good, so what changes on the page comes from the events alone.
  await open({ maya: [draft('d1')] }, [maya], { executeBacklogItem: () => new Promise(() => {}) });
  await main.click(`${current} button::-p-text(Reply now)`);
  await main.send('backlog-item-turn', { agentId: 'maya', itemId: 'd1', leavesAt: Date.now() + 60_000 });
  await main.reads('.queue-row .note', /^Goes out at \d+:\d\d/);
  // The same event without `leavesAt` means that the turn has come, so the time gives way to the
  // running state.
  await main.send('backlog-item-turn', { agentId: 'maya', itemId: 'd1' });
  await main.page.waitForSelector(`${current} button:disabled::-p-text(Replying…)`);
});

test('a draft that was sent before the page opened is shown as such, and why it came back', async () => {
  // The page has made no call for this draft, so it must learn the whole state from events:
  // waiting, then running, then back.
  await open({ maya: [draft('d1')] }, [maya, scout]);
  const item = { agentId: 'maya', itemId: 'd1' };
  await main.send('agent-status', { agentId: 'scout', running: true });
  await main.send('backlog-item-turn', { ...item, isWaiting: true });
  await main.reads('.queue-row .note', /^Goes out when Scout has finished\./);
  // Without `isWaiting` and `leavesAt` the draft is on its way, and its button is disabled to
  // prevent a second reply.
  await main.send('backlog-item-turn', item);
  await main.page.waitForSelector(`${current} button:disabled::-p-text(Replying…)`);
  // Coming back ends the running state. The error has to stay visible next to a button that works
  // again, so that the user can decide about another try.
  await main.send('backlog-item-back', { ...item, error: 'The post is locked.' });
  await main.reads('.queue-row .note', 'The post is locked.');
  await main.page.waitForSelector(`${current} button:enabled::-p-text(Reply now)`);
});

test('a draft says why it wants a closer look', async () => {
  // Three different marks lead to three notes: a first attempt without a known end, a reason given
  // in the context, and a sending that was cut off when the app closed. The reason is worked into
  // a sentence.
  const unread = draft('d2', { context: { postText: 'Free?', unreadBecause: 'promises something' } });
  await open({ maya: [draft('d1', { _firstAttemptAt: 1 }), unread, draft('d3', { _sentAt: 1 })] });
  await main.reads('[data-key="maya d1"] .note', /^An earlier attempt may be out\./);
  await main.reads('[data-key="maya d2"] .note', /because it promises something\.$/);
  await main.reads('[data-key="maya d3"] .note', /^Tarvo AI was closed before this was posted\./);
});

test('a damaged draft hides no other', async () => {
  // Both the text and the post have the wrong type, and the cast lets them through. Showing this
  // row fails, which must not affect d2. The id is intact, so the draft can still be removed.
  const damaged = { ...draft('d1'), context: { postText: 7 }, content: { text: 'x' } } as never;
  await open({ maya: [damaged, draft('d2')] }, [maya], { deletePendingItem: { ok: true } });
  await main.reads('.queue-row .text', /^This draft cannot be shown/);
  await main.click('.queue-row button::-p-text(Remove)');
  await main.called('deletePendingItem');
  await main.reads('#queue-count', '· 1 to review');
});

test('a date can be typed in full, even if it is 30 February for a moment', async () => {
  // Months count from 0, so this is 30 September 2030 at nine.
  const scheduledAt = new Date(2030, 8, 30, 9).getTime();
  const post = draft('d1', { type: 'post', content: 'One', context: { topic: 'support' } });
  await open({ scout: [post] }, [scout], { getBacklogSlot: { ok: true, scheduledAt } });
  await main.page.waitForSelector(current);
  await press('s');
  await main.page.waitForSelector('.schedule-panel input:focus');
  // The month is typed first, which turns the suggested day into 30 February until 28 follows. A
  // field that corrected or cleared itself at that moment would spoil the rest. The hour is not
  // typed and stays at nine.
  await main.page.keyboard.type('02282031');
  await main.page.keyboard.press('Enter');
  const [{ item }] = await main.called('saveScheduledItem');
  // The id stays the same, so everything that refers to the draft still finds it.
  expect(item).toMatchObject({ id: 'd1', scheduledAt: new Date(2031, 1, 28, 9).getTime() });
});

test('each agent has its own tab, count and limit', async () => {
  // Neither of these agents asks for approval. `auto` gets a tab because it has a draft, and
  // `silent`, which has none, gets no tab.
  const auto = agent('auto', { personaName: 'Auto', platform: 'threads-reply' });
  const silent = agent('silent', { platform: 'threads-reply' });
  // The limit equals the number of Maya's drafts, so her drafting is paused from the start.
  const capped: LiveAgent = { ...maya, reviewDraftCap: 2 };
  const drafts = { maya: [draft('d1'), draft('d2')], auto: [draft('d3')] };
  await open(drafts, [capped, scout, auto, silent], {
    applyAgentPatch: { ok: true, agent: capped, warning: null },
  });
  const tabs = '.queue-tabs [role=tab]';
  await main.reads('#queue-count', '· 3 to review · 1 agent paused at cap');
  // Each text is the sign of the platform, the name and the count, with the spaces removed. Scout
  // has a tab without a number because nothing waits there.
  expect(
    await main.page.$$eval(tabs, (all) => all.map((one) => one.textContent?.replace(/\s+/g, ''))),
  ).toEqual(['All3', 'rMaya2', 'XScout', '@Auto1']);
  await main.click(`${tabs}::-p-text(Maya)`);
  await main.reads('#queue-count', '· 2 to review of 2 · drafting paused');
  await main.click('.cap-row button[aria-label="More drafts"]');
  expect(await main.called('applyAgentPatch')).toEqual([{ agentId: 'maya', patch: { reviewDraftCap: 3 } }]);
  await main.reads('#queue-count', '· 2 to review');

  // An agent without review disappears from the tabs with its last draft.
  await main.click(`${tabs}::-p-text(Auto)`);
  await main.page.waitForSelector(current);
  // A limit makes sense where drafts wait for approval, so this agent has no controls for it.
  expect(await main.has('.cap-row')).toBe(false);
  await press('x');
  await press('Enter');
  await main.page.waitForFunction(() => document.querySelectorAll('.queue-tabs [role=tab]').length === 3);
  // The selected tab has just disappeared, so the selection must fall back to one that exists,
  // with Maya's two drafts.
  await main.reads(`${tabs}[aria-selected=true]`, 'All2');
});

describe('with a mouse on a small screen', () => {
  const small = { width: 1120, height: 640 };
  // This function runs inside the page and so may use nothing but its argument and the page's own
  // globals. It asks which element lies at the middle of the given one, so something scrolled away
  // or covered does not count as visible. A child at that point does count.
  const isInSight = (element: Element | null) => {
    if (!element) return false;
    const { left, top, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  };

  test('a pressed row shows its buttons', async () => {
    const content = 'Ask for the payment run. '.repeat(12);
    await open({ maya: ['d1', 'd2', 'd3'].map((id) => draft(id, { content })) });
    await main.page.setViewport(small);
    // Only its first line is visible.
    const second = '.queue-row:nth-of-type(2)';
    // The list is scrolled by the distance from its lower edge to the top of the row, plus 30,
    // which leaves 30 pixels of the row visible.
    await main.page.$eval(second, (row) => {
      const list = row.closest('.queue-rows') as HTMLElement;
      list.scrollTop += row.getBoundingClientRect().top - list.getBoundingClientRect().bottom + 30;
    });
    await main.page.locator(`${second} header`).click({ offset: { x: 5, y: 5 } });
    // The click makes the row current, and its buttons must then come into view without further
    // scrolling by the user. The check afterwards makes sure that it is still the second row, not
    // a neighbour.
    await main.page.waitForFunction(isInSight, {}, await main.page.waitForSelector(`${current} .primary`));
    expect(await main.page.$eval(current, (row) => row.matches(':nth-of-type(2)'))).toBe(true);
  });

  test('the browser is larger than the queue while the user logs in there', async () => {
    await open({ maya: [draft('d1')] });
    await main.page.setViewport({ width: 1024, height: 600 });
    const isLarger = () =>
      main.page.evaluate(() => {
        // A missing element counts as 0 pixels high, so a browser that is not there cannot pass as
        // the larger one.
        const [browser, queue] = ['#browser-host', '.browser-side'].map((one) => document.querySelector(one));
        return (browser?.clientHeight ?? 0) > (queue?.clientHeight ?? 0);
      });
    const login = { agentId: null, label: 'Log in to Reddit', switchTab: true, userOn: 'agent' } as const;
    await main.send('show-agent-browser', login);
    // The layout follows the event with some delay, so the comparison is repeated until it holds.
    // The end of the session must give the space back to the queue.
    await expect.poll(isLarger).toBe(true);
    await main.send('user-browser-session', { active: false, waiting: 0 });
    await expect.poll(isLarger).toBe(false);
  });

  test('the wheel scrolls the tabs back to the first one', async () => {
    // Four long names make the row of tabs wider than the small window, so it has to scroll.
    const agents = ['Maya of Northwind', 'Ada of Northwind', 'Eve of Northwind', 'Bea of Northwind'].map(
      (personaName, index) => agent(`a${index}`, { personaName, approvalMode: 'manual' }),
    );
    await open({ a0: [draft('d1')], a3: [draft('d2')] }, agents);
    await main.page.setViewport(small);
    await main.click('.queue-tabs [role=tab]::-p-text(Bea)');
    const all = await main.page.waitForSelector('.queue-tabs [role=tab]:first-child');
    // Choosing the last tab must have scrolled the row to the right. Without waiting for this, the
    // first tab could be in view from the start, and the wheel would prove nothing.
    await main.page.waitForFunction((tab) => tab?.parentElement?.scrollLeft, {}, all);
    await main.page.hover('.queue-tabs [role=tab][aria-selected=true]');
    // An ordinary wheel gives vertical movement, which the row must turn into a horizontal one. A
    // negative value leads back to the start.
    await main.page.mouse.wheel({ deltaY: -2000 });
    await main.page.waitForFunction(isInSight, {}, all);
    await all?.click();
    await main.reads('.queue-tabs [aria-selected=true]', 'All2');
  });
});

test('the draft under the pointer stays there when one above it disappears, also at both ends of the list', async () => {
  const { told, remove } = await open({ maya: ['d1', 'd2', 'd3', 'd4', 'd5', 'd6'].map((id) => draft(id)) });
  // Waiting for the new count makes sure that the row is gone before the test looks under the
  // pointer.
  const goesOut = async (id: string, left: number) => {
    remove('maya', id);
    await told('maya', id, 'deleted');
    await main.reads('#queue-count', `· ${left} to review`);
  };
  // The label of the button is compared along with the text of the row, so a shift within the same
  // draft is noticed too.
  const pointed = () =>
    main.page.evaluate(() => {
      const row = document.querySelector('.queue-row:hover');
      return [row?.querySelector('.text')?.textContent, document.querySelector('button:hover')?.textContent];
    });
  await main.click('.queue-row:nth-of-type(2) header');
  await main.page.hover(`${current} .primary`);
  const before = await pointed();
  expect(before[0]).toBe('Text of d2');
  // The row above the pointer disappears while the pointer rests on the main button of d2. If the
  // list moved up, a click meant for d2 could send another draft.
  await goesOut('d1', 5);
  expect(await pointed()).toEqual(before);

  // Other rows than the current one also show their buttons under the pointer.
  await main.page.hover('.queue-row:nth-of-type(3)');
  await goesOut('d3', 4);
  expect((await pointed())[0]).toBe('Text of d4');
  await main.page.mouse.move(5, 5);
  // Space that held the rows in place may not remain above the first one once the pointer has left
  // the list.
  expect(await main.page.$eval('.queue-rows', (list) => getComputedStyle(list).paddingTop)).toBe('0px');
});

test('the draft that the user reads does not move when long new ones arrive above it', async () => {
  const drafts = { maya: ['d1', 'd2', 'd3', 'd4', 'd5', 'd6'].map((id) => draft(id)) };
  const { told } = await open(drafts);
  await main.page.hover(`${current} .primary`);
  const place = () => main.page.$eval(current, (row) => Math.round(row.getBoundingClientRect().top));
  const before = await place();
  for (const id of ['n1', 'n2', 'n3']) {
    // The time is later than that of the other drafts, so these are placed above the one being
    // read. `unshift` changes the array that the page reads at the next event.
    drafts.maya.unshift(draft(id, { content: 'A long text. '.repeat(40), generatedAt: 2_000_000 }));
    await told('maya', id, 'updated');
    await main.reads('#queue-count', `· ${drafts.maya.length} to review`);
    // The browser draws a new row, with its real height, in one of the next frames.
    for (let frame = 0; frame < 5; frame++)
      await main.page.evaluate(() => new Promise(requestAnimationFrame));
    // `before` was measured once, ahead of the loop. Small shifts would therefore add up, and
    // after three long drafts the sum must still be below five pixels.
    expect(Math.abs((await place()) - before)).toBeLessThan(5);
  }
});

test('a double click starts one search, and the same button stops it', async () => {
  let active = false;
  // The search runs until it is cancelled. `active` and the promise change together, so the page
  // gets the same picture whether it asks or waits.
  const batch = Promise.withResolvers<{ ok: true; cancelled: boolean }>();
  await open({ maya: [draft('d1')] }, [maya], {
    isBacklogGenerating: () => ({ ok: true, active }),
    generateBacklog() {
      active = true;
      return batch.promise;
    },
    cancelBacklogGeneration() {
      active = false;
      batch.resolve({ ok: true, cancelled: true });
      return { ok: true, cancelled: true };
    },
  });
  await main.click('.queue-tabs [role=tab]::-p-text(Maya)');
  const button = '.generate-controls > .button';
  await main.reads(button, 'Find posts');
  // The second click of the pair may already hit a button that says Stop. It must neither cancel
  // the search nor start another one, which the count of 0 below and the count of 1 at the end
  // confirm.
  await main.page.click(button, { count: 2 });
  await main.reads(button, 'Stop');
  expect(main.count('cancelBacklogGeneration')).toBe(0);
  // A separate, later click does stop the search, and the button returns to its first label once
  // the batch has ended.
  await main.page.click(button);
  await main.reads(button, 'Find posts');
  expect(main.count('generateBacklog')).toBe(1);
});
