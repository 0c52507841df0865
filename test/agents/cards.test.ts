// What the card of each kind of agent says after one run in which something was in the way.

import { afterAll, expect, test, vi } from 'vitest';
import type { PlatformKey } from '../../src/shared/shared.ts';
import { openWorld } from './whole-agents.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const world = await openWorld();
afterAll(world.close);

type Mode = 'auto' | 'manual';

/** All kinds that work on a site, in each of their modes. */
const AGENTS: [PlatformKey, Mode][] = [
  ['twitter-reply', 'auto'],
  ['twitter-reply', 'manual'],
  ['threads-reply', 'auto'],
  ['threads-reply', 'manual'],
  ['instagram', 'auto'],
  ['instagram', 'manual'],
  ['facebook', 'auto'],
  ['facebook', 'manual'],
  ['linkedin-comment', 'auto'],
  ['linkedin-comment', 'manual'],
  ['reddit-reply', 'auto'],
  ['twitter-post', 'auto'],
  ['threads-post', 'auto'],
  ['linkedin-post', 'auto'],
  ['reddit-post', 'manual'],
  ['twitter-dm', 'manual'],
  ['instagram-dm', 'manual'],
  ['reddit-dm', 'manual'],
  ['linkedin-outreach', 'manual'],
];

test.each(AGENTS)('%s (%s): a login that its site has ended', async (kind, approvalMode) => {
  const agent = await world.employ(kind, { approvalMode });
  for (const site of Object.values(world.sites)) site.logOut();
  await agent.run();
  expect(agent.card()).toBe('Needs you: Log in');
});
