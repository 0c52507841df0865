/*
 * Checks how a request to run an agent at once is answered: accepted, refused for good, or
 * deferred because the agent or the application is busy or paused. Requests go through the
 * engine's "run-now" handler, as those from the app do. The answer normally comes back at once,
 * before the run ends.
 */
import { expect, test, vi } from 'vitest';
import type { Agent, RunNowPayload } from '../../src/shared/shared.ts';
import { agent, engine } from './setup.ts';

/**
 * The payload is either an agent's id or an object with options, and the result is a promise when
 * the caller asks to wait.
 */
const runNow = ({ engine: service }: ReturnType<typeof engine>, payload?: RunNowPayload) =>
  service.handlers['run-now']?.(payload as RunNowPayload, { via: 'app' });

test.each<[string, Partial<Agent>, object]>([
  ['an agent that is gone', { id: 'other' }, { reason: 'agent_not_found' }],
  ['an unfinished draft', { isDraft: true }, { reason: 'setup_incomplete' }],
  ['an unfinished set-up', { onboardingComplete: undefined }, { reason: 'setup_incomplete' }],
  ['a kind from a later version', { platform: 'myspace' as never }, { reason: 'unsupported_platform' }],
  ['a kind without a module', { platform: 'facebook' }, { reason: 'unsupported_platform' }],
])('%s cannot be run now', (_what, settings, refusal) => {
  const service = engine({ agents: [agent('a', settings)] });
  expect(runNow(service, 'a')).toEqual({
    ok: false,
    status: 'blocked',
    ...refusal,
    error: expect.any(String),
  });
  // A refused request must leave nothing in the queue.
  expect(service.engine.isIdle()).toBe(true);
});

test('the first of two requests runs, and the second is told why it does not', async () => {
  const end = Promise.withResolvers<void>();
  const service = engine({
    agents: [agent('a'), agent('b', { approvalMode: 'manual' })],
    // Each cycle waits for this promise, so agent "a" keeps running until the test resolves it,
    // and "b" has to wait in the queue.
    runCycle: () => end.promise,
  });
  const accepted = { ok: true, status: 'accepted', queued: true };
  expect(runNow(service, { agentId: 'a' })).toEqual({ ...accepted, agentId: 'a', mode: 'publish' });
  expect(runNow(service, 'a')).toEqual({
    ok: false,
    status: 'already_running',
    deferred: true,
    reason: 'running',
    error: 'This agent is running already.',
  });
  // Manual approval turns the mode from "publish" into "review".
  expect(runNow(service, 'b')).toEqual({ ...accepted, agentId: 'b', mode: 'review' });
  expect(runNow(service, 'b')).toMatchObject({ status: 'already_queued', reason: 'queued' });
  end.resolve();
  await vi.waitUntil(() => service.engine.isIdle());
  // The promise is resolved already, so this cycle ends at once. A caller that waits gets the
  // result of the run instead of "accepted".
  expect(await runNow(service, { agentId: 'a', waitUntilComplete: true })).toEqual({ ok: true });
  expect(service.runs).toHaveLength(3);
  // The string "true" does not count as a request to wait; only the boolean does.
  expect(runNow(service, { agentId: 'a', waitUntilComplete: 'true' as never })).toMatchObject(accepted);
  expect(runNow(service)).toMatchObject({ reason: 'agent_not_found' });
  await vi.waitUntil(() => service.engine.isIdle());
});

// The refusal is marked as deferred, unlike those for an unfinished or unsupported agent.
test('while automation is paused, no run is accepted', () => {
  expect(runNow(engine({ isPaused: () => true }), 'a')).toEqual({
    ok: false,
    status: 'blocked',
    deferred: true,
    reason: 'session_automation_paused',
    error: expect.stringContaining('Resume'),
  });
});
