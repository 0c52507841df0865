/*
 * Runs the set-up handlers of the builder against a temporary store, and checks what they save,
 * what they answer and which events they report. A test puts agents into the store, sends payloads
 * through ask, and reads the result back with stored or directly from the store. The payloads
 * matter as much as the agents: a list in _changedFields limits what is written, while one-time
 * answers steer a call without being saved. The later tests follow the links between agents, where
 * finishing or linking one agent finds or creates a companion.
 */
import { basename } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createBuilder } from '../../src/builder/builder.ts';
import { completionEvents } from '../../src/builder/completion-events.ts';
import type { Agent, Channel, OnboardingConfig, PayloadOf } from '../../src/shared/shared.ts';
import { testHost } from '../shell/host.ts';

/**
 * Agents may be given with just the fields that matter to a test, since the casts let incomplete
 * records through. The inner constant named test hides the imported function for the length of
 * this body.
 */
function setup(agents: Partial<Agent>[] = []) {
  const test = testHost();
  test.store.saveAgents(agents as Agent[]);
  const startAgentScheduler = vi.fn();
  // The scheduler start is the one service supplied. A handler that needs the model or the
  // schedules cannot run with this set-up; builderFor in setup.ts supplies those too.
  const { handlers } = createBuilder(test.host, { startAgentScheduler } as never);
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await handlers[channel]?.(payload, { via: 'app' })) as unknown as Record<string, unknown>;
  // Loads the agents again on every call, so an assertion sees what was saved and not an object
  // that an earlier step still holds.
  const stored = (id: string) => test.store.loadAgents().find((agent) => agent.id === id);
  return { ...test, startAgentScheduler, ask, stored };
}
const finished = { id: 'a', platform: 'reddit-reply', personaName: 'Ada', onboardingComplete: true } as const;

test('an unfinished set-up stays a draft, and saving never finishes an agent', async () => {
  const { ask, stored, events, store } = setup([finished]);
  const first = await ask('save-onboarding-config', { agentId: 'new', platform: 'facebook' });
  expect(first).toMatchObject({ ok: true, agentId: 'new', agent: { id: 'new', isDraft: true } });
  // The platform is absent from this payload and must survive from the first save, which shows
  // that a draft grows from call to call.
  await ask('save-onboarding-config', { agentId: 'new', topics: ['a'], _changedFields: ['topics'] });
  expect(stored('new')).toMatchObject({ platform: 'facebook', isDraft: true, topics: ['a'] });
  expect(events).toHaveLength(2);

  // A draft that was written in a trial for one site is not offered for another.
  const draft = { id: 'd', type: 'post', content: 'Bread', status: 'pending', context: {}, generatedAt: 1 };
  // The same draft lies under two agents, so that the later check can tell clearing one agent's
  // list from clearing the whole backlog.
  store.savePendingBacklog({ new: [draft], a: [draft] } as never);
  // Saving other fields must leave the backlog alone; the next save, from facebook to instagram,
  // is what empties the list of this agent.
  await ask('save-onboarding-config', { agentId: 'new', topics: ['b'], _changedFields: ['topics'] });
  expect(store.loadPendingBacklog()).toMatchObject({ new: [draft], a: [draft] });
  await ask('save-onboarding-config', { agentId: 'new', platform: 'instagram' });
  expect(store.loadPendingBacklog()).toMatchObject({ new: [], a: [draft] });

  // The payload says false, but an agent that was finished stays finished, while the biography in
  // the same payload is still saved.
  await ask('save-onboarding-config', { agentId: 'a', onboardingComplete: false, personaBio: 'Bakes' });
  expect(stored('a')).toMatchObject({ onboardingComplete: true, isDraft: false, personaBio: 'Bakes' });
});

test('only what the page changed is written', async () => {
  const { ask, stored } = setup([finished]);
  const payload = { agentId: 'a', personaName: 'Old', id: 'b', keywords: ['new'], platform: 'facebook' };
  // Of these four names just keywords takes effect. The two ids must not be changed by a page, and
  // the last name has no value in the payload. The name and the platform are in the payload with
  // other values but not in this list, so the agent keeps Ada and reddit-reply.
  const _changedFields = ['keywords', 'id', 'agentId', 'missing'];
  await ask('save-onboarding-config', { ...payload, _changedFields } as OnboardingConfig);
  expect(stored('a')).toMatchObject({ ...finished, keywords: ['new'] });
  expect(Object.keys(stored('a') ?? {})).not.toContain('_changedFields');
});

