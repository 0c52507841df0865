// Watches the user's own posts, with stored agents and a model whose answers the test defines.

import { vi } from 'vitest';
import { watchOwnPosts } from '../../src/agents/own-posts/own-posts.ts';
import { createThreads } from '../../src/agents/threads/threads.ts';
import { createX } from '../../src/agents/x/x.ts';
import { createReplyGate } from '../../src/agents/x-dm/x-dm.ts';
import {
  type AgentModule,
  type AgentTools,
  type NewDraft,
  type PageWork,
  publishText,
  type WorkOptions,
} from '../../src/engine/engine.ts';
import type { GateOptions } from '../../src/engine/publishing/publishing.ts';
import type { ChatMessage } from '../../src/generation/generation.ts';
import {
  type Agent,
  type AnswerOf,
  type Channel,
  messageOf,
  type OwnedPostRecord,
  type PayloadOf,
} from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import type { Setup as ThreadsSetup } from '../sites/threads-setup.ts';
import type { Setup as XSetup } from '../sites/x-setup.ts';
import { publishingWork } from './publishing-work.ts';

/**
 * The first match wins, so the order matters: "What does your tool cost?" would be no price here,
 * but "How much does your tool cost?" is one, although it also ends in a question mark.
 */
const KINDS: [about: RegExp, kind: string][] = [
  [/your tool cost/, 'price'],
  [/idiot/, 'insult'],
  [/nice one/, 'chatter'],
  [/thank/i, 'thanks'],
  [/Geld zurück/, 'complaint'],
  [/\?/, 'question'],
];
const kindOf = (text: string) => KINDS.find(([about]) => about.test(text))?.[1] ?? 'none';

/**
 * Connects the real watcher and the real X and Threads modules to a temporary store, prepared
 * model answers and a simple job queue. Tests put replies on the site, call check for one round,
 * and then look at the site, the kept drafts or the log. The kind of site decides which platform
 * the stored agent gets.
 */
