// Runs an agent in a test: its module, its own folder, a page, and a model whose answers the test defines.
// `reddit-reply-setup.ts` is an example for one kind of agent.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import {
  type AgentModule,
  type NewDraft,
  type PageWork,
  type PublishItem,
  publishText,
  type SendTrigger,
} from '../../src/engine/engine.ts';
import { type ChatMessage, type LlmChat, loadMemory } from '../../src/generation/generation.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent, AgentEvents, AgentState, StateLogEntry } from '../../src/shared/shared.ts';
import { marked } from '../doubles/llm.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { publishingWork } from './publishing-work.ts';

/** A function gets the prompt and returns the answer. */
export type ModelAnswer = string | Error | ((prompt: string) => string);

interface Job<Config, State extends AgentState, Question extends string> {
  page: Page;
  agent: Agent;
  create(services: { chat: LlmChat }): AgentModule<Config, State>;
  /** The model's answer to each kind of question. The test can change it at any time. */
  answers: Record<Question, ModelAnswer>;
  /** The kind of question that a prompt asks. */
  questionOf(prompt: string): Question;
  /** Give agents of the same account the same one. */
  book?: AccountBook;
}

export function putToWork<Config, State extends AgentState, Question extends string>({
  page,
  agent,
  create,
  answers,
  questionOf,
  book = temporaryOutreach().accountBook,
}: Job<Config, State, Question>) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-agent-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [stateFile, memoryFile] = ['state.json', 'memory.json'].map((name) => join(folder, name));
  const asked: { question: Question; prompt: string }[] = [];
  const events: { [Name in keyof AgentEvents]?: AgentEvents[Name][] } = {};
  const drafts: NewDraft[] = [];
  const user = { stops: () => false, reviews: () => false };
  const module = create({
    async chat(messages: ChatMessage[], config) {
      const prompt = messages.map(({ content }) => content).join('\n\n');
      const question = questionOf(prompt);
      asked.push({ question, prompt });
      const answer = answers[question];
      if (answer instanceof Error) {
        config.onModelCall?.(answer);
        throw answer;
      }
      return marked(prompt, await (typeof answer === 'function' ? answer(prompt) : answer));
    },
  });

  /** The work as in a normal run, unless the test asks for something else. */
  function work(force = false, trigger: SendTrigger = 'run'): PageWork<Config> {
    const { persona, config } = module.settings(agent, { force });
    const { webResearchEnabled = false, includeResearchUrl = true, visionEnabled = false } = agent;
    const common = {
      provider: 'ollama',
      ollamaModel: agent.ollamaModel,
      targetingContext: '',
      visionEnabled,
      webResearchEnabled,
      includeResearchUrl,
    };
    return {
      page,
      agentId: agent.id,
      ...publishingWork(
        agent,
        { module, book, stateFile },
        { trigger, forbids: () => (user.reviews() ? 'Not sent: this agent asks first now.' : undefined) },
      ),
      stateFile,
      memoryFile,
      persona: { name: 'Ada', bio: 'makes an invoice tool', ...persona },
      config: {
        ...common,
        ...config,
        shouldStop: () => user.stops(),
      } as never,
      emit(name, data) {
        events[name] ??= [];
        (events[name] as unknown[]).push(data);
      },
      keepForReview: (draft) => drafts.push(draft) > 0,
    };
  }

  return {
    module,
    agent,
    answers,
    work,
    book,
    /** The best post to answer, as when the user asks for a draft. */
    find: async (mustPick = false) => (await module.answers?.find(work(false, 'planned'), { mustPick }))?.[0],
    /** Publishes a text that the user has approved, and is waiting for. */
    publish: (item: PublishItem, trigger: SendTrigger = 'asked') =>
      publishText(work(false, trigger), module, item),
    events,
    user,
    /** What the agent left for review instead of sending it. */
    drafts,
    run: async (force?: boolean) => module.runCycle?.(work(force)),
    state: () => module.loadState(stateFile),
    change(change: (state: State) => void): void {
      const state = module.loadState(stateFile);
      change(state);
      module.saveState(stateFile, state);
    },
    memory: () => loadMemory(memoryFile).entries,
    /** The prompts so far, of one kind or all. */
    prompts: (only?: Question) =>
      asked.filter(({ question }) => !only || question === only).map(({ prompt }) => prompt),
    lines: () => (events.log ?? []).map(({ msg }) => msg),
    actions: () => (events.action ?? []) as StateLogEntry[],
  };
}
