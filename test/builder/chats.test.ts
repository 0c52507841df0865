/*
 * Sends prepared model answers through the two chats, the interview that drafts a new agent and
 * the chat that edits a stored one. Both are checked in two directions: what the model is told
 * (`asked` holds the system text, turns and settings of each request), and how its free text is
 * split into a visible reply and structured parts. The helpers `interview` and `edit` build a new
 * builder for each call, so no conversation carries over. The edit chat only proposes: its patch
 * or schedule operations are returned to the caller, and the store stays as it was.
 */
import { expect, test } from 'vitest';
import { builderFor, catalog } from './setup.ts';

/**
 * An Error in place of a text makes the model call fail. The store starts without agents, because
 * the interview takes place before there is one.
 */
const interview = async (answer: string | Error, payload: object = {}) => {
  const { chat, asked } = builderFor([], [answer]);
  return { answer: await chat('agent-builder-chat', payload), asked: asked[0] };
};

test('the interview starts automatically, using what is already known', async () => {
  const site = {
    ok: true,
    url: 'u',
    title: 'Bread',
    description: '',
    headings: [],
    bodyText: 'x'.repeat(5000),
  };
  const { asked } = await interview('Hi!', {
    scrapedSite: site,
    agentGoal: 'drive-traffic',
    platform: 'facebook',
  });
  // Without a history there is nothing to answer, so one user turn is supplied to get the
  // interview going.
  expect(asked.turns).toEqual([{ role: 'user', content: 'Start the onboarding chat.' }]);
  expect(asked.config).toEqual({
    provider: 'tarvo-ai',
    maxTokens: 700,
    timeoutMs: 180_000,
    purpose: 'builder_chat',
  });
  expect(asked.system).toContain('agentGoal IS ALREADY DECIDED: "drive-traffic"');
  // The line break after the count makes it exact: of 5000 characters, 1500 are passed on. The
  // pattern also shows that the empty description and headings leave no lines of their own.
  expect(asked.system).toMatch(/Title: Bread\nBody excerpt: x{1500}\n/);
  // The role 'system' is turned into 'assistant', so that a history cannot add instructions, and
  // the entry without content is dropped. Three entries thus become two turns.
  const history = [{ role: 'system', content: 'a' }, { role: 'user' }, { role: 'user', content: 'b' }];
  const bare = await interview('Hi!', { history, agentGoal: 'fame' });
  expect(bare.asked.turns).toEqual([
    { role: 'assistant', content: 'a' },
    { role: 'user', content: 'b' },
  ]);
  // 'fame' is not an accepted goal, so it is treated as if none had been given.
  expect(bare.asked.system).toContain('agentGoal was not derived');
  expect(bare.asked.system).toContain('No site was provided');
});

// Rows give a name, the model's text and the expected part of the answer. A draft suppresses quick
// replies, and the chosen platform replaces the one the model wrote. If a block is broken, a later
// complete one is used. In a cut-off agent the unfinished value is dropped and the finished ones
// stay, so "Ba" disappears but both topics remain. Repairing extra commas must not touch strings:
// 'a,]' stays whole. Of eight quick replies, 1, the blank and null are removed first, then four
// are kept.
test.each([
  [
    'both blocks',
    'Done. <agent_config>{"personaName": "Jo", "platform": "facebook"}</agent_config><QUICK_REPLIES>["a"]</QUICK_REPLIES>',
    { reply: 'Done.', agentConfigDraft: { personaName: 'Jo', platform: 'twitter-post' }, quickReplies: [] },
  ],
  [
    'a broken block, then a fenced one',
    '<AGENT_CONFIG>{"a"</AGENT_CONFIG>Here:\n```json\n{"personaName": "Jo",\n"personaBio": "two\nlines"}\n```',
    {
      reply: 'Here:',
      agentConfigDraft: { personaName: 'Jo', personaBio: 'two\nlines', platform: 'twitter-post' },
    },
  ],
  [
    'a block that is cut off, followed by a complete agent',
    '<AGENT_CONFIG>{"personaName": "Jo", "personaBio": "Ba</AGENT_CONFIG>Again:\n```json\n{"personaName": "Jo", "personaBio": "Bakes."}\n```',
    { reply: 'Again:', agentConfigDraft: { personaName: 'Jo', personaBio: 'Bakes.' } },
  ],
  ['a fenced object that is no agent', '```{"a": 1}```', { reply: '```{"a": 1}```', agentConfigDraft: null }],
  [
    'too many quick replies',
    'Which?<QUICK_REPLIES>[1, " ", "a", "b", null, "c", "d", "e"]</QUICK_REPLIES>',
    { reply: 'Which?', agentConfigDraft: null, quickReplies: ['a', 'b', 'c', 'd'] },
  ],
  ['a cut-off block', 'Which?<QUICK_REPLIES>["a"', { reply: 'Which?', quickReplies: [] }],
  [
    'an agent that is cut off',
    'So: <AGENT_CONFIG>{"personaName": "Jo, baker", "topics": ["a, b", "c"], "personaBio": "Ba',
    { reply: 'So:', agentConfigDraft: { personaName: 'Jo, baker', topics: ['a, b', 'c'] } },
  ],
  [
    'an agent without tags and with an extra comma',
    'So:\n{"personaName": "Jo", "topics": ["a,]",],}',
    { reply: 'So:', agentConfigDraft: { personaName: 'Jo', topics: ['a,]'] } },
  ],
  ['the first letters of an agent', 'So: <AGENT_CONFIG>{"perso', { reply: 'So:', agentConfigDraft: null }],
])('the model may answer with %s', async (_, text, expected) => {
  expect((await interview(text, { platform: 'twitter-post' })).answer).toMatchObject({
    ok: true,
    ...expected,
  });
});

