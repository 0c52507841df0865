import { expect, test } from 'vitest';
import { agent, engine } from '../engine/setup.ts';
import { serve } from './api.ts';

test.each([
  [true, 'The agent does not run by itself. What was approved waits until it is started again.'],
  [false, 'The agent does not run by itself. What was approved goes out at its time all the same.'],
])(
  'when an agent is stopped, the answer says what happens to its approved texts (it was on: %s)',
  async (schedulerOn, next) => {
    const { engine: service, host } = engine({ agents: [agent('a', { schedulerOn })] });
    const { ask } = await serve(host, service.handlers, { engine: service });
    expect(await ask('POST', '/agents/a/scheduler', { on: false })).toMatchObject({ ok: true, next });
    expect(await ask('POST', '/agents/a/scheduler', { on: true })).toMatchObject({
      next: expect.stringMatching(/^The agent runs by itself, next at 20/),
    });
  },
);

test('when a run is started, the answers say how far it is, and where its result will be', async () => {
  const { engine: service, host } = engine({ agents: [agent('a')] });
  const { ask } = await serve(host, service.handlers, { engine: service });
  const { next } = await ask('POST', '/agents/a/run');
  expect(next).toContain('"run" in GET /v1/agents/a');
  await expect.poll(async () => (await ask('GET', '/agents/a')).agent.run.state).toBe('ended');
});