export function watchPosts(site: XSetup | ThreadsSetup, settings: Partial<Agent> = {}) {
  const { page } = site;
  const { host, store, events } = testHost();
  const platform = 'x' in site ? 'twitter-reply' : 'threads-reply';
  // Both handles are set so that the same agent fits either site. The settings come last and can
  // therefore override each default.
  store.saveAgents([
    {
      id: 'a',
      platform,
      twitterHandle: 'ada',
      threadsHandle: 'ada',
      watchOwnPostReplies: true,
      onboardingComplete: true,
      schedulerOn: true,
      approvalMode: 'auto',
      ...settings,
    } as Agent,
  ]);
  const outreach = temporaryOutreach();
  const prompts: string[] = [];
  // These are looked up at the moment of each call, so a test can replace them between two rounds.
  const answers = {
    reply: '{"kind": "none", "reply": "It took a year.", "reason": ""}',
    /** The answer to the question what the replies in a list are. */
    sorted: (replies: string[]) =>
      JSON.stringify(Object.fromEntries(replies.map((text, place) => [place + 1, kindOf(text)]))),
  };
  const services = {
    // Serves the writing of answers and notes each prompt. Sorting goes through the separate
    // function at the end of the call to watchOwnPosts, so its questions do not appear among the
    // prompts.
    async chat(messages: ChatMessage[]) {
      prompts.push(messages.map(({ content }) => content).join('\n\n'));
      return answers.reply;
    },
    research: { generateResearchQuery: async () => null, fetchTrendingContext: async () => null },
  };
  const preparing = createReplyGate({ outreach, store });
  const x = createX({ ...services, preparing });
  const threads = createThreads(services);
  const module = platform === 'twitter-reply' ? x : threads;

  // Builds the work anew from the given agent on each call, so changed settings take effect at
  // once. What the module derives from the settings is spread last and wins over the name, bio and
  // model defaults.
  const workFor = (agent: Agent, options?: GateOptions) => {
    const { persona, config } = module.settings(agent, {});
    const stateFile = store.getStateFile(agent.id, agent.platform);
    return {
      page,
      agentId: agent.id,
      ...publishingWork(agent, { module, book: outreach.accountBook, stateFile }, options),
      emit: () => {},
      stateFile,
      memoryFile: store.getMemoryFile(agent.id),
      persona: { name: 'Ada', bio: 'makes an invoice tool', ...persona },
      config: { provider: 'ollama', visionEnabled: false, ...config },
    } as unknown as PageWork;
  };
  const jobs: Promise<unknown>[] = [];
  const kept: NewDraft[] = [];
  const user = {
    before: () => {},
    /** The application ends before an answer can be sent. */
    quits: false,
    /** How many answers the day's limit of 30 leaves; undefined without a limit. */
    left: undefined as number | undefined,
  };
  const { jobs: timed = [], handlers = {} } = watchOwnPosts(
    {
      host,
      isPaused: () => false,
      isStopRequested: () => false,
      workFor,
      // Runs the task directly and not through the queue. The stop signal has to be copied into
      // the config, since that is where the work carries it.
      withPage(agent: Agent, task: (work: PageWork) => unknown, { shouldStop }: WorkOptions) {
        const work = workFor(agent);
        return task({ ...work, config: { ...work.config, shouldStop } });
      },
      // Runs jobs strictly one after another, each starting when the one before has ended. An
      // error becomes an ordinary result with ok false, so a failed job neither blocks its
      // successors nor makes check reject.
      enqueueBrowserJob(_label: string, job: () => Promise<object>) {
        // When the application quits, the first job of a round still runs, and later ones never
        // settle. They are not added to the list, because check would otherwise wait for them
        // forever.
        if (user.quits && jobs.length > 0) return new Promise(() => {});
        const done = Promise.resolve(jobs.at(-1))
          .then(job)
          .catch((error) => ({ ok: false, error: messageOf(error) }));
        jobs.push(done);
        return done;
      },
      drafts: {
        draftsOf: (id: string) => store.loadPendingBacklog()[id] ?? [],
        // Accepted drafts are only collected in kept and not written to the store. The cap is
        // therefore measured against the backlog that the store already holds, and does not fill
        // up through calls to this method.
        persistDraft(id: string, draft: NewDraft, { cap }: { cap: number }) {
          if ((store.loadPendingBacklog()[id] ?? []).length >= cap) return false;
          kept.push(draft);
          return true;
        },
        // With 2 left, the count is 28 of 30, and with 0 left the limit is reached. Publishing
        // does not lower the number, so a test has to set it itself.
        dailyCapFor() {
          const { left } = user;
          if (left === undefined) return undefined;
          return { count: 30 - left, limit: 30, left, label: 'replies', reached: left === 0 };
        },
        // The hook before runs at the last moment ahead of publishing, which lets a test change
        // the site or the settings between the decision and the sending.
        async publishNow(agent: Agent, item: NewDraft, options: GateOptions) {
          user.before();
          return publishText(workFor(agent, options) as never, module as AgentModule, item);
        },
      },
    } as unknown as AgentTools,
    { twitter: x, threads },
    async ([, { content }]) =>
      answers.sorted([...String(content).matchAll(/^\d+\. (.*)$/gm)].map(([, text]) => text)),
  );

  return {
    host,
    store,
    /** Adds a second agent that watches the same posts. */
    double: () => store.saveAgents(store.loadAgents().flatMap((agent) => [agent, { ...agent, id: 'b' }])),
    prompts,
    answers,
    kept,
    user,
    /** Writes a waiting draft again, as when the user asks for it. */
    rewrite: ({ context }: NewDraft) =>
      (module as AgentModule).answers?.write(workFor(store.loadAgents()[0]), { context }),
    // Reads the agent from the store at the time of the call, so earlier changes apply. The
    // context is copied so that additions to it do not end up in the caller's draft.
    publish: (item: NewDraft) =>
      publishText(workFor(store.loadAgents()[0]) as never, module as AgentModule, {
        ...item,
        context: { ...item.context },
      }),
    /** One round of checks, including everything that follows from it. */
    async check(): Promise<void> {
      await timed[0].run();
      // The loop also reaches jobs that are added while it waits, so follow-up work is finished
      // before check returns. Emptying the list afterwards makes the next job count as the first
      // of its round again.
      for (const job of jobs) await job;
      jobs.length = 0;
    },
    // Reads the state file of agent "a" each time, so the records show what was really saved. A
    // second agent's records are not included.
    posts: () =>
      (module.loadState(store.getStateFile('a', platform)) as { ownedPosts: OwnedPostRecord[] }).ownedPosts,
    change(settings: Partial<Agent>) {
      store.saveAgents(store.loadAgents().map((agent) => ({ ...agent, ...settings })));
    },
    /** The events that were sent to the pages. */
    events,
    lines: () => vi.mocked(host.sendLog).mock.calls.map(([{ msg }]) => msg),
    ask: async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
      (await handlers[channel]?.(payload, { via: 'app' })) as AnswerOf<C>,
  };
}
