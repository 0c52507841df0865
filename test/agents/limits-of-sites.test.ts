// What ends the work of agents that answer people: a site that limits the account, and a model that does not
// answer.

import { expect, test, vi } from 'vitest';
import { hurry } from '../doubles/hurry.ts';
import { SITES, type SiteWithPost } from './six-sites.ts';

// Vitest moves this call above the imports, so modules that import the timers get the double from
// the start.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

test.each(SITES)('on %s nothing is published once the site has refused a page', async (_name, open) => {
  // `await using` closes the site when the test ends, also when an expectation fails.
  await using site = await open();
  const { page, context, answerer, answers, trouble } = site;
  hurry(page);
  const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
  const agent = answerer();
  trouble.tooManyRequests = true;
  await expect(agent.publish(item)).rejects.toMatchObject({ name: 'RateLimitError' });
  // The site works again from here on, so only what was remembered of the refusal can stop the
  // attempts below. With the trouble still on, they would prove nothing.
  trouble.tooManyRequests = false;
  // The rest applies whatever started the attempt, even when the trigger is `asked`.
  for (const trigger of ['asked', 'planned', 'trial', 'run'] as const) {
    expect(await agent.publish(item, trigger)).toMatchObject({ reason: 'account-rests' });
  }
  expect(answers()).toEqual([]);
});

test.each([
  ['Instagram', { challenges: true }],
  ['Reddit', { blocks: '/comments/' }],
])(
  'what %s has against the account is not taken for a lost login, and ends the visit',
  async (name, trouble) => {
    await using site = await (Object.fromEntries(SITES)[name] as () => Promise<SiteWithPost>)();
    const { page, context, answerer } = site;
    hurry(page);
    const agent = answerer();
    const seen: string[] = [];
    // The trouble starts only when the agent asks for this setting, so the visit is already under
    // way by then. Navigations are counted from the same moment, and only those of the main frame.
    agent.user.reviews = () => {
      Object.assign(site.trouble, trouble);
      page.on('framenavigated', (frame) => frame === page.mainFrame() && seen.push(frame.url()));
      return false;
    };
    const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
    // The attempt may throw or return a result with a reason. The catch turns an error into its
    // name, and the next line accepts either form.
    const refusal = await agent.publish(item, 'run').catch(({ name }) => name);
    expect(refusal.reason ?? refusal).toMatch(/^(RateLimitError|account-rests)$/);
    // Exactly one page is loaded after the trouble begins. A second one would mean that the agent
    // went on, for example to look for a login.
    expect(seen).toHaveLength(1);
  },
);

test.each(SITES)(
  'on %s a run names the model as the reason when it cannot be reached',
  async (_name, open) => {
    await using site = await open();
    hurry(site.page);
    const agent = site.answerer();
    // Replaces the prepared answer to every question, so it does not matter which question the
    // agent asks first.
    for (const question of Object.keys(agent.answers)) agent.answers[question] = new Error('No network.');
    // The run itself must not reject: the failure shows up as the reason of the last `held-back`
    // event.
    await agent.run();
    expect(agent.events['held-back']?.at(-1)?.reason).toContain('No network.');
  },
);
