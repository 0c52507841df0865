/*
 * Feeds prepared model answers to the suggestion channels and checks what is left of them after
 * cleaning. `adviser` stores one profile and replaces the chat with a function that records each
 * prompt and gives the same answer every time. The tests therefore see both ends: what the model
 * was told, and what the user gets.
 */
import { expect, test } from 'vitest';
import { suggestionRequests } from '../../../src/email/campaigns/suggestions.ts';
import type { Agent, IcpProfile } from '../../../src/shared/shared.ts';
import { testHost } from '../../shell/host.ts';

const PROFILE = {
  id: 'a',
  platform: 'email-outreach',
  personaName: 'Pots',
  productDesc: 'Kilns',
  icpProfile: { expandedDescription: 'Potters', examplePersonas: ['Bo, who sells cups'] } as IcpProfile,
} as Agent;

function adviser(answer: unknown) {
  const { host, store } = testHost();
  store.saveAgents([PROFILE]);
  const asked: string[] = [];
  const handlers = suggestionRequests(host, {
    async chat(messages) {
      asked.push(messages.map(({ content }) => content).join('\n'));
      // An error stands for a failed call, a string is passed on as it is, and anything else is
      // sent as JSON, which is the form a good answer has.
      if (answer instanceof Error) throw answer;
      return typeof answer === 'string' ? answer : JSON.stringify(answer);
    },
    buildAgentContext: (agent) => ({
      persona: { name: agent.personaName ?? '', bio: 'Bio' },
      config: {} as never,
    }),
  });
  return {
    asked,
    plan: (agentId = 'a') =>
      handlers['email-recommend-research-plan']?.({ agentId, campaignGoal: 'Sell' }, { via: 'app' }),
    templates: (more = {}) =>
      handlers['email-generate-templates']?.({ agentId: 'a', ...more }, { via: 'app' }),
  };
}

test('a research plan contains only existing sources', async () => {
  // Only the first entry survives: the second repeats its id, the third names an unknown source
  // and the last is no object.
  const sources = [{ id: 'github', reason: 'Code' }, { id: 'github' }, { id: 'x' }, null];
  // The blank text and the object are dropped before the list is cut to four, so `d` still gets in
  // and `e` does not.
  const localSearchQueries = ['a', ' ', {}, 'b', 'c', 'd', 'e'];
  const { plan, asked } = adviser({ summary: 'Potters', sources, localSearchQueries });
  expect(await plan()).toMatchObject({
    ok: true,
    plan: {
      summary: 'Potters',
      sources: [{ id: 'github', reason: 'Code' }],
      localSearchQueries: ['a', 'b', 'c', 'd'],
    },
  });
  expect(asked[0]).toContain('ICP: Potters\nTarget personas:\n- Bo, who sells cups\nBusiness: Pots — Kilns');
  expect(await plan('gone')).toEqual({ ok: false, error: 'Outreach agent not found' });
});

// Three ways to fail: an answer that is not JSON, a plan without any known source, and a call that
// throws. A plan has a default to fall back on, but templates do not, so they report an error.
test.each([['Sure!'], [{ sources: [{ id: 'x' }] }], [new Error('No credit left')]])(
  'after the answer %j there is the default plan, and no template',
  async (answer) => {
    const { plan, templates } = adviser(answer);
    expect(await plan()).toMatchObject({
      ok: true,
      plan: { summary: '', sources: [{ id: 'google-local' }], localSearchQueries: [] },
    });
    expect(await templates()).toEqual({
      ok: false,
      error: 'Could not generate templates. Check your AI settings.',
    });
  },
);

test('templates without a text are dropped; for local businesses there is a third one', async () => {
  const template = { name: 'Warm', subjectHint: 'Pots', skeleton: 'Hi {{firstName}}' };
  // The first template has no skeleton and goes. Of the five good ones three are kept, the number
  // that the prompt asked for.
  const { templates, asked } = adviser({ templates: [{ name: 'Empty' }, ...Array(5).fill(template)] });
  expect(await templates({ localSearchQueries: ['potters in Bath'] })).toEqual({
    ok: true,
    templates: Array(3).fill(template),
  });
  expect(asked[0]).toContain('Produce 3 distinct templates');
});
