// Creates a Reddit post agent that works on the stand-in.

import { vi } from 'vitest';
import { inferLinkPolicy } from '../../src/agents/reddit-post/links.ts';
import { createRedditPost } from '../../src/agents/reddit-post/reddit-post.ts';
import {
  type NewDraft,
  type PageWork,
  publishText,
  type RunOptions,
  type WorkOptions,
} from '../../src/engine/engine.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { testHost } from '../shell/host.ts';
import type { Setup } from '../sites/reddit-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * Serialised, this is also the default answer of the model in redditPostAgent. The flair is in
 * lower case here, while drafts made from it are expected to carry “Question”, the spelling of the
 * subreddit.
 */
export const POST = {
  title: 'What do you do when a client pays late?',
  body: 'I was a designer for nine years and waited for most invoices.\n\nWhat worked for you?',
  flair: 'question',
  rationale: 'Everybody there has this problem.',
};

/** An approved post for a community that wants a flair. */
export const POST_ITEM: NewDraft = {
  id: 'd',
  type: 'post',
  title: POST.title,
  content: POST.body,
  context: {
    subreddit: 'startups',
    title: POST.title,
    flairName: 'Question',
    flairRequired: true,
    researchAt: Date.now(),
    rulesLoaded: true,
    linkPolicy: inferLinkPolicy([], []),
  },
};

/**
 * The settings are spread last, so a test can replace each default, even the id. Handing over the
 * book of another agent makes both work from the same account records.
 */
export function redditPostAgent({ page }: Setup, settings: Partial<Agent> = {}, book?: AccountBook) {
  return putToWork({
    page,
    book,
    agent: {
      id: 'p',
      platform: 'reddit-post',
      redditUsername: 'ada',
      productUrl: 'northwind.example.com',
      subreddits: ['r/SaaS', 'startups'],
      topics: ['late invoices'],
      ...settings,
    },
    create: createRedditPost,
    answers: { post: JSON.stringify(POST), reply: 'Ask for the payment run.' },
    // The wording of the prompt decides which entry of answers the model gives. A prompt without
    // “Write the reply.” counts as a request for a post and gets the JSON of POST.
    questionOf: (prompt) => (prompt.includes('Write the reply.') ? 'reply' : 'post'),
  });
}

/** The same agent with a store, a run queue and a backlog, as in the application. */
export function withServices(setup: Setup, settings: Partial<Agent> = {}) {
  const { host, store, events } = testHost();
  const agent = redditPostAgent(setup, settings);
  // Both defaults stand before the spread, so the settings of a test can still switch them off.
  const stored = { onboardingComplete: true, schedulerOn: true, ...agent.agent };
  store.saveAgents([stored, { id: 'dm', platform: 'reddit-dm' }]);
  const stateFile = store.getStateFile('p', 'reddit-post');
  // Built anew on each call, with the state file of the store, so that the jobs, publish and
  // state() work on the same file.
  const work = () => ({ ...agent.work(), stateFile });
  const drafts: NewDraft[] = [];
  const runs: [string, RunOptions | undefined][] = [];
  const busy = new Set<string>();
  const endings: ((answer?: object) => void)[] = [];
  const tools = {
    host,
    workFor: work,
    isPaused: () => false,
    isStopRequested: () => false,
    withPage(_agent: Agent, task: (work: PageWork) => Promise<object>, options: WorkOptions) {
      const { config, ...rest } = work();
      return task({ ...rest, config: { ...config, ...options } } as never);
    },
    enqueueBrowserJob: async (_id: string, job: () => Promise<object>) =>
      job().catch((error) => ({ ok: false, error: String(error) })),
    async enqueueAgentRun(id: string, options?: RunOptions) {
      // While a run is open, another one for the same id is turned down and not recorded, so runs
      // holds only what was accepted.
      if (busy.has(id)) return { ok: false, deferred: true, reason: 'running' };
      busy.add(id);
      runs.push([id, options]);
      // The run stays open until endRun resolves it, which lets a test decide when the other agent
      // is finished.
      const { promise, resolve } = Promise.withResolvers();
      endings.push(resolve);
      return promise;
    },
    recordFeedback: vi.fn(),
    drafts: {
      draftsOf: (id: string) => store.loadPendingBacklog()[id] ?? [],
      persistDraft(id: string, draft: NewDraft) {
        // This list keeps a draft even after a test has emptied the backlog in the store.
        drafts.push(draft);
        const waiting = store.loadPendingBacklog()[id] ?? [];
        const item = { ...draft, status: 'pending', generatedAt: Date.now() } as const;
        store.savePendingBacklog({ [id]: [...waiting, item] });
        return true;
      },
    },
  };
  const { jobs = [], handlers = {} } = agent.module.services?.(tools as never) ?? {};
  // The jobs are told apart by their position alone, so their order in the module matters here.
  const [check, news] = jobs;
  return {
    agent,
    store,
    events,
    drafts,
    runs,
    busy,
    handlers,
    recordFeedback: tools.recordFeedback,
    /** Ends the run of the other agent. */
    async endRun(answer: object | undefined = { ok: true }) {
      // Frees each id, but settles only the run that was opened last. The turn of the event loop
      // lets the code that waited for the run go on before the test does.
      busy.clear();
      endings.pop()?.(answer);
      await new Promise(setImmediate);
    },
    lines: () => vi.mocked(host.sendLog).mock.calls.map(([{ msg }]) => msg),
    check: async () => check.run(),
    news: async () => news.run(),
    publish: (item: NewDraft) =>
      publishText({ ...work(), gate: agent.work(false, 'asked').gate }, agent.module, item),
    state: () => agent.module.loadState(stateFile),
    // Loads, edits and saves without an await, so no job can write to the file in between.
    change(change: (state: ReturnType<typeof agent.state>) => void): void {
      const state = agent.module.loadState(stateFile);
      change(state);
      agent.module.saveState(stateFile, state);
    },
  };
}