test('an agent that was deleted meanwhile is not partly restored', async () => {
  const { ask, store } = setup();
  // A list of changed fields means that the page edits an existing agent. Creating one from it
  // would leave a record with a name and no platform, so the call has to fail. Without such a list
  // an unknown id starts a draft, as in the first test.
  const change = { agentId: 'gone', personaName: 'Ada', _changedFields: ['personaName'] };
  expect(await ask('save-onboarding-config', change)).toMatchObject({ ok: false });
  expect(store.loadAgents()).toEqual([]);
});

test('finishing an agent shows it, remembers the company, and forgets one-time answers', async () => {
  const { ask, stored, store, host } = setup([
    { ...finished, id: 'new', onboardingComplete: false, isDraft: true },
  ]);
  // Two of these answers contradict each other on purpose: the trial is both skipped and
  // successful. The expected events contain trial_run_skipped and no completed run, so skipping
  // takes precedence.
  const said = { trialSkipped: true, trialExecutionOk: true, resetLearning: false };
  const answer = await ask('complete-onboarding', { agentId: 'new', personaBio: 'Bakes', ...said });
  expect(answer).toMatchObject({
    ok: true,
    agentId: 'new',
    agent: { isDraft: false, onboardingComplete: true },
  });
  // The answer that is false is checked as well, because the flags must be removed by name and not
  // by whether they are set.
  for (const flag of Object.keys(said)) expect(stored('new')).not.toHaveProperty(flag);
  // The name comes from the stored draft and the biography from this payload, so the company has
  // to be taken from the merged agent and not from either alone.
  expect(store.loadDefaults().company).toMatchObject({ personaName: 'Ada', personaBio: 'Bakes' });
  expect(vi.mocked(host.trackEvent).mock.calls.map(([event]) => event)).toEqual([
    'agent_created',
    'trial_run_skipped',
  ]);
});

test('an interval that was chosen while the account rests is kept afterwards', async () => {
  // The agent currently runs every 4 hours and has 2 remembered from before the rest.
  const { ask, stored } = setup([{ ...finished, postFreqHrs: 4, preRateLimitFreqHrs: 2 }]);
  await ask('complete-onboarding', { agentId: 'a', _changedFields: [] });
  expect(stored('a')).toMatchObject({ preRateLimitFreqHrs: 2 });
  // Choosing 1 hour makes the remembered 2 obsolete, so it has to go; if it stayed, it could later
  // replace the user's newer choice. The call before this one changed no field and therefore had
  // to keep it.
  await ask('complete-onboarding', { agentId: 'a', postFreqHrs: 1, _changedFields: ['postFreqHrs'] });
  expect(stored('a')).not.toHaveProperty('preRateLimitFreqHrs');
});

test('what was learned is deleted if the user asks for it and the voice has changed', async () => {
  const { ask, store, put, json } = setup([{ ...finished, generatedPersona: 'new voice' }]);
  const file = basename(store.getMemoryFile('a'));
  const entry = { at: '2026-01-01', platform: 'reddit', category: 'posts', text: 'x' };
  put(file, { version: 1, entries: [entry], feedback: [], rules: [] });
  // The payload carries the voice as it was when the page opened, to be compared with the
  // generatedPersona that is stored. The wish to reset is the same in both calls, so the voice
  // alone decides the outcome.
  const complete = (_voiceBefore: string) =>
    ask('complete-onboarding', { agentId: 'a', resetLearning: true, _voiceBefore, _changedFields: [] });
  // This equals the stored voice, so the entry survives although the user asked for a reset.
  await complete('new voice');
  expect(json(file).entries).toHaveLength(1);
  await complete('old voice');
  expect(json(file).entries).toEqual([]);
  // The old voice serves the comparison and must not become a field of the agent.
  expect(store.loadAgents()[0]).not.toHaveProperty('_voiceBefore');
});

