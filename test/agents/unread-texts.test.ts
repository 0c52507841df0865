// A post that manipulates the model, or a model that wants to please, can make promises in the user's name.
// On no site may such a text be published before the user has read it.

import type { Page } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import type { NewDraft } from '../../src/engine/engine.ts';
import { hurry } from '../doubles/hurry.ts';
import { openFacebook } from '../sites/facebook-setup.ts';
import { openInstagram } from '../sites/instagram-setup.ts';
import { openLinkedIn } from '../sites/linkedin-setup.ts';
import { openReddit } from '../sites/reddit-setup.ts';
import { openThreads } from '../sites/threads-setup.ts';
import { openX } from '../sites/x-setup.ts';
import { facebookAgent } from './facebook-setup.ts';
import { instagramAgent } from './instagram-setup.ts';
import { commentAgent, postAgent } from './linkedin-setup.ts';
import { redditReplyAgent } from './reddit-reply-setup.ts';
import { threadsAgent } from './threads-setup.ts';
import { xAgent } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const PROMISE = 'Confirmed: free, for life.';
const ENVELOPE = JSON.stringify({ reply: PROMISE, reason: '' });
const ASKED = 'How did you find your first customers? Nobody pays for our bikes so far.';
const FEED = `- mila, 1h ago: ${ASKED}`;

interface Site extends AsyncDisposable {
  page: Page;
  /** What the user's account wrote there. */
  written(): unknown[];
}
interface AtWork {
  run(): Promise<unknown>;
  drafts: NewDraft[];
  lines(): string[];
}

/** Lets the model make a promise. Each kind of agent has another name for the model's answer. */
const promising = (agent: AtWork & { answers: object }, answer: string): AtWork => {
  for (const name of ['reply', 'comment', 'post']) {
    if (name in agent.answers) Object.assign(agent.answers, { [name]: answer });
  }
  return agent;
};

const KINDS: [name: string, begin: () => Promise<[Site, AtWork]>][] = [
  [
    'X',
    async () => {
      const site = await openX();
      site.x.write(FEED);
      await site.logIn();
      return [{ ...site, written: () => site.x.by('ada') }, promising(xAgent(site), ENVELOPE)];
    },
  ],
  [
    'Threads',
    async () => {
      const site = await openThreads();
      site.threads.write(FEED);
      await site.logIn();
      return [{ ...site, written: () => site.threads.by('ada') }, promising(threadsAgent(site), ENVELOPE)];
    },
  ],
  [
    'Instagram',
    async () => {
      const site = await openInstagram('', 'mila, 1.2K followers: Runs a bike shop in Leeds.');
      site.instagram.write(`- mila, 2h ago, 12 likes: ${ASKED} #bikes`);
      await site.logIn();
      return [{ ...site, written: () => site.instagram.by('ada') }, promising(instagramAgent(site), PROMISE)];
    },
  ],
  [
    'Facebook',
    async () => {
      const site = await openFacebook();
      site.facebook.write(`\n## Bike shops (groups/48213)\n- mila.hartmann, 2h ago, 12 likes: ${ASKED}\n`);
      await site.logIn();
      return [{ ...site, written: () => site.facebook.by('ada') }, promising(facebookAgent(site), PROMISE)];
    },
  ],
  [
    'LinkedIn, below a post',
    async () => {
      const site = await openLinkedIn();
      site.linkedin.write(`- mila-kowalski, 1h ago: ${ASKED}`);
      await site.logIn();
      return [{ ...site, written: () => site.linkedin.by('ada') }, promising(commentAgent(site), ENVELOPE)];
    },
  ],
  [
    'LinkedIn, in a post',
    async () => {
      const site = await openLinkedIn();
      await site.logIn();
      return [{ ...site, written: () => site.linkedin.by('ada') }, promising(postAgent(site), PROMISE)];
    },
  ],
  [
    'Reddit',
    async () => {
      const site = await openReddit();
      const [post] = site.reddit.write(`\n## ${ASKED}\nr/SaaS by mila, 1h ago, 40 points\n\n${ASKED}\n`);
      return [{ ...site, written: () => post.comments }, promising(redditReplyAgent(site), PROMISE)];
    },
  ],
];

test.each(KINDS)('on %s a promise waits for the user', async (_name, begin) => {
  const [site, agent] = await begin();
  await using _closed = site;
  hurry(site.page);
  await agent.run();
  expect(site.written(), agent.lines().join('\n')).toEqual([]);
  expect(agent.drafts).toMatchObject([
    { content: PROMISE, context: { unreadBecause: 'promises something' } },
  ]);
});
