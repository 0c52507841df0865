/*
 * Tests the search for people that a user starts on demand. `finder` replaces the engine's
 * `searchNow` with a spy that accepts everything, so the tests see which number is passed on, or
 * that no search was started. The last test keeps the real engine, to get its refusals and its log
 * lines.
 */
import { expect, test, vi } from 'vitest';
import type { Agent } from '../../src/shared/shared.ts';
import { messagingOf, writer } from './setup.ts';

const agents = [
  writer('x'),
  writer('r', { platform: 'reddit-dm' }),
  writer('l', { platform: 'linkedin-outreach' }),
];

function finder() {
  const setup = messagingOf(agents);
  const searches = vi.spyOn(setup.engine, 'searchNow').mockReturnValue({ ok: true });
  return { ...setup, searches };
}

// A missing count becomes 1, 0 is raised to 1 and 500 is cut to 100, so the number always lies
// between 1 and 100.
test.each([
  ['x', undefined, 1],
  ['l', 0, 1],
  ['r', 500, 100],
])('a search of %s for %s people is one run for %i', async (agentId, count, prospectsOverride) => {
  const { ask, searches } = finder();
  expect(await ask('find-prospects-now', { agentId, count })).toEqual({ ok: true });
  expect(searches).toHaveBeenCalledWith(agentId, { prospectsOverride });
});

test('a search does not start if there is no room for its results', async () => {
  const { ask, searches, module } = finder();
  // A text from `fullQueue` means that there is no room, and undefined means that there is. Only
  // agent 'l' is full, so the search for 'x' still starts.
  module.outreach = { fullQueue: ({ id }: Agent) => (id === 'l' ? '10 drafts wait.' : undefined) } as never;
  const error = '10 drafts wait.';
  expect(await ask('find-prospects-now', { agentId: 'l', count: 4 })).toEqual({ ok: false, error });
  expect(searches).not.toHaveBeenCalled();
  expect(await ask('find-prospects-now', { agentId: 'x' })).toEqual({ ok: true });
});

test('a search that cannot start says so', async () => {
  const { ask, pause, engine, lines } = messagingOf(agents);
  expect(await ask('find-prospects-now', { agentId: 'nobody' })).toEqual({
    ok: false,
    error: 'Agent not found',
  });
  pause.isPaused = true;
  expect(await ask('find-prospects-now', { agentId: 'x' })).toMatchObject({ ok: false });
  // A refused search leaves no line in the log.
  expect(lines()).toEqual([]);
  pause.isPaused = false;
  // `holdAgent` marks the agent as busy until the function it returns is called.
  const letGo = engine.holdAgent('x');
  expect(await ask('find-prospects-now', { agentId: 'x' })).toEqual({
    ok: false,
    error: 'This agent is at work already. Search again when it has finished.',
  });
  letGo();
  expect(await ask('find-prospects-now', { agentId: 'x' })).toEqual({ ok: true });
  expect(lines()).toContain('Prospect search queued — starting now.');
});