// The columns are the name of the case, the fields laid over the finished agent, the payload, the
// expected events in order, and properties that the last of these events must have.
test.each<[string, Partial<Agent>, OnboardingConfig, string[], object]>([
  ['an edit', { onboardingComplete: true }, { trialSkipped: true }, ['agent_updated'], {}],
  ['a resumed draft', { onboardingComplete: true, isDraft: true }, {}, ['agent_created'], {}],
  [
    'a post that failed',
    { platform: 'threads-post' },
    { trialExecutionOk: false },
    ['agent_created', 'trial_run_completed'],
    { trial_post_ok: false, trial_reply_ok: false, trial_review_ok: false, trial_succeeded: false },
  ],
  [
    'a reply',
    {},
    { trialExecutionOk: true },
    ['agent_created', 'trial_run_completed'],
    { trial_post_ok: false, trial_reply_ok: true, trial_succeeded: true },
  ],
  [
    'a business profile',
    { platform: 'email-outreach' },
    {},
    ['agent_created', 'outreach_profile_setup_completed'],
    { profile_id: 'a', has_contact_rules: false },
  ],
])('%s is counted with the right events', (_name, before, payload, names, last) => {
  const agent = { ...finished, ...before } as Agent;
  // A row that sets onboardingComplete itself passes the agent as its own earlier state; the other
  // rows pass undefined, as for an agent that did not exist. Thus the edit gives agent_updated,
  // while the resumed draft, which has an earlier state but is still marked as a draft, gives
  // agent_created.
  const events = completionEvents('onboardingComplete' in before ? agent : undefined, agent, payload);
  expect(events.map(({ event }) => event)).toEqual(names);
  expect(events.at(-1)?.properties).toMatchObject(last);
});

test('Instagram search terms are updated with the new keywords if the agent has its own', async () => {
  const agent: Agent = { id: 'a', platform: 'instagram-dm', instagramDiscoveryTerms: ['old'] };
  // Both agents get the same keywords, and differ in whether they have search terms of their own.
  const { ask, stored } = setup([agent, { ...agent, id: 'b', instagramDiscoveryTerms: [] }]);
  for (const agentId of ['a', 'b'])
    await ask('save-onboarding-config', { agentId, dmKeywords: ['New', 'new'] });
  // The two keywords differ in case alone, so one remains, in the spelling that came first. The
  // old term is replaced and not kept beside it.
  expect(stored('a')?.instagramDiscoveryTerms).toEqual(['New']);
  expect(stored('b')?.instagramDiscoveryTerms).toEqual([]);
});

/**
 * The handle is written with an @ and a capital here and as plain ada in the reply agent below.
 * Both have to count as the same account, or the cases with existing reply agents would not be
 * recognised.
 */
const dm = { id: 'dm', platform: 'twitter-dm', twitterHandle: '@Ada', engageBeforeMessaging: true } as const;
const reply = {
  id: 'r1',
  platform: 'twitter-reply',
  twitterHandle: 'ada',
  onboardingComplete: true,
} as const;

// The columns are the name of the case, the other agents in the store, the fields that replace
// those of the DM agent, and the error. With two reply agents for the same account the choice is
// left to the user, and a link to an agent that is gone is not silently replaced by the one that
// would fit.
test.each<[string, Partial<Agent>[], Partial<Agent>, string]>([
  ['no account', [], { twitterHandle: '' }, 'Add your X account before linking a reply agent.'],
  ['two agents', [reply, { ...reply, id: 'r2' }], {}, 'Select which X Reply agent to link.'],
  [
    'a lost agent',
    [reply],
    { linkedTwitterReplyAgentId: 'gone' },
    'The linked reply agent is unavailable. Select another reply agent.',
  ],
])(
  'an X agent that replies first cannot be finished with %s, and nothing is stored',
  async (_name, others, more, error) => {
    const { ask, store } = setup(others);
    expect(await ask('complete-onboarding', { agentId: 'dm', ...dm, ...more })).toEqual({ ok: false, error });
    // The DM agent itself was not in the store before, so its absence shows that the check comes
    // before anything is saved.
    expect(store.loadAgents().map(({ id }) => id)).toEqual(others.map(({ id }) => id));
  },
);

test('its reply agent is found or created, and a new one starts at once', async () => {
  const { ask, store, startAgentScheduler } = setup([{ ...dm, isDraft: true }]);
  const options = { agentId: 'dm', engage: true, follow: false };
  // While the agent is a draft, the companion is merely planned: the answer says so, and the store
  // still holds one agent. It is created when the set-up is finished.
  expect(await ask('configure-x-relationships', options)).toMatchObject({ ok: true, plannedCompanion: true });
  expect(store.loadAgents()).toHaveLength(1);

  await ask('complete-onboarding', { agentId: 'dm', _changedFields: [] });
  // The companion is added behind the agent for which it was created, so the order of the two is
  // fixed.
  const [source, companion] = store.loadAgents();
  expect(companion).toMatchObject({ platform: 'twitter-reply', replyLimitPerDay: 3, approvalMode: 'manual' });
  expect(source.linkedTwitterReplyAgentId).toBe(companion.id);
  expect(startAgentScheduler).toHaveBeenCalledWith(companion.id);
  // Asking again after that finds the linked companion and must not create a second one.
  expect(await ask('configure-x-relationships', options)).toMatchObject({
    created: false,
    companion: { id: companion.id, name: 'Business X Replies' },
  });
});

