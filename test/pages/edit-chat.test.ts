/*
 * Drives the dialog in which an agent is changed by chatting with a model. Each test opens a new
 * page with the same two agents and decides through the answer to `agentEditChat` what the model
 * says. A message typed with `say` goes out with the history so far, and the answer comes back as
 * a bubble or as a card with a proposal, which takes effect only when the user applies it. The
 * recorded calls show what was sent to the model and what was applied.
 */
import { afterAll, afterEach, expect, test } from 'vitest';
import news from '../../src/pages/main/whats-new/whats-new.json' with { type: 'json' };
import type { AgentEditTurn, LiveAgent } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';
import { catalogOf, rule, window } from './schedules.ts';

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
afterEach(() => main.close());

const maya = agent('maya', { automationSchedule: rule() });
const bob = agent('bob', { platform: 'twitter-dm' });
const { catalog } = catalogOf([maya, bob], { bob: [window('w')] });

/**
 * A complete answer that proposes nothing. Each test overrides just the parts it is about.
 */
const turn = (fields: Partial<AgentEditTurn>) => ({
  ok: true as const,
  reply: 'Sure.',
  patch: null,
  automationChanges: null,
  automationView: null,
  automationCatalog: catalog,
  quickReplies: [],
  ...fields,
});

async function open(answers: Answers = {}) {
  main = await pages.open('main', {
    storage: { local: { whatsNewSeen: news[0].version } },
    answers: { getAgents: [maya, bob] as LiveAgent[], ...answers },
  });
  await main.send('init', initial([maya, bob]));
}
const edit = async (id: string) => {
  await main.click(`#overflow-menu-${id} button`);
  await main.click('[role="menuitem"]::-p-text(Edit with AI)');
  await main.page.waitForSelector('#ai-edit-modal');
};
/**
 * Waits for the field to be enabled, since it cannot take a message while an answer is pending.
 */
const say = async (text: string) => {
  await main.page.waitForSelector('.chat-input textarea:enabled');
  await main.page.type('.chat-input textarea', text);
  await main.page.keyboard.press('Enter');
};
const close = () => main.click('#ai-edit-modal .modal-close-btn');

test('a change is shown, accepted, and applied once', async () => {
  const patch = {
    approvalMode: 'manual',
    reviewDraftCap: 5,
    subreddits: ['a', 'b'],
    commentLimitPerDay: 3,
  } as const;
  await open({
    agentEditChat: turn({
      patch: { ...patch, subreddits: [...patch.subreddits] },
      reply: 'Use `<b>` and **this**',
    }),
    applyAgentPatch: { ok: true, agent: maya, warning: 'The voice stays.' },
  });
  await edit('maya');
  await main.reads('.bubble', /Hi! I can tweak maya and manage automation/);
  // Blanks alone are not sent: the history checked below goes straight from the greeting to "Ask
  // me first".
  await say('   ');
  await say('Ask me first');
  await main.reads('.chat-card dl', /When it finds something\s*save it as a draft for review/);
  await main.reads('.chat-card dl', /Pause drafting at\s*5 unreviewed drafts\s*Subreddits\s*a, b/);
  await main.reads('.chat-card dl', /Max replies per day\s*5 → 3$/);
  // A proposal that is still open would be lost from sight, so closing asks first, and going back
  // must leave the card usable.
  await close();
  await main.reads('.question .modal-body', /^The proposed change is not applied yet/);
  await main.click('.question button::-p-text(Go back)');
  await main.gone('.question');
  // Markup in an answer has to appear as text, while backticks and asterisks become formatting.
  // The comments that the rendering leaves in the HTML are removed before comparing.
  expect(await main.page.$$eval('.bubble', (all) => all.at(-1)?.innerHTML.replace(/<!--.*?-->/g, ''))).toBe(
    'Use <code>&lt;b&gt;</code> and <b>this</b>',
  );
  expect((await main.called('agentEditChat'))[0]).toMatchObject({
    agentId: 'maya',
    history: [{ role: 'assistant' }, { role: 'user', content: 'Ask me first' }],
  });
  expect(await main.page.$eval('.chat-input textarea', (field) => field.value)).toBe('');
  await main.click('.chat-card button::-p-text(Apply change)');
  await main.reads('.chat-card', /✓ Applied\s*The voice stays\.$/);
  expect(await main.called('applyAgentPatch')).toEqual([{ agentId: 'maya', patch }]);
});

