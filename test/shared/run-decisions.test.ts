import { expect, test, vi } from 'vitest';
import {
  type Agent,
  deriveRunOutcome,
  draftsCap,
  nextHealthState,
  type RunFacts,
  runMode,
} from '../../src/shared/shared.ts';

test.each([
  [{ platform: 'reddit-post', approvalMode: 'auto' }, 'review'],
  [{ platform: 'twitter-reply', approvalMode: 'manual' }, 'review'],
  [{ platform: 'twitter-reply', approvalMode: '' as 'auto' }, 'review'],
  [{ platform: 'twitter-reply' }, 'publish'],
  [undefined, 'publish'],
] as const)('the run mode of %j is %s', (agent, mode) => {
  expect(runMode(agent)).toBe(mode);
});

test.each([
  [undefined, 10],
  [null, 10],
  ['', 10],
  ['many', 10],
  ['7.6', 8],
  [2.5, 3],
  [0, 1],
  [-3, 1],
  [200, 50],
])('a limit for drafts stored as %j counts as %i', (stored, cap) => {
  expect(draftsCap({ reviewDraftCap: stored as number })).toBe(cap);
});

test.each<[string, RunFacts]>([
  ['error', { runError: new Error('gone'), sawLoginWall: true }],
  ['rate_limited', { rateLimited: true, sawLoginWall: true, posts: 2 }],
  ['login_wall', { sawLoginWall: true, yieldState: { sawYield: true, scraped: 0 } }],
  ['posted', { replies: 1, yieldState: { sawYield: true, scraped: 0 } }],
  ['nothing_scraped', { yieldState: { sawYield: true, scraped: 0 } }],
  ['nothing_selected', { yieldState: { sawYield: true, scraped: 40 } }],
  ['no_discovery', {}],
])('the outcome of a run is %s for %j', (word, run) => {
  expect(deriveRunOutcome(run)).toBe(word);
});

test('the sixth run in a row that can read nothing pauses the agent, once', () => {
  vi.spyOn(Date, 'now').mockReturnValue(1000);
  const agent: Agent = { id: 'a', platform: 'reddit-reply', zeroYieldStreak: 4 };

  const fifth = nextHealthState(agent, 'nothing_scraped');
  expect(fifth).toEqual({ patch: { zeroYieldStreak: 5 }, shouldPause: false, streak: 5 });

  const sixth = nextHealthState({ ...agent, ...fifth?.patch }, 'nothing_scraped');
  expect(sixth).toEqual({
    patch: {
      zeroYieldStreak: 6,
      healthPausedAt: 1000,
      healthReason:
        'Reddit-reply could not read any posts in 6 discovery runs. Check the Reddit-reply session or retry.',
    },
    shouldPause: true,
    streak: 6,
  });

  const seventh = nextHealthState({ ...agent, ...sixth?.patch }, 'nothing_scraped');
  expect(seventh).toEqual({ patch: { zeroYieldStreak: 7 }, shouldPause: false, streak: 7 });
});

test('a run that reads posts ends the pause, and one that never searched changes nothing', () => {
  const paused: Agent = { id: 'a', platform: 'instagram', zeroYieldStreak: 7, healthPausedAt: 5 };
  for (const outcome of ['posted', 'nothing_selected'] as const) {
    expect(nextHealthState(paused, outcome)?.patch).toEqual({
      zeroYieldStreak: 0,
      healthPausedAt: null,
      healthReason: null,
    });
  }
  for (const outcome of ['error', 'login_wall', 'rate_limited', 'no_discovery'] as const) {
    expect(nextHealthState(paused, outcome)).toBeUndefined();
  }
  const broken = { ...paused, healthPausedAt: null, zeroYieldStreak: 'x' as unknown as number };
  expect(nextHealthState(broken, 'nothing_scraped')?.streak).toBe(1);
});
