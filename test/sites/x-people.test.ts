import { beforeEach, expect, test, vi } from 'vitest';
import { x } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import { openX, type Setup } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

let setup: Setup;
beforeEach(async () => {
  setup = await openX(`
- mila, 9d ago, pinned: My shop opens on Mondays.
- mila, 2h ago: Nobody pays their invoices.
- mila, 3d ago: A client paid after ninety days.
- otto, 1h ago, by mila: I called ninety people.
`);
  hurry(setup.page);
  return () => setup[Symbol.asyncDispose]();
});

test('of a profile only what the person wrote there counts', async () => {
  const { page } = setup;
  await x.openPerson(page, 'mila');
  const posts = await x.readRecentProfilePosts(page, '@Mila');
  expect(posts.map(({ text }) => text)).toEqual([
    'Nobody pays their invoices.',
    'A client paid after ninety days.',
  ]);
  expect(posts[0].url).toBe(`https://x.com/mila/status/${posts[0].id}`);
  expect(x.eligiblePosts(posts, Date.now() + 5 * 86_400_000)).toEqual([posts[0]]);
});

test('a person is followed once, and only on the own profile', async () => {
  const { page, x: site } = setup;
  await x.openPerson(page, 'otto');
  expect(await x.followBeforeDm(page, 'mila')).toBe('wrong_profile');
  await x.openPerson(page, 'mila');
  expect(await x.followBeforeDm(page, 'mila', () => false)).toBe('unavailable');
  expect(await x.profileFollowsViewer(page, 'mila')).toBe(false);
  expect([...site.follows]).toEqual([]);
  expect(await x.followBeforeDm(page, '@Mila')).toBe('followed');
  expect(await x.followBeforeDm(page, 'mila')).toBe('following');
  expect([...site.follows]).toEqual(['ada mila']);
});

test('who follows back can be written to, and nobody else is taken for it', async () => {
  const { page, x: site } = setup;
  const access = async () => {
    await x.openPerson(page, 'mila');
    return x.readAccess(page, { account: 'ada', handle: 'mila' });
  };
  site.follows.add('ada mila');
  expect(await access()).toMatchObject({ following: true, followsUs: false, composer: false });
  site.follows.add('mila ada');
  expect(await access()).toEqual({
    ...{ account: 'ada', recipient: 'mila' },
    ...{ following: true, followsUs: true, composer: true },
  });
  site.closed.add('mila');
  expect(await access()).toMatchObject({ composer: false, reason: 'Messaging access is unavailable' });
  await setup.logIn('otto');
  await expect(access()).rejects.toThrow('Confirm the correct X account is logged in');
});
