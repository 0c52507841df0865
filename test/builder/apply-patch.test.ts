/*
 * Runs the function that applies a patch to a stored agent and checks three outcomes: the answer,
 * what the store holds afterwards, and which side effects were started. Each test seeds its own
 * builder with agents, calls `apply`, and reads the store again, because an answer alone would not
 * prove that anything was saved. Mocks for writing a voice or a customer profile also change the
 * store while `apply` is waiting, which shows how it treats edits that arrive in between.
 */
import { expect, test, vi } from 'vitest';
import { loadMemory, saveMemory } from '../../src/generation/generation.ts';
import { configRevision } from '../../src/store/store.ts';
import { builderFor, VOICE } from './setup.ts';

/**
 * Tests spread this agent and override single fields. The values matter: `nextRunAt` is set so
 * that a reset is visible, and `generatedPersona` is 'Old' so that a new voice can be told from
 * the stored one.
 */
const ada = {
  id: 'ada',
  platform: 'reddit-reply',
  personaName: 'Ada',
  personaBio: 'Baker',
  generatedPersona: 'Old',
  schedulerOn: true,
  nextRunAt: 5,
  postFreqHrs: 4,
  topics: ['bread'],
  keywords: ['dough'],
};

test('an agent that is switched to review keeps its schedule, and all pages are told', async () => {
  const { apply, store, host, events } = builderFor([ada]);
  const changed = { ...ada, approvalMode: 'manual' };
  // Only `approvalMode` may get through. The other three fields are dropped without an error, so
  // the platform stays 'reddit-reply', the scheduler stays on, and the tracked `fields` list names
  // one entry.
  const patch = { approvalMode: 'manual', platform: 'facebook', schedulerOn: false, isDraft: true };
  expect(await apply({ agentId: 'ada', patch })).toEqual({
    ok: true,
    agent: expect.objectContaining(changed),
    warning: null,
  });
  expect(store.loadAgents()).toMatchObject([changed]);
  expect(events).toEqual([['calendar-updated', { agentsChanged: true }]]);
  expect(host.trackEvent).toHaveBeenCalledWith('agent_ai_edited', {
    agent_id: 'ada',
    fields: ['approvalMode'],
    mode_changed: 'review',
    voice_profile_regenerated: false,
  });
});

test('an agent that always needs review keeps its stored mode', async () => {
  const post = { id: 'post', platform: 'reddit-post', approvalMode: 'manual' };
  const { apply } = builderFor([post]);
  // The wish for 'auto' is ignored rather than refused: the answer is still ok, and the agent in
  // it still says 'manual'.
  const patch = { approvalMode: 'auto', healthPausedAt: null };
  expect(await apply({ agentId: 'post', patch })).toMatchObject({ ok: true, agent: post });
});

test.each(['', ' ', null, undefined])(
  'a change to %j takes nothing away that protects the user',
  async (nothing) => {
    const careful = {
      ...ada,
      approvalMode: 'manual',
      brandMentionMode: 'off',
      productDesc: 'Bread',
      redditUsername: 'ada',
    };
    const { apply, store, company } = builderFor([careful]);
    // The pattern picks personaName, personaBio, approvalMode, brandMentionMode, productDesc and
    // redditUsername. It leaves out generatedPersona, which does not begin with "persona".
    const names = [...Object.keys(careful).filter((name) => /^persona|Mode$|^product|^reddit/.test(name))];
    // `mentionPhrase` is the counterexample: this field may be emptied, so the rule is about
    // certain fields and not about empty values in general.
    const patch = { ...Object.fromEntries(names.map((name) => [name, nothing])), mentionPhrase: '' };
    expect(await apply({ agentId: 'ada', patch })).toMatchObject({ ok: true });
    expect(store.loadAgents()).toMatchObject([{ ...careful, mentionPhrase: '' }]);
    expect(company.generateVoiceProfile).not.toHaveBeenCalled();
  },
);

