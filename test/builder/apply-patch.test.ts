import { expect, test } from 'vitest';
import { createBuilder } from '../../src/builder/builder.ts';
import type { Agent, PayloadOf } from '../../src/shared/shared.ts';
import { testHost } from '../shell/host.ts';

type Payload = PayloadOf<'apply-agent-patch'>;

function setup() {
  const test = testHost();
  const ada = { id: 'ada', platform: 'reddit-reply', personaName: 'Ada', schedulerOn: true, nextRunAt: 5 };
  test.store.saveAgents([ada as Agent]);
  const { handlers } = createBuilder(test.host, { startAgentScheduler() {} });
  const apply = (payload: unknown) => handlers['apply-agent-patch']?.(payload as Payload, { via: 'app' });
  return { ...test, ada, apply };
}

test('an agent that shall ask first keeps its schedule, and every page hears of the change', async () => {
  const { ada, apply, store, host, events } = setup();
  const changed = { ...ada, approvalMode: 'manual' };
  expect(await apply({ agentId: 'ada', patch: { approvalMode: 'manual' } })).toEqual({
    ok: true,
    agent: expect.objectContaining(changed),
    warning: null,
  });
  expect(store.loadAgents()).toMatchObject([changed]);
  expect(events).toEqual([['calendar-updated', { agentsChanged: true }]]);
  await apply({ agentId: 'ada', patch: { healthPausedAt: null } });
  const tracked = { agent_id: 'ada', voice_profile_regenerated: false };
  expect(host.trackEvent).toHaveBeenNthCalledWith(1, 'agent_ai_edited', {
    ...tracked,
    fields: ['approvalMode'],
    mode_changed: 'review',
  });
  expect(host.trackEvent).toHaveBeenNthCalledWith(2, 'agent_ai_edited', {
    ...tracked,
    fields: ['healthPausedAt'],
  });
});

test('an agent that always asks first keeps the mode on its record', async () => {
  const { apply, store, host } = setup();
  const post = { id: 'post', platform: 'reddit-post', approvalMode: 'manual' } as Agent;
  store.saveAgents([post]);
  const patch = { approvalMode: 'auto', healthPausedAt: null };
  expect(await apply({ agentId: 'post', patch })).toMatchObject({ ok: true, agent: post });
  expect(host.trackEvent).toHaveBeenCalledWith('agent_ai_edited', {
    agent_id: 'post',
    fields: ['healthPausedAt'],
    voice_profile_regenerated: false,
  });
});

test.each([
  [{ agentId: 'ada', patch: ['approvalMode'] }, 'Invalid patch'],
  [{ agentId: 'bob', patch: { approvalMode: 'manual' } }, 'Agent not found'],
  [{ agentId: 'ada', patch: { approvalMode: 'manual', platform: 'facebook' } }, 'Not available yet.'],
  [{ agentId: 'ada', patch: { approvalMode: 'manual' }, expectedRevision: 'old' }, 'Not available yet.'],
])('%j is refused and changes nothing', async (payload, error) => {
  const { ada, apply, store, events } = setup();
  expect(await apply(payload)).toEqual({ ok: false, error });
  expect(store.loadAgents()).toEqual([expect.not.objectContaining({ approvalMode: 'manual' })]);
  expect(store.loadAgents()).toMatchObject([ada]);
  expect(events).toEqual([]);
});