test('a conversation stays when its dialog is closed, but not for another agent', async () => {
  // Holds the `resolve` of the pending request, so the test can answer after the dialog was closed
  // and opened again. It is set only once the request has been made, which is why the call is
  // awaited before.
  let answer = (_turn: ReturnType<typeof turn>) => {};
  await open({
    agentEditChat: () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
    applyAgentPatch: { ok: false, error: 'Agent not found' },
  });
  await edit('maya');
  await say('Be funny');
  await main.called('agentEditChat');
  await close();
  await edit('maya');
  answer(turn({ patch: { replyTone: 'dry' } }));
  await main.reads('.chat-card h3', 'Proposed change');
  await main.page.type('.chat-input textarea', 'half a');
  await main.page.keyboard.press('Escape');
  await close();
  await main.click('.question button::-p-text(Close)');
  await main.gone('#ai-edit-modal');
  await edit('maya');
  expect(await main.page.$eval('.chat-input textarea', (field) => field.value)).toBe('half a');
  await main.click('.chat-card button::-p-text(Apply change)');
  // A refused proposal is settled as well, so the next closing asks no question.
  await main.reads('.outcome', 'Agent not found');
  await close();
  await main.gone('#ai-edit-modal');
  await edit('bob');
  await main.reads('.bubble', /your DMs currently have no sign-off/);
  // The conversation belongs to one agent: with bob, neither the card nor the user's messages for
  // maya may appear.
  expect(await main.page.$$('.chat-card, .bubble.mine')).toEqual([]);
});

test('schedules are shown and changed in the chat', async () => {
  // An hour with a run every 30 minutes is shown as 3 runs, at 0, 30 and 60 minutes, so both ends
  // count. The three operations are applied with one call and in this order, since bob is paused
  // first and then started.
  const operations = [
    {
      type: 'create_temporary_window',
      agentId: 'maya',
      startsAt: 0,
      endsAt: 60 * 60_000,
      frequencyMinutes: 30,
    },
    { type: 'pause_all', agentId: 'bob' },
    { type: 'start_continuous', agentId: 'bob' },
  ] as const;
  await open({
    agentEditChat: turn({
      automationChanges: { operations: [...operations] },
      automationView: { agentIds: [] },
    }),
    applyAutomationChanges: { ok: true, results: [], catalog },
  });
  await edit('maya');
  await say('Tonight');
  await main.reads('.chat-card', /No existing schedule.*3 runs.*No existing schedule.*bob: pause all/);
  await main.reads('.chat-card', /bob: start now and run every 4 hours/);
  await main.click('.chat-card button::-p-text(Apply changes)');
  await main.reads('.chat-card .outcome', '✓ Applied');
  await main.reads('.chat-card:last-of-type', /Scheduled automations\s*maya\s*Weekdays.*bob.*every 20 min/);
  expect(await main.called('applyAutomationChanges')).toEqual([{ operations }]);
});

test('an error does not change the conversation, and suggested answers are shown in place of an empty one', async () => {
  let isDown = true;
  await open({
    agentEditChat: () =>
      isDown
        ? { ok: false, error: 'Sign in to use Tarvo AI.' }
        : turn({ quickReplies: ['Yes, do it'], reply: '' }),
  });
  await edit('maya');
  await say('Hello');
  await main.reads('.bubble:last-of-type', '⚠ Sign in to use Tarvo AI.');
  isDown = false;
  await say('Again');
  await main.click('.chips button');
  const [, , last] = await main.called('agentEditChat', 3);
  // The greeting is cut off. The error was shown as a bubble but is not part of the history, the
  // empty answer is replaced by "…", and the chosen suggestion is sent like a typed message.
  expect(last?.history.slice(1)).toEqual([
    { role: 'user', content: 'Hello' },
    { role: 'user', content: 'Again' },
    { role: 'assistant', content: '…', quickReplies: ['Yes, do it'] },
    { role: 'user', content: 'Yes, do it' },
  ]);
});