// Each payload is wrong in one respect only: a patch that is an array, an unknown id, or a
// revision that does not match. That way each message can be tied to its own check.
test.each([
  [{ agentId: 'ada', patch: ['approvalMode'] }, 'Invalid patch'],
  [{ agentId: 'bob', patch: { approvalMode: 'manual' } }, 'Agent not found'],
  [
    { agentId: 'ada', patch: { approvalMode: 'manual' }, expectedRevision: 'old' },
    'Agent configuration changed since it was inspected. Inspect it again before editing.',
  ],
])('%j is refused and changes nothing', async (payload, error) => {
  const { apply, store, events } = builderFor([ada]);
  expect(await apply(payload)).toMatchObject({ ok: false, error });
  // The array also fixes the number of agents at one, so an unknown id must not add an agent.
  expect(store.loadAgents()).toEqual([expect.not.objectContaining({ approvalMode: 'manual' })]);
  expect(events).toEqual([]);
});

test('a new bio gives a new voice, without old examples and without losing changes made meanwhile', async () => {
  const { apply, store, company } = builderFor([ada]);
  saveMemory(store.getMemoryFile('ada'), { entries: [{ id: '1' }], feedback: [], rules: [] } as never);
  // The store is written while the voice is being made. `apply` must therefore merge its result
  // into the agent as it is then; saving the copy it read at the start would lose 'by hand'.
  company.generateVoiceProfile.mockImplementation(async () => {
    store.saveAgents([{ ...store.loadAgents()[0], mentionPhrase: 'by hand' }]);
    return VOICE;
  });
  await apply({ agentId: 'ada', patch: { personaBio: 'Miller' } });
  expect(store.loadAgents()[0]).toMatchObject({
    personaBio: 'Miller',
    generatedPersona: 'New voice',
    mentionPhrase: 'by hand',
    topics: ['ovens'],
    keywords: ['dough'],
  });
  expect(loadMemory(store.getMemoryFile('ada')).entries).toEqual([]);
  // A failed voice does not undo the edit. The new bio is saved, the voice from the first call
  // stays, and the failure is reported only as a warning.
  company.generateVoiceProfile.mockRejectedValue(new Error('Timeout'));
  expect(await apply({ agentId: 'ada', patch: { personaBio: 'Cook' } })).toMatchObject({
    ok: true,
    warning: expect.stringContaining('could not be regenerated (Timeout)'),
    agent: { personaBio: 'Cook', generatedPersona: 'New voice' },
  });
});

test('if the agent changes while its voice is being written, nothing is saved', async () => {
  const { apply, store, company } = builderFor([ada]);
  // The revision is taken before the call and goes stale during it. Without an expected revision,
  // as in the test above, a change made meanwhile is merged; with one, the whole patch is given
  // up.
  const expectedRevision = configRevision(store.loadAgents()[0]);
  company.generateVoiceProfile.mockImplementation(async () => {
    store.saveAgents([{ ...store.loadAgents()[0], replyTone: 'dry' }]);
    return VOICE;
  });
  const answer = await apply({ agentId: 'ada', patch: { personaBio: 'Miller' }, expectedRevision });
  expect(answer).toMatchObject({
    code: 'stale_revision',
    currentRevision: configRevision(store.loadAgents()[0]),
  });
  // Both halves matter: the bio is not saved, and the tone written meanwhile is not rolled back.
  expect(store.loadAgents()[0]).toMatchObject({ personaBio: 'Baker', replyTone: 'dry' });
});

test('a new interval starts now', async () => {
  const { apply, store, startAgentScheduler } = builderFor([ada]);
  // The text '4' equals the stored number 4 once it is converted, so this is no change and the
  // timer must not restart.
  await apply({ agentId: 'ada', patch: { postFreqHrs: '4' } });
  expect(startAgentScheduler).not.toHaveBeenCalled();
  await apply({ agentId: 'ada', patch: { postFreqHrs: 2 } });
  expect(startAgentScheduler).toHaveBeenCalledWith('ada');
  // The old time, 5, belonged to the four-hour interval and must not survive the change.
  expect(store.loadAgents()[0].nextRunAt).toBeNull();
});

