import { expect, test, vi } from 'vitest';
import type { AgentModules } from '../../src/engine/engine.ts';
import type {
  Agent,
  AgentState,
  CommonConfig,
  DraftContext,
  ScheduledItem,
} from '../../src/shared/shared.ts';
import { agent, engine, module } from './setup.ts';

const DAY = 24 * 3600_000;
const iso = (daysAgo: number) => new Date(Date.now() - daysAgo * DAY).toISOString();

test.each<[string, Partial<Agent>, object | undefined, Partial<CommonConfig>]>([
  ['without a choice', {}, undefined, { provider: 'ollama', ollamaModel: 'qwen3:14b', safeSearch: true }],
  [
    'with an endpoint of its own',
    { aiProvider: 'openai', apiKey: 'k', customBaseUrl: 'models.example.com/v1/', safeSearch: false },
    { aiProvider: 'claude' },
    { provider: 'openai', apiKey: 'k', customBaseUrl: 'https://models.example.com/v1', safeSearch: false },
  ],
  [
    'for e-mail, by default',
    { platform: 'email-outreach', aiProvider: 'openai', apiKey: 'k' },
    undefined,
    { provider: 'tarvo-ai', apiKey: '' },
  ],
  [
    'for e-mail, as the user chose for all',
    { platform: 'email-outreach', aiProvider: 'openai', apiKey: 'k', ollamaModel: 'own' },
    { aiProvider: 'claude', apiKey: 'c' },
    { provider: 'claude', apiKey: 'c', ollamaModel: 'own' },
  ],
])('the model of an agent %s', (_what, settings, ai, config) => {
  const { engine: service, store } = engine();
  store.saveDefaults({ ai });
  expect(service.buildAgentContext(agent('a', settings)).config).toMatchObject(config);
});

test('an agent speaks as itself, with what its module and its corrections add', () => {
  const { engine: service, store } = engine({
    modules: {
      'threads-reply': module(undefined, {
        settings: ({ threadsHandle = '' }, { force }) => ({
          persona: { threadsHandle },
          config: { force } as never,
        }),
      }) as never,
    },
  });
  const subject = agent('a', { personaName: '', personaBio: 'Bakes', threadsHandle: 'ada' });
  const { persona, config } = service.buildAgentContext(subject, { force: true });
  expect(persona).toEqual({ name: 'Agent', bio: 'Bakes', threadsHandle: 'ada' });
  expect(config).toMatchObject({
    force: true,
    targetingContext: '',
    visionCacheDir: `${store.dataDir}/vision-cache`,
  });
  expect(service.loadAgentState(subject).log).toEqual([]);
  expect(service.loadAgentState(agent('b', { platform: 'facebook' }))).toMatchObject({ log: [] });
});

test('a post that the user turned down is not found again', () => {
  const saveState = vi.fn();
  const answers = {
    remember: (state: AgentState, { postUrl }: DraftContext) => (state.lastActionAt = postUrl),
  };
  const modules = {
    'threads-reply': module(undefined, { saveState, answers: answers as never }),
  } as AgentModules;
  const { engine: service, store } = engine({ modules });
  service.rememberTarget(agent('a'), { postUrl: 'https://threads.net/post/1' });
  service.rememberTarget(agent('b', { platform: 'linkedin-post' }), {});
  expect(saveState).toHaveBeenCalledExactlyOnceWith(
    store.getStateFile('a', 'threads-reply'),
    expect.objectContaining({ lastActionAt: 'https://threads.net/post/1' }),
  );
});

test('agents of one X account share its daily limit and never answer anybody twice in a week', () => {
  const account = (id: string, twitterHandle: string, more: Partial<Agent> = {}) =>
    agent(id, { platform: 'twitter-reply', twitterHandle, ...more });
  const met = { interactedUsersAt: { '@Cleo': iso(3), dan: iso(8) } };
  const x = module(undefined, {
    loadState: (file) => ({ date: '', log: [], ...(file.endsWith('-b.json') && met) }),
  });
  const agents = [
    account('a', 'tarvo', { replyLimitPerDay: 40 }),
    account('b', '@Tarvo', { replyLimitPerDay: 20 }),
    account('other', 'someone'),
    agent('post', { platform: 'twitter-post', twitterHandle: 'tarvo', replyLimitPerDay: 1 }),
  ];
  const { engine: service, store } = engine({ agents, modules: { 'twitter-reply': x } as AgentModules });
  const [a, b, other, post] = agents.map((subject) => service.buildAgentContext(subject).config);
  expect([a, b, other, post].map(({ accountReplyLimit }) => accountReplyLimit)).toEqual([20, 20, 50, 20]);

  const draft = (postId: number, author: string, daysAgo = 0) =>
    ({
      id: `draft-${postId}`,
      type: 'reply',
      generatedAt: Date.now() - daysAgo * DAY,
      context: { author, tweetUrl: `https://x.com/${author}/status/${postId}` },
    }) as ScheduledItem;
  store.saveScheduledBacklog({ b: [draft(1, 'Eve'), draft(2, 'Finn', 8)], other: [draft(3, 'Gus')] });
  const blocked = (id: string, author: string) => a.accountReplyBlocked({ id, author });
  expect(blocked('1', 'eve')).toBe(true);
  expect(blocked('9', '@eve')).toBe(true);
  expect(blocked('2', 'finn')).toBe(true);
  expect(blocked('9', 'finn')).toBe(false);
  expect(blocked('3', 'gus')).toBe(false);
  expect(blocked('9', 'cleo')).toBe(true);
  expect(blocked('9', 'dan')).toBe(false);
  expect(post.accountReplyBlocked({ id: '1', author: 'eve' })).toBe(false);
  vi.spyOn(store, 'loadAgents');
  expect(post.accountReplyBlocked({ id: '1', author: 'eve' })).toBe(false);
  expect(store.loadAgents).not.toHaveBeenCalled();
});
