// An agent at work in a test: its module, a folder of its own, a page, and a model that answers what the test
// says. `reddit-reply-setup.ts` shows how a kind of agent uses it.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import {
  type AgentModule,
  bringOut,
  type NewDraft,
  type PageWork,
  type PublishItem,
  type Way,
} from '../../src/engine/engine.ts';
import { type ChatMessage, type LlmChat, loadMemory } from '../../src/generation/generation.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent, AgentEvents, AgentState, StateLogEntry } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { wayOut } from './way-out.ts';

/** A function answers each prompt in its own way. */
export type ModelAnswer = string | Error | ((prompt: string) => string);

interface Job<Config, State extends AgentState, Question extends string> {
  page: Page;
  agent: Agent;
  create(services: { chat: LlmChat }): AgentModule<Config, State>;
  /** What the model answers to each kind of question; the test can change it at any time. */
  answers: Record<Question, ModelAnswer>;
  /** Which of them a prompt asks. */
  questionOf(prompt: string): Question;
  /** Shared by agents of one account. */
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
    async chat(messages: ChatMessage[]) {
      const prompt = messages.map(({ content }) => content).join('\n\n');
      const question = questionOf(prompt);
      asked.push({ question, prompt });
      const answer = answers[question];
      if (answer instanceof Error) throw answer;
      return typeof answer === 'function' ? answer(prompt) : answer;
    },
  });

  /** As in a run, unless the test says something else. */
  function work(force = false, way: Way = 'run'): PageWork<Config> {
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
      ...wayOut(
        agent,
        { module, book, stateFile },
        { way, forbids: () => (user.reviews() ? 'Not sent: this agent asks first now.' : undefined) },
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
    /** The best post, as for a draft. */
    find: async (mustPick = false) => (await module.answers?.find(work(false, 'planned'), { mustPick }))?.[0],
    /** Brings a text out that the user has approved, and waits for. */
    publish: (item: PublishItem, way: Way = 'asked') => bringOut(work(false, way), module, item),
    events,
    user,
    /** What the agent left to the user instead of sending it. */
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