test('an agent with a schedule gets the new interval there, and keeps it after the account has rested', async () => {
  // The schedule counts in minutes: 240 are the four hours of `postFreqHrs`. Six hours become 360,
  // and the revision goes from 3 to 4.
  const automationSchedule = { id: 'recurring-ada', type: 'recurring', frequencyMinutes: 240, revision: 3 };
  const { apply, store } = builderFor([{ ...ada, preRateLimitFreqMinutes: 60, automationSchedule }]);
  await apply({ agentId: 'ada', patch: { postFreqHrs: 6 } });
  const [agent] = store.loadAgents();
  expect(agent).toMatchObject({ automationSchedule: { frequencyMinutes: 360, revision: 4 }, postFreqHrs: 6 });
  // The remembered 60 minutes have to go, or they could later replace the new interval.
  expect(agent.preRateLimitFreqMinutes).toBeUndefined();
  // 48 hours are refused for this schedule, not cut down to a permitted value.
  expect(await apply({ agentId: 'ada', patch: { postFreqHrs: 48 } })).toMatchObject({ ok: false });
});

test('what was found out about a product or its customers is not used for others', async () => {
  const known = { productSummary: 'Bread', expandedDescription: 'Cafés', searchKeywords: ['bread'] };
  const dm = {
    id: 'dm',
    platform: 'twitter-dm',
    onboardingComplete: true,
    productUrl: 'https://bread.example/',
    icpProfile: known,
  };
  const { apply, store, company } = builderFor([dm]);
  // Returns the profile from the answer, which is what can be used before the new one is ready. It
  // then waits until the profile 'New' is stored and puts `known` back, so that each call starts
  // from the same profile.
  const change = async (patch: object) => {
    const answer = await apply({ agentId: 'dm', patch });
    const used = answer?.ok ? answer.agent.icpProfile : 'refused';
    await vi.waitFor(() => expect(store.loadAgents()[0].icpProfile).toEqual({ productSummary: 'New' }));
    store.saveAgents([{ ...store.loadAgents()[0], icpProfile: known }] as never);
    return used;
  };
  // How much of the profile survives depends on the change: a new customer description replaces
  // only that part, a new product text empties only the summary, and another product address drops
  // everything.
  expect(await change({ icpDescription: 'Hotels' })).toMatchObject({
    ...known,
    expandedDescription: 'Hotels',
  });
  expect(await change({ productDesc: 'Rolls' })).toMatchObject({ ...known, productSummary: '' });
  expect(await change({ productUrl: 'gym.example' })).toBeNull();
  company.generateIcpProfile.mockClear();
  // The address was stored by the change to 'gym.example'. Written with scheme and slash it still
  // counts as the same site, so no new profile is made.
  await apply({ agentId: 'dm', patch: { productUrl: 'https://gym.example/', personaName: 'Ada' } });
  expect(company.generateIcpProfile).not.toHaveBeenCalled();
});

test('if another program changes the endpoint, the key is not sent there', async () => {
  const { apply, store } = builderFor([{ ...ada, aiProvider: 'openai', apiKey: 'secret' }]);
  const patch = { customBaseUrl: 'https://proxy.example' };
  await apply({ agentId: 'ada', patch });
  expect(store.loadAgents()[0].apiKey).toBe('secret');
  // The second argument says where the change comes from. Without it the key was kept for the new
  // endpoint; with 'mcp-api' the same kind of change empties the key.
  await apply({ agentId: 'ada', patch: { customBaseUrl: 'https://evil.example' } }, 'mcp-api');
  expect(store.loadAgents()[0].apiKey).toBe('');
});
