// Sites speak the language of their users, and agents know few words of most languages. So each agent either
// works there all the same, or says why it does not, and then writes nothing and judges nobody.

import { expect, test, vi } from 'vitest';
import { type Agent, messageOf, platformFacts } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import { openInstagram } from '../sites/instagram-setup.ts';
import { openLinkedIn } from '../sites/linkedin-setup.ts';
import type { OpenSite } from '../sites/open-site.ts';
import { openThreads } from '../sites/threads-setup.ts';
import { instagramFinder } from './instagram-dm-setup.ts';
import { linkedinFinder } from './linkedin-outreach-setup.ts';
import { postAgent } from './linkedin-setup.ts';
import { SITES } from './six-sites.ts';
import { threadsAgent } from './threads-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

interface Case {
  site: OpenSite;
  worker: { agent: Agent; run(): Promise<unknown>; prompts(): string[] };
  /** Looks for a post to answer, for a draft or a trial. */
  find?(): Promise<unknown>;
  /** Publishes a text that the user has approved. */
  publish?(): Promise<{ ok: boolean; error?: string }>;
  /** What the agent wrote where it belongs, and whom it judged. */
  done(): unknown[];
}

const CASES: [name: string, open: () => Promise<Case>][] = [
  ...SITES.map(([name, open]): [string, () => Promise<Case>] => [
    `answers on ${name}`,
    async () => {
      const site = await open();
      const worker = site.answerer();
      const { context } = site;
      const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
      return { site, worker, find: worker.find, publish: () => worker.publish(item), done: site.answers };
    },
  ]),
  [
    'posts on LinkedIn',
    async () => {
      const site = await openLinkedIn();
      const worker = postAgent(site);
      const item = { id: 'i', type: 'post', content: 'Ask for money first.', context: {} } as const;
      return { site, worker, publish: () => worker.publish(item), done: () => site.linkedin.by('ada') };
    },
  ],
  [
    'posts on Threads',
    async () => {
      const site = await openThreads();
      const worker = threadsAgent(site, { platform: 'threads-post', topics: ['invoices'] });
      const item = { id: 'i', type: 'post', content: 'Ask for money first.', context: {} } as const;
      return { site, worker, publish: () => worker.publish(item), done: () => site.threads.by('ada') };
    },
  ],
  [
    'messages on Instagram',
    async () => {
      const site = await openInstagram();
      const worker = instagramFinder(site);
      return { site, worker, done: worker.drafts };
    },
  ],
  [
    'messages on LinkedIn',
    async () => {
      const site = await openLinkedIn();
      const worker = linkedinFinder(site);
      return { site, worker, done: worker.drafts };
    },
  ],
];

test.each(CASES)('%s', async (_name, open) => {
  const { site, worker, find, publish, done } = await open();
  await using _ = site;
  site.speak('eo');
  hurry(site.page);
  const problems = [await worker.run().then(() => '', messageOf)];
  const published = await publish?.();
  if (published) problems.push(published.error ?? '');
  if (platformFacts(worker.agent.platform)?.inAnyLanguage) {
    // The run may have answered the same post.
    expect(problems[0]).toBe('');
    expect(done()).toHaveLength(1);
    return;
  }
  if (find) problems.push(await find().then(() => '', messageOf));
  for (const problem of problems) expect(problem).toContain('is in Esperanto. Agents need it in English');
  expect(done()).toEqual([]);
  expect(worker.prompts()).toEqual([]);
});