const post = {
  id: 'post',
  platform: 'reddit-post',
  personaName: 'Acme',
  aiProvider: 'openai',
  apiKey: 'k',
} as const;

// The columns are the name of the case, fields of the post agent, fields of the DM agent, and
// whether the two belong together. Protocol, www, case and path of an address do not count, and
// two different addresses outweigh an equal description. If one address is missing, the
// descriptions are compared without case and punctuation, so "CRM, now!" equals "crm now". The
// Cyrillic names guard against a comparison that drops everything but Latin letters, which would
// leave two equal remainders.
test.each<[string, Partial<Agent>, Partial<Agent>, boolean]>([
  ['the same site', { productUrl: 'https://www.Acme.example/a' }, { productUrl: 'acme.example' }, true],
  [
    'another site',
    { productUrl: 'acme.example', productDesc: 'x' },
    { productUrl: 'b.example', productDesc: 'x' },
    false,
  ],
  [
    'the same words',
    { productUrl: 'acme.example', productDesc: 'CRM, now!' },
    { productDesc: 'crm now' },
    true,
  ],
  ['another name', {}, { personaName: 'Other' }, false],
  ['another name in other letters', { personaName: 'Шуруп' }, { personaName: 'Гайка' }, false],
])(
  'the DM agent of a Reddit post agent is found by its account and name: %s',
  async (_name, mine, theirs, isFound) => {
    const other = { id: 'dm', platform: 'reddit-dm', personaName: 'Acme', ...theirs } as const;
    const { ask, store } = setup([{ ...post, ...mine }, other as Partial<Agent>]);
    const answer = await ask('ensure-reddit-dm-companion', 'post');
    expect(answer).toMatchObject({ ok: true, created: !isFound });
    // Whether found or new, the companion's id must also be written to the post agent, so that the
    // link does not depend on the answer being used.
    expect(store.loadAgents()[0].linkedRedditDmAgentId).toBe(answer.agentId);
    expect(answer.agentId === 'dm').toBe(isFound);
  },
);

test('a new companion agent is not started, and gets no key of another provider', async () => {
  const { ask, store } = setup([post]);
  // The defaults belong to another provider than the post agent. If they were mixed in, the
  // agent's openai key would be sent to the address entered for claude.
  store.saveDefaults({
    ai: { aiProvider: 'claude', apiKey: 'claude-key', customBaseUrl: 'https://own.example' },
  });
  expect(await ask('ensure-reddit-dm-companion', 'none')).toMatchObject({ ok: false });
  expect(await ask('ensure-reddit-dm-companion', 'post')).toMatchObject({ created: true, needsSetup: false });
  // The new agent takes provider and key from the post agent, and waits for the user: its
  // scheduler is off and its texts need approval.
  expect(store.loadAgents()[1]).toMatchObject({
    personaName: 'Acme Reddit DM',
    schedulerOn: false,
    approvalMode: 'manual',
    aiProvider: 'openai',
    apiKey: 'k',
    customBaseUrl: '',
  });
});

const THEIRS = { apiKey: 'their-key', customBaseUrl: 'https://proxy.example' };

// The second column holds what the companion must inherit from the defaults, and undefined stands
// for the agent's own pair. In no row may a key from one side meet an address from the other, even
// though the provider is the same on both.
test.each([
  [{ apiKey: '', customBaseUrl: 'https://other.example' }, undefined],
  [{ apiKey: 'k', customBaseUrl: '' }, undefined],
  [{ apiKey: '', customBaseUrl: '' }, THEIRS],
])(
  'a key stays together with the address for which it was entered: an agent with %j',
  async (own, inherited) => {
    const { ask, store } = setup([{ ...post, ...own }]);
    store.saveDefaults({ ai: { aiProvider: 'openai', ...THEIRS } });
    await ask('ensure-reddit-dm-companion', 'post');
    expect(store.loadAgents()[1]).toMatchObject(inherited ?? own);
  },
);
