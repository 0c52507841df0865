import { expect, it, vi } from 'vitest';
import { emailAgent } from './setup.ts';

vi.mock('node:timers/promises', () => import('../../doubles/hurry.ts'));
vi.mock('node:dns/promises', () => import('../../doubles/name-servers.ts'));

const PRACTICE = 'https://one-practice.org';

/** Finds a person whose site has this text on its last page. `asked` counts all requests to the outside. */
function agentOnTheWay(imprint: string) {
  let searches = 0;
  const agent = emailAgent(
    { icpProfile: { searchKeywords: ['waiting list'] } as never },
    {
      search: {
        search: async () => [],
        isRefused: () => false,
        async ask(_query, _most, isOver) {
          if (isOver?.()) return undefined;
          searches++;
          return [
            {
              title: 'Cleo Marsh - Owner - One Practice | LinkedIn',
              snippet: 'Owner at one-practice, Leeds.',
              url: 'https://www.linkedin.com/in/cleo-marsh',
            },
          ];
        },
      },
    },
  );
  const hit = { objectID: '1', title: 'A waiting list', url: `${PRACTICE}/story`, author: 'bo' };
  agent.web['https://hn.algolia.com/api/v1/search_by_date'] = JSON.stringify({ hits: [hit] });
  agent.web[PRACTICE] = `<title>One Practice</title><main>${'We have a waiting list. '.repeat(30)}</main>`;
  agent.web[`${PRACTICE}/about`] = `<p>${'Nobody is named here. '.repeat(20)}</p>`;
  agent.web[`${PRACTICE}/imprint`] = imprint;
  agent.answers.who = '{"pick": 1, "role": "Owner", "confidence": 0.8, "supporting": [1]}';
  return { ...agent, asked: () => agent.visits.length + agent.prompts().length + searches };
}

it.each([
  ['Write to c.m@one-practice.org', 'c.m@one-practice.org'],
  ['Nobody is named here, either', 'cleo@one-practice.org'],
])('asks nobody any more after a stop, and tries the person again later: %s', async (imprint, address) => {
  const whole = agentOnTheWay(imprint);
  await whole.run({ force: true });
  for (let max = 1; max < whole.asked(); max++) {
    const agent = agentOnTheWay(imprint);
    agent.user.stops = () => agent.asked() >= max;
    await agent.run({ force: true });
    expect([agent.asked(), agent.drafts().length, agent.outcome('hn:1')]).toEqual([max, 0, null]);
    agent.user.stops = () => false;
    await agent.run({ force: true });
    expect(agent.drafts().map(({ to }) => to.email)).toEqual([address]);
  }
});