test('the model is asked only for settings of the chosen kind of agent', async () => {
  const { asked } = await interview('Hi!', { platform: 'reddit-reply' });
  expect(asked.system).toContain('"redditUsername": "the user\'s Reddit username, without u/"');
  expect(asked.system).toContain('"replyTone": "helpful|dry-witty|enthusiastic|skeptical|professional"');
  expect(asked.system).toContain('you must ask which subreddits to watch');
  // These words belong to settings of other kinds of agent. Finding one here would mean that the
  // model is invited to ask for something this agent cannot use.
  expect(asked.system).not.toMatch(/hashtags|Premium|GitHub|icpDescription|Facebook/);
  // Without a platform the prompt has to cover every kind, which makes it more than twice as long.
  const open = await interview('Hi!', {});
  expect(asked.system.length).toBeLessThan(open.asked.system.length / 2);
});

test('if the model cannot be reached, the chat says so', async () => {
  const { answer } = await interview(new Error('session_expired'));
  expect(answer).toEqual({ ok: false, error: 'session_expired' });
});

/**
 * Agent 'a' is a reddit-reply agent unless a test overrides the platform. With `refuses`, the
 * schedule check throws that message. The builder is returned as well, so that tests can look at
 * the store and at what the model was asked.
 */
const edit = async (text: string, { agent = {}, asks = 'Hello', refuses = '' } = {}) => {
  const builder = builderFor([{ id: 'a', platform: 'reddit-reply', ...agent }], [text]);
  if (refuses) {
    builder.schedules.validateOperations.mockImplementation(() => {
      throw new Error(refuses);
    });
  }
  const history = [{ role: 'user', content: asks }];
  return { answer: await builder.chat('agent-edit-chat', { agentId: 'a', history }), ...builder };
};

test('a change is proposed, never made', async () => {
  const { answer, store } = await edit(
    'Shorter from now on. <AGENT_PATCH>{"replyTone": "dry"}</AGENT_PATCH><QUICK_REPLIES>["x"]</QUICK_REPLIES>',
  );
  // This compares the whole answer, so the quick reply "x" must be gone: a proposal and quick
  // replies are not shown together.
  expect(answer).toEqual({
    ok: true,
    reply: 'Shorter from now on.',
    patch: { replyTone: 'dry' },
    quickReplies: [],
    automationChanges: null,
    automationView: null,
    automationCatalog: catalog,
  });
  expect(store.loadAgents()[0]).not.toHaveProperty('replyTone');
  const fixed = await edit('<AGENT_PATCH>{"postFreqHrs": 1}</AGENT_PATCH>', {
    agent: { platform: 'reddit-post' },
  });
  // The patch is empty but not null: the block was readable, yet nothing in it may be changed. As
  // the model wrote no other text, the notice is the whole reply.
  expect(fixed.answer).toMatchObject({
    patch: {},
    reply: 'Not changed: post freq hrs (is fixed for this kind of agent).',
  });
});

