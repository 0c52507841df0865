/*
 * Asks the engine for the state of runs from outside, while they wait, work and end. Two promises
 * fix the moments: one tells the test that the first cycle has begun, the other keeps that cycle
 * open until the waiting agents have been looked at. The second test lets a cycle throw and finds
 * the reason in the note.
 */
import { expect, test } from 'vitest';
import { findAgent } from '../../src/store/store.ts';
import { agent, engine } from './setup.ts';

test('the caller of a run can ask for its state and its result', async () => {
  const [began, goOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const { engine: service, store } = engine({
    async runCycle({ agentId: id, emit }) {
      if (id === 'b') return emit('held-back', { reason: 'Cooldown: 20s remaining' });
      emit('action', { type: 'reply', at: '' });
      emit('action', { type: 'reply', at: '' });
      began.resolve();
      await goOn.promise;
    },
  });
  const stateOf = (id: string) => service.runStateOf(findAgent(store, id) ?? agent(id));
  expect(stateOf('a').state).toBe('none');
  const runs = ['a', 'b', 'c'].map((id) => service.enqueueAgentRun(id));
  await began.promise;
  expect(stateOf('a').state).toBe('running');
  expect(stateOf('b')).toEqual({
    state: 'waiting',
    note: 'The run waits for other agents, and begins by itself after that.',
  });
  // Agent c still waits behind a, so this run ends without its cycle ever being called, and the
  // note has to say so.
  service.stopRun('c');
  expect(stateOf('c')).toMatchObject({ state: 'ended', note: 'The run was stopped before it began.' });
  goOn.resolve();
  await Promise.all(runs);
  expect(stateOf('a')).toMatchObject({ state: 'ended', replies: 2, note: 'The agent published 2 replies.' });
  expect(stateOf('b')).toMatchObject({
    state: 'ended',
    hasFailed: false,
    note: 'Cooldown: 20s remaining',
  });
});

test('a failed run says why', async () => {
  const { engine: service } = engine({
    runCycle() {
      throw new Error('Page gone');
    },
  });
  await service.enqueueAgentRun('a');
  expect(service.runStateOf(agent('a'))).toMatchObject({
    state: 'ended',
    hasFailed: true,
    note: expect.stringContaining('Page gone'),
  });
});
