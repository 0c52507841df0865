import { expect, test, vi } from 'vitest';
import { messagingOf, writer } from './setup.ts';

const agents = [
  writer('x'),
  writer('r', { platform: 'reddit-dm' }),
  writer('l', { platform: 'linkedin-outreach' }),
];

function finder() {
  const setup = messagingOf(agents);
  const runs = vi.spyOn(setup.engine, 'enqueueAgentRun').mockImplementation(async () => undefined);
  return { ...setup, runs };
}

test.each([
  ['x', undefined, 1],
  ['l', 0, 1],
  ['r', 500, 100],
])('a search of %s for %s people is one run for %i', async (agentId, count, prospectsOverride) => {
  const { ask, runs, lines } = finder();
  expect(await ask('find-prospects-now', { agentId, count })).toEqual({ ok: true });
  expect(runs).toHaveBeenCalledWith(agentId, { force: true, prospectsOverride });
  expect(lines()).toEqual(['Prospect search queued — starting now.']);
});

test('a search that has no room for what it finds is not begun', async () => {
  const { ask, runs, outreach } = finder();
  const full = { ...outreach.stats('l'), pending: 6, approved: 4 };
  vi.spyOn(outreach, 'stats').mockReturnValue(full);
  expect(await ask('find-prospects-now', { agentId: 'l', count: 4 })).toMatchObject({
    ok: false,
    error: expect.stringContaining('10 drafts wait in your Outreach queue already'),
  });
  expect(runs).not.toHaveBeenCalled();
});

test('a thread is known by its post, also behind a share link that was followed before', async () => {
  const { ask, runs, outreach } = finder();
  const thread = 'https://www.reddit.com/r/SaaS/comments/1abc/first_customers';
  const shareUrl = 'https://www.reddit.com/r/SaaS/s/XyZ';
  const from = (url: string, note?: string) =>
    ask('find-prospects-from-thread', { agentId: 'r', url, note, count: 8 });
  await from(`${thread}/?utm_source=share`, `  ${'n'.repeat(1500)}`);
  outreach.recordThreadSource({ agentId: 'r', url: thread, shareUrl });
  await from(shareUrl, ' ');
  expect(runs.mock.calls.map(([, options]) => options)).toEqual([
    { force: true, threadOverride: thread, batchCount: 8, batchNote: 'n'.repeat(1000) },
    { force: true, threadOverride: thread, batchCount: 8, batchNote: undefined },
  ]);
  expect(outreach.listRecentThreads('r')).toMatchObject([
    { url: thread, note: 'n'.repeat(1000), useCount: 3 },
  ]);
  expect(await from('https://www.reddit.com/r/SaaS/')).toMatchObject({
    error: expect.stringContaining("doesn't look like a Reddit post link"),
  });
});

test('a search on LinkedIn begins where the user says, if that is a place to find people', async () => {
  const { ask, runs, store } = finder();
  const people = 'https://www.linkedin.com/search/results/people/?keywords=bikes&page=3';
  const search = (url: string) => ask('find-prospects-from-linkedin-people', { agentId: 'l', url });
  expect(await search(people)).toEqual({ ok: true });
  expect(await search('https://www.linkedin.com/in/ada/')).toMatchObject({
    error: 'That is not a LinkedIn people-search URL.',
  });
  const url = 'https://www.linkedin.com/posts/ada_bikes-activity-7/?utm=1';
  expect(await ask('find-prospects-from-linkedin-post', { agentId: 'l', url, count: 50 })).toEqual({
    ok: true,
  });
  expect(runs.mock.calls.map(([, options]) => options)).toEqual([
    { force: true, prospectsOverride: 1, linkedinPeopleUrlOverride: people },
    {
      force: true,
      prospectsOverride: 20,
      linkedinPostOverride: 'https://www.linkedin.com/posts/ada_bikes-activity-7/',
    },
  ]);

  const criteria = () => ask('get-linkedin-search-criteria', { agentId: 'l' });
  expect(await criteria()).toEqual({ ok: true, kind: 'pending', titles: [] });
  store.saveAgents(agents.map((agent) => ({ ...agent, peopleSearchUrls: [people, 'https://example.com'] })));
  expect(await criteria()).toEqual({
    ok: true,
    kind: 'urls',
    urls: ['https://www.linkedin.com/search/results/people/?keywords=bikes&origin=FACETED_SEARCH'],
  });
});

test('a search that cannot begin says so', async () => {
  const { ask, runs, pause, engine } = finder();
  expect(await ask('find-prospects-now', { agentId: 'nobody' })).toEqual({
    ok: false,
    error: 'Agent not found',
  });
  pause.isPaused = true;
  expect(await ask('find-prospects-now', { agentId: 'x' })).toMatchObject({ ok: false });
  expect(runs).not.toHaveBeenCalled();
  pause.isPaused = false;
  const letGo = engine.holdAgent('x');
  expect(await ask('find-prospects-now', { agentId: 'x' })).toEqual({
    ok: false,
    error: 'This agent is at work already. Search again when it has finished.',
  });
  letGo();
  expect(await ask('find-prospects-now', { agentId: 'x' })).toEqual({ ok: true });
  expect(await ask('linkedin-safety-resume', { agentId: 'r' })).toMatchObject({ ok: false });
  expect(await ask('linkedin-safety-resume', { agentId: 'l' })).toMatchObject({
    ok: true,
    pausedReason: null,
  });
});
