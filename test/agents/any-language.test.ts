// Sites speak the language of their users, and agents know few words of most languages. So each agent either
// works there all the same, or says why it does not, and then writes nothing and judges nobody.

import { expect, test, vi } from 'vitest';
import { createDelivery } from '../../src/messaging/delivery.ts';
import { type Agent, messageOf, platformFacts } from '../../src/shared/shared.ts';
import type { Host } from '../../src/store/store.ts';
import { hurry } from '../doubles/hurry.ts';
import { postUrl } from '../doubles/reddit/content.ts';
import { openInstagram } from '../sites/instagram-setup.ts';
import { openLinkedIn } from '../sites/linkedin-setup.ts';
import type { OpenSite } from '../sites/open-site.ts';
import { openReddit } from '../sites/reddit-setup.ts';
import { openThreads } from '../sites/threads-setup.ts';
import { openX } from '../sites/x-setup.ts';
import { instagramFinder } from './instagram-dm-setup.ts';
import { linkedinFinder } from './linkedin-outreach-setup.ts';
import { postAgent } from './linkedin-setup.ts';
import { redditFinder } from './reddit-dm-setup.ts';
import { POST_ITEM, redditPostAgent } from './reddit-post-setup.ts';
import { redditReplyAgent } from './reddit-reply-setup.ts';
import { SITES } from './six-sites.ts';
import { threadsAgent } from './threads-setup.ts';
import { xFinder } from './x-dm-setup.ts';
import { xAgent } from './x-setup.ts';

// Vitest moves this call above the imports, so the modules under test also get the replaced timers
// when they import `node:timers/promises`.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * What a row of the table gives to the common test. A missing `find` or `publish` means that the
 * test skips that step for this agent.
 */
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

/**
 * Each row holds a function, so a site is opened only when its own test runs. The name becomes the
 * title of the test.
 */
