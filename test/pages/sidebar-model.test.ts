/*
 * Checks how lists of agents become the names, order, groups and summary lines of the sidebar, and
 * how long a text counts on a platform. Agents are built by `agent(id, fields)`, so a case states
 * just the fields it depends on, and no page is opened. Drafts and the outreach profile are the
 * recurring special cases: the list keeps drafts at its end, while the summary and the groups
 * leave out both.
 */
import { describe, expect, test } from 'vitest';
import { isHumanInLoop, normalizeFilter, partitionAgents } from '../../src/pages/main/agent-groups.ts';
import { agentName } from '../../src/pages/main/agent-name.ts';
import { agentsSummary, initials, listed, liveLine } from '../../src/pages/main/sidebar-model.ts';
import { effectiveLength, textLimitOf } from '../../src/shared/shared.ts';
import { agent } from './agents.ts';

test('unfinished agents come last, the business profile is left out, and one without a name is called the same as on its card', () => {
  const agents = [
    agent('draft', { isDraft: true, personaName: 'Half done' }),
    agent('profile', { isOutreachProfile: true, platform: 'email-outreach' }),
    agent('blank', { personaName: '  ', platform: 'threads-post' }),
    agent('run', { personaName: ' Scout ' }),
  ];
  // The draft moves from first to last while the other two keep their order. Names are trimmed
  // before they are judged, so two spaces count as no name.
  expect(listed(agents).map(agentName)).toEqual(['Unnamed Agent', 'Scout', 'Half done']);
});

test('one line names the first running agent and counts the others', () => {
  // Id and name are the same here, so the sets of running ids below read like names.
  const agents = ['Ann', 'Bea', 'Cleo'].map((personaName) => agent(personaName, { personaName }));
  // An id without an agent, such as one just deleted, neither produces a line nor adds to the
  // count.
  expect(liveLine(agents, new Set(['gone']))).toBeNull();
  expect(liveLine(agents, new Set(['gone', 'Bea']))).toBe('Bea is running');
  // The order of the list decides, not that of the set: Cleo was put in first, but Ann is named,
  // and 3 running less the named one leaves 2.
  expect(liveLine(agents, new Set(['Cleo', 'Ann', 'Bea']))).toBe('Ann and 2 more running');
});

test('the summary counts neither drafts nor the business profile', () => {
  // The profile has its scheduler on, so it would show in the second number if it were counted.
  const rest = [agent('d', { isDraft: true }), agent('p', { isOutreachProfile: true, schedulerOn: true })];
  expect(agentsSummary(rest)).toBe('');
  expect(agentsSummary([...rest, agent('a')])).toBe('1 agent · 0 scheduled');
  expect(agentsSummary([agent('a'), agent('b', { schedulerOn: true })])).toBe('2 agents · 1 scheduled');
});

// The first two words count, so "ada von lind" gives AV and not AL. Without a name, the part of
// the address before the @ is split in the same way; with no letter to use, the result is a
// question mark.
test.each([
  [{ name: 'ada von lind', email: 'x@y.z' }, 'AV'],
  [{ name: '', email: 'sales.team@acme.example' }, 'ST'],
  [{ name: 'Élodie' }, 'É'],
  [{ name: '@_' }, '?'],
  [null, '?'],
])('the initials of %o are %s', (user, expected) => expect(initials(user)).toBe(expected));

describe('groups', () => {
  test('agents that always need a review belong to the reviewed ones, whatever their mode', () => {
    expect(isHumanInLoop(agent('a', { platform: 'twitter-dm', approvalMode: 'auto' }))).toBe(true);
    expect(isHumanInLoop(agent('a', { platform: 'reddit-reply', approvalMode: 'manual' }))).toBe(true);
    expect(isHumanInLoop(agent('a', { platform: 'reddit-reply' }))).toBe(false);
  });

  test('agents keep their order, and unfinished ones are in neither group', () => {
    const agents = [
      agent('1', { approvalMode: 'manual' }),
      agent('2'),
      agent('3', { isDraft: true }),
      agent('4', { platform: 'linkedin-outreach' }),
      agent('5', { isOutreachProfile: true }),
    ];
    const { auto, human } = partitionAgents(agents);
    // Agent 4 sets no approval mode and is put among the reviewed ones by its platform alone.
    expect([auto, human].map((group) => group.map(({ id }) => id).join())).toEqual(['2', '1,4']);
  });

  test('an unknown filter means all', () => {
    expect(['auto', 'human', 'all', 'AUTO', undefined].map(normalizeFilter)).toEqual([
      'auto',
      'human',
      'all',
      'all',
      'all',
    ]);
  });
});

// The sample has 17 characters, 5 before the link and 12 in it. On X a link counts as 23 whatever
// its length, hence 5 + 23 = 28. An undefined limit means that the platform sets none.
test.each([
  ['twitter-reply', {}, 280, 28],
  ['twitter-reply', { twitterPremium: true }, 25_000, 28],
  ['linkedin-post', {}, 3000, 17],
  ['facebook', {}, 8000, 17],
  ['email-outreach', {}, undefined, 17],
  ['github-twitter', {}, undefined, 17],
] as const)(
  'a text on %s with %o may have %s characters, and the sample counts as %s',
  (platform, fields, limit, length) => {
    const writer = agent('a', { platform, ...fields });
    expect(textLimitOf(writer)).toBe(limit);
    expect(effectiveLength('Look https://a.io', writer)).toBe(length);
    expect(effectiveLength(undefined, writer)).toBe(0);
  },
);

// X counts by weight: the ten Japanese characters count 2 apiece. In the last sample both emoji
// count 2, however many code points they join, and the other ten characters 1, so 4 + 10 = 14.
test.each([
  ['Ask for money first.', 20],
  ['顧客をどう見つけた？', 20],
  ['é 👩‍💻 🇸🇪 – “ok”', 14],
])('%s has %i characters on X', (text, length) => {
  expect(effectiveLength(text, agent('a', { platform: 'twitter-reply' }))).toBe(length);
});
