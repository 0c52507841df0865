// A Reddit reply agent at work on the stand-in, with a model that answers what the test says.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createRedditReply } from '../../src/agents/reddit-reply/reddit-reply.ts';
import type { PageWork } from '../../src/engine/engine.ts';
import { type ChatMessage, loadMemory } from '../../src/generation/generation.ts';
import type { Agent, AgentEvents, RedditReplyConfig, StateLogEntry } from '../../src/shared/shared.ts';
import type { Setup } from '../sites/reddit-setup.ts';

type Question = 'posts' | 'place' | 'reply';

export type Model = Record<Question, string | Error> & { asked: Record<Question, ChatMessage[][]> };

/** Unless it `isNew`, it has looked at its account and joined its communities today. */
export function redditReplyAgent({ page }: Setup, settings: Partial<Agent> = {}, { isNew = false } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-reddit-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const stateFile = join(folder, 'state.json');
  const model: Model = {
    posts: '0, 1, 2',
    place: '1',
    reply: 'Ask for money first.',
    asked: { posts: [], place: [], reply: [] },
  };
  const module = createRedditReply({
    async chat(messages) {
      const question = questionOf(messages);
      model.asked[question].push(messages);
      const answer = model[question];
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const agent: Agent = {
    ...{ id: 'a', platform: 'reddit-reply', redditUsername: 'ada' },
    ...{ keywords: ['customers'], subreddits: ['r/SaaS'] },
    ...settings,
  };
  function change(change: (state: ReturnType<typeof module.loadState>) => void): void {
    const state = module.loadState(stateFile);
    change(state);
    module.saveState(stateFile, state);
  }
  if (!isNew) {
    change((state) => {
      state.accountCheck = { at: new Date().toISOString(), result: { eligible: true } };
      state.joinedSubredditsDate = state.date;
    });
  }
  const user = { stops: () => false };
  const events: { [Name in keyof AgentEvents]?: AgentEvents[Name][] } = {};

  function work(force = false): PageWork<RedditReplyConfig> {
    const { persona, config } = module.settings(agent, { force });
    return {
      ...{ page, agentId: agent.id, stateFile, memoryFile: join(folder, 'memory.json') },
      persona: { name: 'Ada', bio: 'makes an invoice tool', ...persona },
      config: {
        ...{ provider: 'ollama', targetingContext: '', visionEnabled: false, ...config },
        shouldStop: () => user.stops(),
      } as never,
      emit(name, data) {
        events[name] ??= [];
        (events[name] as unknown[]).push(data);
      },
    };
  }

  return {
    ...{ module, agent, model, work, change, events, user },
    run: async (force?: boolean) => module.runCycle?.(work(force)),
    state: () => module.loadState(stateFile),
    memory: () => loadMemory(work().memoryFile).entries,
    lines: () => (events.log ?? []).map(({ msg }) => msg),
    actions: () => (events.action ?? []) as StateLogEntry[],
  };
}

function questionOf(messages: ChatMessage[]): Question {
  const text = JSON.stringify(messages);
  if (text.includes('Return the numbers')) return 'posts';
  return text.includes('Write the reply.') ? 'reply' : 'place';
}
