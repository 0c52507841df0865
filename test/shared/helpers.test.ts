import { expect, test } from 'vitest';
import {
  type Agent,
  agentModelLabel,
  csvRowKey,
  dmTokenOverlap,
  friendlyBacklogError,
  friendlyPageError,
  friendlyRunError,
  instagramCommentDiscoveryTerms,
  linkedinSources,
  normalizeBaseUrl,
  todayKey,
  withoutBrowserWords,
} from '../../src/shared/shared.ts';

test.each([
  [' localhost:10100/v1/ ', 'http://localhost:10100/v1'],
  ['127.0.0.1:8080', 'http://127.0.0.1:8080'],
  ['[::1]:8080/v1', 'http://[::1]:8080/v1'],
  ['nas.local/llm//', 'http://nas.local/llm'],
  ['api.example.com/v1', 'https://api.example.com/v1'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['http://api.example.com/', 'http://api.example.com'],
  ['http://', ''],
  ['  ', ''],
  [undefined, ''],
])('the endpoint %j has the address %j', (typed, address) => {
  expect(normalizeBaseUrl(typed)).toBe(address);
});

test('a day begins at local midnight', () => {
  expect(todayKey(new Date(2026, 2, 5, 23, 59).getTime())).toBe('2026-03-05');
  expect(todayKey(new Date(2026, 2, 6, 0, 0).getTime())).toBe('2026-03-06');
});

test.each([
  ['Hello there, Jane!', 'hello there   jane', 1],
  ['Hello there, Jane!', 'Hello Bob', 1 / 3],
  ['Привет, как дела сегодня?', 'Привет! Как дела сегодня', 1],
  ['Привет, как дела сегодня, John?', 'John', 1 / 5],
  ['ok so it is', 'ok so it is', 0],
  ['', 'anything', 0],
])('the words of %j that also occur in %j make up %d', (draft, other, share) => {
  expect(dmTokenOverlap(draft, other)).toBeCloseTo(share);
});

test('a long text is compared by its first forty words', () => {
  const words = Array.from({ length: 50 }, (_, index) => `word${index}`);
  expect(dmTokenOverlap(words.join(' '), words.slice(0, 40).join(' '))).toBe(1);
});

test.each([
  [{ externalRef: '17', contactEmail: 'a@b.co' }, 'x:17'],
  [{ contactEmail: 'A@B.co', domain: 'b.co' }, 'e:a@b.co'],
  [{ contactEmail: 'n/a', company: 'Acme' }, 'd:|n:acme'],
  [{ domain: 'b.co', contactName: 'Jo', company: 'Acme' }, 'd:b.co|n:jo'],
  [{}, 'd:|n:'],
])('the row %j has the key %s', (row, key) => {
  expect(csvRowKey(row, /^\S+@\S+\.\S+$/)).toBe(key);
});

test.each([
  ['Protocol error: Target Closed.', /cut off from its browser page/],
  ["Attempted to use detached Frame '17AB'.", /cut off from its browser page/],
  ['net::ERR_INTERNET_DISCONNECTED at https://x.com/home', /^There was no connection/],
  ['net::ERR_CONNECTION_REFUSED at https://x.com/home', /^The site could not be reached\.$/],
  ['Navigation timeout of 30000 ms exceeded', /^The page did not load in time\.$/],
  [
    "Runtime.evaluate timed out. Increase the 'protocolTimeout' setting in launch/connect calls for a higher timeout if needed.",
    /^The page stopped responding\.$/,
  ],
  ['No keywords', /^No keywords$/],
])('a run that ended with %j gets a readable message', (message, words) => {
  expect(friendlyRunError(message)).toMatch(words);
  expect(friendlyBacklogError('Target closed')).toContain('Click Generate to try again');
  expect(friendlyPageError('Target closed')).toContain('Try again');
});

test.each([
  ["Not read: Attempted to use detached Frame '17AB'.", 'Not read: the browser lost its page.'],
  ['net::ERR_FAILED at https://x.com/home. Next.', 'The site could not be reached. Next.'],
  ['Said: "The target closed its shop."', 'Said: "The target closed its shop."'],
])("%j in an agent's log becomes %j", (line, words) => {
  expect(withoutBrowserWords(line)).toBe(words);
});

test.each([
  [['people', 'posts'], ['people']],
  [['posts'], ['topics', 'people', 'connections']],
  [undefined, ['topics', 'people', 'connections']],
])('the stored LinkedIn sources %j mean %j', (stored, sources) => {
  expect(linkedinSources({ linkedinDiscoverySources: stored })).toEqual(sources);
});

test('an Instagram comment agent also uses the search terms of the outreach agents on its account', () => {
  const agent: Agent = { id: 'c', platform: 'instagram', instagramHandle: '@Shop', hashtags: ['a'] };
  const dm = (id: string, more: Partial<Agent>): Agent => ({
    id,
    platform: 'instagram-dm',
    instagramHandle: 'shop',
    ...more,
  });
  const agents = [
    agent,
    dm('1', { dmKeywords: ['b'], instagramDiscoveryTerms: [] }),
    dm('2', { dmKeywords: ['x'], instagramDiscoveryTerms: ['c', 'a'] }),
    dm('3', { dmKeywords: ['other account'], instagramHandle: 'shop2' }),
  ];
  expect(instagramCommentDiscoveryTerms(agent, agents)).toEqual(['a', 'b', 'c', 'a']);
});

test.each([
  [{ aiProvider: 'tarvo-ai', openaiModel: 'x' }, '✦ Tarvo AI'],
  [{ aiProvider: 'openai', openaiModel: 'gpt-x', openaiModelName: 'GPT X' }, 'GPT X'],
  [{ aiProvider: 'claude', claudeModel: 'opus' }, 'opus'],
  [{ aiProvider: 'gemini' }, 'gemini'],
  [{ aiProvider: '', ollamaModel: '' }, 'qwen3:14b'],
] as const)('the model of %j is shown as %s', (settings, label) => {
  expect(agentModelLabel({ id: 'a', platform: 'twitter-post', ...settings })).toBe(label);
});