const CASES: [name: string, open: () => Promise<Case>][] = [
  ...SITES.map(([name, open]): [string, () => Promise<Case>] => [
    `answers on ${name}`,
    async () => {
      // One row is made for each entry of `SITES`. The site itself supplies the agent, the post to
      // answer and the list of answers.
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
      // The agent works as ada, so `done` counts the posts of this account only.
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
    'posts on X',
    async () => {
      // There is no `publish` here, so only the regular run is tested. If the site's language
      // stops that run, the test ends before the second attempt.
      const site = await openX();
      const worker = xAgent(site, { platform: 'twitter-post' });
      return { site, worker, done: () => site.x.by('ada') };
    },
  ],
  [
    'posts on Reddit',
    async () => {
      const site = await openReddit();
      const worker = redditPostAgent(site);
      // A post counts only if it also has a flair, so a post that was sent without one would fail
      // the test.
      const done = () => site.reddit.posts.filter(({ author, flair }) => author === 'ada' && flair);
      return { site, worker, publish: () => worker.publish(POST_ITEM), done };
    },
  ],
  [
    'answers to comments on Reddit',
    async () => {
      const site = await openReddit();
      const [post] = site.reddit.write(`## How did your first customers find you?
r/SaaS by mila, 5h ago, 40 points

Mine do not.

- otto, 4h ago, 9 points: Through a newsletter of somebody whom I met by accident.`);
      const worker = redditReplyAgent(site);
      const [{ id, author, text }] = post.comments;
      // The comment is identified by its author and text; the address leads only to the post above
      // it.
      const context = {
        postUrl: `https://www.reddit.com${postUrl(post)}`,
        targetKind: 'comment',
        targetCommentAuthor: author,
        targetCommentText: text,
      } as const;
      const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
      // Only answers directly below otto's comment count. An answer to the post itself would have
      // another parent.
      const done = () => post.comments.filter(({ parent }) => parent === id);
      return { site, worker, publish: () => worker.publish(item), done };
    },
  ],
  [
    'messages on X',
    async () => {
      const people = '- pia (Pia Lindqvist), 5120 followers: Freelance brand designer.';
      const site = await openX('- pia, 5h ago: A client paid my invoice after 94 days today.', people);
      const worker = xFinder(site);
      return { site, worker, publish: sendingDrafts(worker), done: () => site.x.letters.all };
    },
  ],
  [
    'messages on Reddit',
    async () => {
      const site = await openReddit();
      site.reddit.write(`## My invoice is late
r/freelance by mila, 5h ago, 40 points

My client pays sixty days after the date, and every time they call it an oversight.

- otto, 4h ago, 3 points: lol
- otto, 4h ago, 2 points: same here
- otto, 4h ago, 1 points: F`);
      const worker = redditFinder(site);
      // `done` lists the letters to anybody, so a message to one of the commenters would count as
      // well.
      return { site, worker, publish: sendingDrafts(worker), done: () => site.reddit.letters.all };
    },
  ],
  [
    'messages on Instagram',
    async () => {
      const site = await openInstagram('', 'mila, 90 followers: Waits for a client.');
      const worker = instagramFinder(site);
      // The message is created here, while the case is being opened, and not by the run. So there
      // is something to send even if the run stops because of the language.
      return {
        site,
        worker,
        publish: sendingApproved(site, worker, 'mila'),
        done: () => site.instagram.letters.all,
      };
    },
  ],
  [
    'messages on LinkedIn',
    async () => {
      const site = await openLinkedIn();
      site.linkedin.introduce('maya: Maya Lind, 1st | Founder | Malmo | | Waits for a client.');
      const worker = linkedinFinder(site);
      return {
        site,
        worker,
        publish: sendingApproved(site, worker, 'maya'),
        done: () => site.linkedin.letters.all,
      };
    },
  ],
];

/** Sends the messages that the agent has drafted. */
const sendingDrafts = (worker: ReturnType<typeof xFinder> | ReturnType<typeof redditFinder>) => async () => {
  // With no drafts, the loop does nothing and the result is still `ok`. An error while sending is
  // not caught, so it fails the test at once.
  for (const { id, draft: text } of worker.drafts()) {
    // `expect.unreachable` throws, so a missing message fails the test here, and the type no
    // longer includes undefined.
    const message = worker.outreach.getMessage(id) ?? expect.unreachable();
    await worker.module.messenger?.send(worker.work() as never, message, { text, release: async () => {} });
  }
  return { ok: true };
};

/** Sends a message that the user has approved, as the queue of messages does. */
function sendingApproved(
  { page }: OpenSite,
  worker: ReturnType<typeof instagramFinder> | ReturnType<typeof linkedinFinder>,
  handle: string,
) {
  const { outreach, store, agent, module } = worker;
  const { messenger = expect.unreachable() } = module;
  const id = outreach.insertDraft({
    agentId: agent.id,
    handle,
    accountKey: 'ada',
    platform: agent.platform,
    draft: 'Which client was the worst?',
    profileUrl: `https://www.linkedin.com/in/${handle}/`,
  });
  // The delivery below runs with `requireApproval`, so the draft has to be approved first.
  outreach.setReviewed([id], 'approved');
  // Replaces the real browser: no login is missing, and there is no view to recycle.
  const browser = { missingLogin: async () => undefined, recycleView: async () => {} };
  const { deliver } = createDelivery({ store } as Host, { outreach, browser });
  // The test may call this twice, first in Esperanto and then in the usual language. The message
  // is read again each time, since the first attempt may have changed what is stored.
  return async () => {
    const message = outreach.getMessage(id) ?? expect.unreachable();
    const options = {
      requireApproval: true,
      browser: { getAgentPage: async () => page, getPaintingAgentPage: async () => page },
      work: worker.work() as never,
    };
    // A failed delivery becomes a result with its error text, in the same form as the results of
    // the other agents, so the test can compare them.
    return deliver({ agent, message, messenger }, options).then(
      () => ({ ok: true }),
      (error) => ({ ok: false, error: messageOf(error) }),
    );
  };
}

test.each(CASES)('%s', async (_name, open) => {
  const { site, worker, find, publish, done } = await open();
  // Disposes of the site at the end of the test, even when an expectation fails.
  await using _ = site;
  // The language changes only now, after the case has prepared its posts, people and drafts.
  site.speak('eo');
  // The scripts of the stand-ins speak the language as well.
  await site.page.setCacheEnabled(false);
  hurry(site.page);
  // An empty text means that the run ended without an error; otherwise this is the message of the
  // error. The run must finish before `publish`, because some cases send what it has drafted.
  const problems = [await worker.run().then(() => '', messageOf)];
  const published = await publish?.();
  if (published) problems.push(published.error ?? '');
  // Such an agent has to work in spite of the language. The run and `publish` together must leave
  // exactly one result: none would mean that it gave up, two that it did the same work twice.
  if (platformFacts(worker.agent.platform)?.inAnyLanguage) {
    // The run may have answered the same post.
    expect(problems[0]).toBe('');
    expect(done()).toHaveLength(1);
    return;
  }
  if (find) problems.push(await find().then(() => '', messageOf));
  // Each step that was tried must give the language as its reason. A step that ended without an
  // error left an empty text, which fails here.
  for (const problem of problems) expect(problem).toContain('is in Esperanto. Agents need it in English');
  expect(done()).toEqual([]);
  // The agent must notice the language before it asks the model anything.
  expect(worker.prompts()).toEqual([]);
  if (!publish) return;
  // The user does what they were told, and tries again.
  site.speak('');
  // The same item is used again, so the refusal must not have used it up or marked it as done. One
  // result in the end also shows that the first attempt left nothing behind.
  expect(await publish()).toMatchObject({ ok: true });
  expect(done()).toHaveLength(1);
});

test('a site that has ended the login and speaks the language of the browser asks for a login', async () => {
  const site = await openThreads();
  await using _ = site;
  hurry(site.page);
  // `write` returns the new posts. The id is needed for the address of the post that is to be
  // answered.
  const [{ id }] = site.threads.write('- mila, 1h ago: Nobody pays for our bikes so far.');
  // Both obstacles exist at once. The missing login must be reported, not the language, because
  // changing the language would not help an account that is logged out.
  site.threads.logOut();
  site.speak('eo');
  const context = { postUrl: `https://www.threads.com/@mila/post/${id}`, author: 'mila' };
  const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
  // Here `publish` resolves with a reason and does not reject, so the result can be compared
  // directly.
  expect(await threadsAgent(site).publish(item)).toMatchObject({ reason: 'login_required' });
});
