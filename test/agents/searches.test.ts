// Searches that the user starts at a certain place, as requests to the agents for that site.

import { expect, test, vi } from 'vitest';
import { linkedinRequests } from '../../src/agents/linkedin-outreach/requests.ts';
import { threadRequests } from '../../src/agents/reddit-dm/requests.ts';
import type { Agent, AnswerOf, Channel, Handler, Handlers, PayloadOf } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

const agents: Agent[] = [
  { id: 'r', platform: 'reddit-dm' },
  { id: 'l', platform: 'linkedin-outreach' },
];

/**
 * The handlers of both sites go into one object, so ask reaches either by channel name. searchNow
 * is a mock that reports success and starts nothing; what a handler decided shows in the options
 * it passed on.
 */
function finder() {
  const { host, store } = testHost();
  store.saveAgents(agents);
  const outreach = temporaryOutreach();
  const searchNow = vi.fn((_agentId: string, _options: object) => ({ ok: true as const }));
  const tools = { host, searchNow };
  const handlers: Handlers = {
    ...threadRequests(tools, { outreach, store }),
    ...linkedinRequests(tools, { outreach, store }),
  };
  // The casts tie payload and answer to the channel given, which the lookup in the merged object
  // cannot do by itself.
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await (handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>;
  // The agent id is dropped here, and the options stay in the order of the calls.
  return { store, outreach, ask, searches: () => searchNow.mock.calls.map(([, options]) => options) };
}

test('a thread is recognised by its post, also through a share link that was followed before', async () => {
  const { ask, searches, outreach } = finder();
  const thread = 'https://www.reddit.com/r/SaaS/comments/1abc/first_customers';
  const shareUrl = 'https://www.reddit.com/r/SaaS/s/XyZ';
  const from = (url: string, note?: string) =>
    ask('find-prospects-from-thread', { agentId: 'r', url, note, count: 8 });
  // The expected note has 1000 letters, so blanks must go before the text is cut. Cutting first
  // would keep the two blanks and leave 998.
  await from(`${thread}/?utm_source=share`, `  ${'n'.repeat(1500)}`);
  // The share link does not contain the post id 1abc. This record ties it to the thread, so it has
  // to come before the next request.
  outreach.recordThreadSource({ agentId: 'r', url: thread, shareUrl });
  await from(shareUrl, ' ');
  expect(searches()).toEqual([
    { threadOverride: thread, batchCount: 8, batchNote: 'n'.repeat(1000) },
    { threadOverride: thread, batchCount: 8, batchNote: undefined },
  ]);
  // Two searches and the direct record make three uses of one entry. Neither the record without a
  // note nor the blank note wiped out the first note.
  expect(outreach.listRecentThreads('r')).toMatchObject([
    { url: thread, note: 'n'.repeat(1000), useCount: 3 },
  ]);
  expect(await from('https://www.reddit.com/r/SaaS/')).toMatchObject({
    error: expect.stringContaining("doesn't look like a Reddit post link"),
  });
});

test('a search on LinkedIn begins where the user says, if people can be found there', async () => {
  const { ask, searches, store } = finder();
  const people = 'https://www.linkedin.com/search/results/people/?keywords=bikes&page=3';
  const search = (url: string) => ask('find-prospects-from-linkedin-people', { agentId: 'l', url });
  expect(await search(people)).toEqual({ ok: true });
  expect(await search('https://www.linkedin.com/in/ada/')).toMatchObject({
    error: 'That is not a LinkedIn people-search URL.',
  });
  // Input fields show links in this form.
  const url = 'linkedin.com/posts/ada_bikes-activity-7/?utm=1';
  // A count of 50 arrives as 20 in the list below.
  expect(await ask('find-prospects-from-linkedin-post', { agentId: 'l', url, count: 50 })).toEqual({
    ok: true,
  });
  // The encoded colons must come out decoded. Without a count, the search asks for 5.
  const shared = 'https://www.linkedin.com/feed/update/urn%3Ali%3AugcPost%3A7';
  await ask('find-prospects-from-linkedin-post', { agentId: 'l', url: shared });
  // Four requests leave three searches, because the profile link was turned down before searchNow.
  expect(searches()).toEqual([
    { prospectsOverride: 1, linkedinPeopleUrlOverride: people },
    {
      prospectsOverride: 20,
      linkedinPostOverride: 'https://www.linkedin.com/posts/ada_bikes-activity-7/',
    },
    {
      prospectsOverride: 5,
      linkedinPostOverride: 'https://www.linkedin.com/feed/update/urn:li:ugcPost:7/',
    },
  ]);

  const bare = people.replace('https://www.', '');
  const criteria = () => ask('get-linkedin-search-criteria', { agentId: 'l' });
  expect(await criteria()).toEqual({ ok: true, kind: 'pending', titles: [] });
  // Only the first address may survive: it gets its scheme and host back, loses page=3 and gains
  // an origin. The one on example.com is dropped.
  store.saveAgents(agents.map((agent) => ({ ...agent, peopleSearchUrls: [bare, 'https://example.com'] })));
  expect(await criteria()).toEqual({
    ok: true,
    kind: 'urls',
    urls: ['https://www.linkedin.com/search/results/people/?keywords=bikes&origin=FACETED_SEARCH'],
  });
});

test('only LinkedIn agents can end a rest of the account', async () => {
  const { ask } = finder();
  expect(await ask('linkedin-safety-resume', { agentId: 'r' })).toMatchObject({ ok: false });
  expect(await ask('linkedin-safety-resume', { agentId: 'l' })).toMatchObject({
    ok: true,
    pausedReason: null,
  });
});

test('a search on LinkedIn does not start if there is no room for its results', async () => {
  const { ask, searches, outreach } = finder();
  // Fixing the number at 10 spares the test from writing real drafts.
  vi.spyOn(outreach, 'waitingForUser').mockReturnValue(10);
  const url = 'https://www.linkedin.com/posts/ada_bikes-activity-7/';
  expect(await ask('find-prospects-from-linkedin-post', { agentId: 'l', url, count: 5 })).toMatchObject({
    ok: false,
    error: expect.stringContaining('10 drafts wait in your Outreach queue already'),
  });
  // The refusal has to come before searchNow, not after a search has begun.
  expect(searches()).toEqual([]);
});
