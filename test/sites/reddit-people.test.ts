import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { reddit } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import { openReddit, type Setup } from './reddit-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * mila posted 2 hours ago and commented 1 hour ago. The profile test takes both activities and the
 * time of the last one from here.
 */
const TALK = `
## My client pays late
r/freelance by mila, 2h ago, 4 points

Read https://elsewhere.example/ before you answer.

## Who lends me a ladder?
r/smallbusiness by otto, 3d ago, 4 points

- mila, 1h ago, 3 points: I have one that is a little too long for most of what I do.
`;

let setup: Setup;
beforeAll(async () => {
  setup = await openReddit(TALK);
});
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(() => {
  hurry(setup.page);
  setup.reddit.trouble = {};
});

test('a profile shows who a person is, what they wrote recently, and where to write to them', async () => {
  const { reddit: site, page } = setup;
  // The bio contains "Try again later!", which has to come back as text and not be taken for a
  // notice of the site.
  Object.assign(site.person('mila'), {
    bio: 'Draws menus. Try again later!',
    website: 'https://mila.example/',
    commentKarma: 1234,
    cakeDay: Date.parse('2021-05-06T12:00'),
  });
  const profile = await reddit.readProfile(page, 'u/mila');
  expect(profile).toMatchObject({
    t2_id: site.person('mila').id,
    chatUrl: expect.stringContaining('https://chat.reddit.com/user/t2_'),
    bio: 'Draws menus. Try again later!',
    website: 'https://mila.example/',
    commentKarma: 1234,
    cakeDay: 'May 6, 2021',
    recentActivity: [
      { kind: 'post', text: 'My client pays late', subreddit: 'freelance' },
      { kind: 'comment', text: expect.stringContaining('a little too long') },
    ],
  });
  const lastActive = Date.now() - Date.parse((profile as reddit.RedditProfile).lastActiveAt);
  // The comment is the newer activity, hence 1 and not 2. Rounding absorbs the time that passes
  // while the test runs.
  expect(Math.round(lastActive / 3_600_000)).toBe(1);

  // Four different ways to be absent lead to the same answer, and none of them throws.
  for (const gone of ['unknown', 'banned', 'suspended', 'deleted'] as const) {
    site.person('nobody').gone = gone;
    expect(await reddit.readProfile(page, 'nobody'), gone).toBe('gone');
  }
  site.trouble.blocks = '/user/';
  await expect(reddit.readProfile(page, 'mila')).rejects.toThrow(
    'Reddit showed a block page while reading a profile',
  );
});

test('a person accepts messages only if the chat shows an editor', async () => {
  const { reddit: site, page } = setup;
  const asks = (name: string) =>
    reddit.takesMessages(page, `https://chat.reddit.com/user/${site.person(name).id}`);
  // Each person is asked about twice, open and then closed, so an answer remembered from the first
  // visit would fail.
  for (const name of ['mila', 'otto1', 'otto12', 'otto123']) {
    site.closed.delete(name);
    expect(await asks(name), name).toBe(true);
    site.closed.add(name);
    expect(await asks(name), name).toBe(false);
  }
  site.trouble.blocks = 'chat.reddit.com';
  await expect(asks('mila')).rejects.toThrow('Reddit showed a block page while opening a chat');
});