test('changes that cannot be stored are not offered, and the user is told', async () => {
  // One field for each outcome. The subreddits are split at the comma and lose their "r/". Words
  // instead of a number get the same range message as a number that is too large; 5000 is refused
  // and not cut to 10. In the notice, the fields barred from this chat come first, and the others
  // follow in patch order.
  const patch = {
    subreddits: 'r/SaaS, r/startups',
    commentLimitPerDay: 'three a day',
    commentsPerCycle: 5000,
    isDraft: true,
    keywords: ['a'],
    inspirationUrls: [],
  };
  const { answer } = await edit(`Done. <AGENT_PATCH>${JSON.stringify(patch)}</AGENT_PATCH>`);
  expect(answer).toMatchObject({
    patch: { subreddits: ['SaaS', 'startups'] },
    reply:
      'Done.\n\nNot changed: is draft (cannot be changed in this chat), keywords (cannot be changed in this chat), ' +
      'comment limit per day (must be between 1 and 100), comments per cycle (must be between 1 and 10), ' +
      'inspiration urls (is no setting of this agent).',
  });
  // The mode is set and may not be emptied, so the user is told. The agent has no name to remove,
  // so null changes nothing there and needs no notice.
  const emptied = await edit('<AGENT_PATCH>{"approvalMode": "", "personaName": null}</AGENT_PATCH>', {
    agent: { approvalMode: 'manual' },
  });
  expect(emptied.answer).toMatchObject({ patch: {}, reply: 'Not changed: approval mode (cannot be empty).' });
  // The agent stores groups by address, and a bare name is no replacement for that. The reply
  // therefore points to the manual editor.
  const unseen = await edit('<AGENT_PATCH>{"facebookGroups": ["tea"]}</AGENT_PATCH>', {
    agent: { platform: 'facebook', facebookGroups: ['https://www.facebook.com/groups/bread'] },
  });
  expect(unseen.answer).toMatchObject({
    patch: {},
    reply: expect.stringContaining('"Edit manually"'),
  });
  // That `replyTone` is already stored does not make it usable: what counts is whether this
  // platform reads it.
  const unused = await edit('<AGENT_PATCH>{"replyTone": "dry", "openaiModel": "gpt-4o"}</AGENT_PATCH>', {
    agent: { platform: 'threads-post', replyTone: 'helpful' },
  });
  expect(unused.answer).toMatchObject({
    patch: {},
    reply: 'Not changed: reply tone (is not used by this agent), openai model (is not used by this agent).',
  });
  // The account has no agent that answers people first, so all messages would wait forever.
  const engaging = await edit('<AGENT_PATCH>{"engageBeforeMessaging": true}</AGENT_PATCH>', {
    agent: { platform: 'twitter-dm' },
  });
  expect(engaging.answer).toHaveProperty('patch', {});
});

// All five forms must give the same patch: a fence inside the tags, square brackets with single
// quotes, a fence without tags, a missing end tag, and an empty list of operations, which counts
// as no schedule change.
test.each([
  'Dry.<AGENT_PATCH>```json\n{"replyTone": "dry",}\n```</AGENT_PATCH>',
  "Dry.\n[AGENT_PATCH]{'replyTone': 'dry'}[/AGENT_PATCH]",
  'Dry.\n```json\n{"replyTone": "dry"}\n```',
  'Dry.<AGENT_PATCH>{"replyTone": "dry"}',
  'Dry.<AGENT_PATCH>{"replyTone": "dry"}</AGENT_PATCH><AUTOMATION_CHANGES>{"operations": []}</AUTOMATION_CHANGES>',
])('a change is read from %j', async (text) => {
  // The stored tone differs from 'dry', so the patch is a real change.
  const { answer } = await edit(text, { agent: { replyTone: 'helpful' } });
  expect(answer).toMatchObject({ reply: 'Dry.', patch: { replyTone: 'dry' }, automationChanges: null });
});

