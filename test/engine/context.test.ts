import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { AgentModules } from '../../src/engine/engine.ts';
import type { Agent, AgentState, CommonConfig, DraftContext } from '../../src/shared/shared.ts';
import { agent, engine, module } from './setup.ts';

test.each<[string, Partial<Agent>, object | undefined, Partial<CommonConfig>]>([
  ['without own settings', {}, undefined, { provider: 'ollama', ollamaModel: 'qwen3:14b', safeSearch: true }],
  [
    'with its own endpoint',
    { aiProvider: 'openai', apiKey: 'k', customBaseUrl: 'models.example.com/v1/', safeSearch: false },
    { aiProvider: 'claude' },
    { provider: 'openai', apiKey: 'k', customBaseUrl: 'https://models.example.com/v1', safeSearch: false },
  ],
  [
    'for e-mail without defaults',
    { platform: 'email-outreach', aiProvider: 'openai', apiKey: 'k' },
    undefined,
    { provider: 'tarvo-ai', apiKey: '' },
  ],
  [
    "for e-mail with the user's defaults",
    { platform: 'email-outreach', aiProvider: 'openai', apiKey: 'k', ollamaModel: 'own' },
    { aiProvider: 'claude', apiKey: 'c' },
    { provider: 'claude', apiKey: 'c', ollamaModel: 'own' },
  ],
])('the model of an agent %s', (_what, settings, ai, config) => {
  const { engine: service, store } = engine();
  store.saveDefaults({ ai });
  expect(service.buildAgentContext(agent('a', settings)).config).toMatchObject(config);
});

test('the context of an agent contains its persona, and the additions of its module and its corrections', () => {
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
    visionCacheDir: join(store.dataDir, 'vision-cache'),
  });
  expect(service.loadAgentState(subject).log).toEqual([]);
  expect(service.loadAgentState(agent('b', { platform: 'facebook' }))).toMatchObject({ log: [] });
});

test('a post that the user rejected is not found again', () => {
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
