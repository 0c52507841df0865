// What the user can do with an agent's watchlist.

import { beforeEach, expect, test, vi } from 'vitest';
import { createInstagram } from '../../src/agents/instagram/instagram.ts';
import type { Agent, AnswerOf, Channel, PayloadOf } from '../../src/shared/shared.ts';
import { testHost } from '../shell/host.ts';

/**
 * The limit of 2 lets a test fill the watchlist with two people. The first seed is spelled with an
 * @ and a capital, so removing "MILA" has to match it too.
 */
const agent: Agent = {
  id: 'a',
  platform: 'instagram',
  personaName: 'Ada',
  instagramHandle: '@Ada',
  instagramWatchlistMax: 2,
  instagramSeedProfiles: ['@Mila', 'otto'],
};

let services: ReturnType<typeof testHost>;
const learned = vi.fn();
let module: ReturnType<typeof createInstagram>;
let handlers: NonNullable<ReturnType<NonNullable<typeof module.services>>['handlers']>;
// Store and module are new for each test, but the learned mock is shared and must be cleared, or
// calls from an earlier test would be counted. The second agent is an unfinished draft, which the
// watchlist must not accept.
beforeEach(() => {
  services = testHost();
  learned.mockClear();
  const { store, host } = services;
  store.saveAgents([agent, { ...agent, id: 'draft', isDraft: true }]);
  module = createInstagram({ chat: async () => '', store, pageBudget: vi.fn() });
  handlers = module.services?.({ host, recordFeedback: learned } as never).handlers ?? {};
});

/**
 * Calls the handler directly, as a request from the app would. A channel without a handler gives
 * undefined, which the assertions then reject.
 */
const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
  (await handlers[channel]?.(payload, { via: 'app' })) as AnswerOf<C>;
/**
 * An array is sent as "handles" and a single value as "handle". The value is of unknown type so
 * that tests can pass unsuitable ones.
 */
const change = (action: string, handle: unknown, more = {}) => {
  const payload = { agentId: 'a', action, [Array.isArray(handle) ? 'handles' : 'handle']: handle, ...more };
  return ask('mutate-instagram-watchlist', payload as PayloadOf<'mutate-instagram-watchlist'>);
};
const list = () => ask('get-instagram-watchlist', {});
/**
 * Loads the state file anew, so the tests see what a handler has saved.
 */
const state = () => module.loadState(services.store.getStateFile('a', 'instagram'));

test('people are added, paused, pinned and removed permanently', async () => {
  expect(await change('add', ' @Mila ')).toEqual({ ok: true });
  expect(await list()).toMatchObject([
    { handle: 'mila', agentId: 'a', agentName: 'Ada', status: 'active', pinned: true, source: 'manual' },
  ]);
  await change('unpin', 'mila');
  await change('pause', 'mila');
  expect(await list()).toMatchObject([{ pinned: false, status: 'paused', checkedRecently: false }]);
  // Plants a rejection by hand, to show that resuming a person also clears it.
  const rejected = state();
  rejected.rejectedHandles.mila = new Date().toISOString();
  module.saveState(services.store.getStateFile('a', 'instagram'), rejected);
  await change('resume', 'mila');
  expect(state()).toMatchObject({ rejectedHandles: {}, profileWatchlist: { mila: { status: 'active' } } });
  await change('add', 'otto');
  // Four entries count as two removals: "MILA" becomes "mila", "stranger" counts once although it
  // is listed twice, and "no-handle" is not a valid handle. A stranger is marked as removed
  // without ever having been watched.
  expect(await change('remove-many', ['MILA', 'stranger', 'stranger', 'no-handle'])).toEqual({
    ok: true,
    removed: 2,
  });
  expect((await list()).map(({ handle }) => handle)).toEqual(['otto']);
  expect(Object.keys(state().removedHandles)).toEqual(['mila', 'stranger']);
  // The seed profiles in the agent's settings lose the person as well, not only the state.
  expect(services.store.loadAgents()[0].instagramSeedProfiles).toEqual(['otto']);
  // Adding a person again lifts the mark of their removal.
  await change('add', 'mila');
  expect(Object.keys(state().removedHandles)).toEqual(['stranger']);
});

test('an impossible change is refused with a reason, and changes nothing', async () => {
  await change('add', 'mila');
  await change('add', 'otto');
  // The list is full at this point, yet the own account and the invalid handle get their own
  // reasons, so those checks come before the limit.
  const refusals: [action: string, handle: unknown, error: string][] = [
    ['add', 'third', 'This watchlist is limited to 2 profiles. Remove one first.'],
    ['add', '@ADA', 'You cannot watch your own account.'],
    ['add', 'no-handle', 'Enter a valid Instagram handle.'],
    ['remove-many', ['no-handle'], 'Select at least one profile.'],
    ['pin', 'stranger', 'Profile not found.'],
    ['praise', 'mila', 'Unsupported watchlist action.'],
  ];
  for (const [action, handle, error] of refusals) {
    expect(await change(action, handle)).toEqual({ ok: false, error });
  }
  expect(await change('add', 'x', { agentId: 'draft' })).toMatchObject({
    error: 'Instagram agent not found.',
  });
  // Adding somebody who is already watched succeeds even with a full list, and the length stays at
  // 2.
  expect(await change('add', 'mila')).toEqual({ ok: true });
  expect(await list()).toHaveLength(2);
});

test('the agent learns from the reason for a removal if the user wants that', async () => {
  await change('add', 'mila');
  // A note of spaces teaches nothing, and neither does a real note with teach switched off. The
  // person is added again before each removal, as the previous one took them off the list.
  await change('remove', 'mila', { feedback: { note: ' ', teach: true } });
  await change('add', 'mila');
  await change('remove', 'mila', { feedback: { note: 'Wrong topic', teach: false } });
  expect(learned).not.toHaveBeenCalled();
  await change('add', 'mila');
  await change('remove', 'mila', { feedback: { note: 'Wrong topic', teach: true } });
  expect(learned).toHaveBeenCalledExactlyOnceWith(
    'a',
    expect.objectContaining({ action: 'deleted', teach: true, note: 'Wrong topic', original: '@mila: ' }),
  );
});