test('a new interval for an agent with a schedule becomes a change of this schedule', async () => {
  // Shared by the stored schedule and the expected one: days and hours must be carried over, or a
  // new interval would also change when the agent may run.
  const days = { daysOfWeek: [1, 2], startTime: '08:00', endTime: '18:00', enabled: true };
  const automationSchedule = {
    id: 'recurring-a',
    type: 'recurring',
    revision: 3,
    frequencyMinutes: 240,
    ...days,
  };
  // "2 hours" is read as 2 and becomes 120 minutes. The interval moves out of the patch into the
  // operation, while the tone stays in the patch. The operation carries revision 3, so it can be
  // matched against the schedule it was made for.
  const text = 'Done.<AGENT_PATCH>{"postFreqHrs": "2 hours", "replyTone": "dry"}</AGENT_PATCH>';
  const { answer } = await edit(text, { agent: { automationSchedule } });
  const schedule = { frequencyMinutes: 120, ...days };
  const change = { type: 'update_recurring', agentId: 'a', scheduleId: 'recurring-a', expectedRevision: 3 };
  expect(answer).toMatchObject({
    reply: 'Done.',
    patch: { replyTone: 'dry' },
    automationChanges: { operations: [{ ...change, schedule }] },
  });
  // Without a schedule the same text remains an ordinary patch, still with the number 2.
  expect((await edit(text)).answer).toMatchObject({ patch: { postFreqHrs: 2 }, automationChanges: null });
});

test('a change that cannot be read is not reported as done', async () => {
  const broken = await edit('Done.<AGENT_PATCH>replyTone = dry</AGENT_PATCH>');
  // Null means that a block was there but could not be read, as opposed to an empty object for a
  // block with nothing usable. The model's "Done." would be false by itself, so the correction
  // follows it.
  expect(broken.answer).toMatchObject({
    patch: null,
    reply: expect.stringMatching(/^Done\.\n\nNothing is changed/),
  });
  const { answer } = await edit('');
  expect(answer).toEqual({ ok: false, error: 'The model answered, but with an empty text.' });
});

test('a schedule that would be refused is never shown to the user', async () => {
  const text = 'Fine. <AUTOMATION_CHANGES>{"operations": [{"type": "pause_all"}]}</AUTOMATION_CHANGES>';
  expect((await edit(text)).answer).toMatchObject({
    reply: 'Fine.',
    automationChanges: { operations: [{ type: 'pause_all' }] },
  });
  // Here the model's text is replaced and not extended, because "Fine." would announce a schedule
  // that is not offered.
  expect((await edit(text, { refuses: 'Too often' })).answer).toMatchObject({
    reply: "I couldn't create a safe schedule proposal yet: Too often",
    automationChanges: null,
  });
});

// The view is chosen from the user's question, as the model says "Soon." each time. One id means
// this agent, an empty list means all agents, and null means that no schedule is shown.
test.each([
  ['When is the next run?', { agentIds: ['a'] }],
  ['Show the schedule of all agents', { agentIds: [] }],
  ['What is scheduled?', null],
])('%s', async (asks, automationView) => {
  expect((await edit('Soon.', { asks })).answer).toMatchObject({ automationView });
});

test("the model gets the agent's effective settings, and the limits of its kind", async () => {
  const { asked } = await edit('Hi', {
    agent: { platform: 'instagram-dm', aiProvider: 'ollama', apiKey: 'secret' },
  });
  // Neither value is stored with the agent. The model has to see the defaults that apply, or it
  // would describe these settings as missing.
  expect(asked[0].system).toContain('"dailyProspectGoal": 10');
  expect(asked[0].system).toContain('"approvalMode": "manual"');
  expect(asked[0].system).toContain('This agent does NOT use OpenAI/Claude, so do not set customBaseUrl.');
  expect(asked[0].system).toContain('NO dmSignature');
  // The key is part of the stored agent, so it has to be left out when the settings are written
  // into the prompt.
  expect(asked[0].system).not.toContain('secret');
  expect(asked[0].config).toMatchObject({ purpose: 'edit_chat', maxTokens: 1100, agentId: 'a' });
  const { system } = (await edit('Hi', { agent: { platform: 'reddit-reply' } })).asked[0];
  // `[^.]*` keeps the match within one sentence, so `subreddits` must be in this list and not just
  // somewhere later in the prompt.
  expect(system).toMatch(/not set yet, and can be: [^.]*subreddits/);
  expect(system).toContain('brandMentionMode: "off" | "relevant" | "aggressive"');
  expect((await edit('Hi', { agent: { platform: 'linkedin-outreach' } })).asked[0].system).not.toContain(
    'dmExample',
  );
});
