// Creates a backlog with the real run queue, for agents that work on a site in memory.

import { vi } from 'vitest';
import { createBacklog } from '../../src/backlog/backlog.ts';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import {
  type AgentModule,
  type AgentModules,
  createEngine,
  type Publisher,
  publishText,
} from '../../src/engine/engine.ts';
import type { WebResearch } from '../../src/generation/generation.ts';
import {
  type Agent,
  type AgentState,
  type AnswerOf,
  type Caller,
  type Channel,
  type DayCounts,
  type Handler,
  type PayloadOf,
  todayKey,
} from '../../src/shared/shared.ts';
import { readJson, writeJson } from '../../src/store/store.ts';
import { firstReader } from '../doubles/first-reader.ts';
import { signOut } from '../engine/setup.ts';
import { temporaryFolder, temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

export function replier(id = 'a', more: Partial<Agent> = {}): Agent {
  return { id, platform: 'reddit-reply', personaName: 'Ada', onboardingComplete: true, ...more };
}

/** What is on the site, and what happens during the next attempts. */
export interface Site {
  texts: string[];
  /** Posts that the search finds, the next one first. */
  posts: string[];
  isLoggedIn: boolean;
  /** Whether the site can be searched for a text. */
  canFind: boolean;
  /** Called after a text was sent. */
  afterSending(): unknown;
  beforeSending(): unknown;
  write(): string;
  /** How many texts an agent without review publishes in a run. */
  perRun: number;
  /** What the model's provider needs from the user before it answers. */
  modelAdvice?: string;
  /** The model writes only texts that cannot be published. */
  isUseless?: boolean;
  search(mustPick: boolean): unknown;
  /** Called when an agent reads a post before it writes about it. */
  look(post: string): void;
}

type State = AgentState & DayCounts & { known?: string[]; postedCommitShas?: string[] };

function moduleOn(site: Site): AgentModule {
  function loadState(file: string): State {
    const date = todayKey();
    const state = { date, log: [], ...readJson<State>(file) };
    return state.date === date ? state : { ...state, date, redditReplyCount: 0, postCount: 0 };
  }
  const publisher: Publisher = {
    site: 'reddit',
    async send(_work, { content }, { release }) {
      await site.beforeSending();
      await release();
      site.texts.push(content);
      await site.afterSending();
      return {};
    },
    async find(_work, _item, { text }) {
      if (!site.canFind) throw new Error('Nobody can tell.');
      return site.texts.includes(text) ? {} : 'not-there';
    },
    entry: ({ type, content: reply, context }) => ({ type, reply, url: context.postUrl }),
  };
  const module: AgentModule = {
    settings: () => ({ config: {} as never }),
    loadState,
    saveState: (file, state) => writeJson(file, state),
    /** There is always something to say, and the agent publishes as much as it is allowed to. */
    async runCycle(work) {
      const type = work.platform === 'linkedin-post' ? 'post' : 'reply';
      for (let left = Math.min(site.perRun, work.gate.room(type)); left > 0; left--) {
        const id = `${work.agentId}-${site.texts.length}`;
        await publishText(work, module, { id, type, content: site.write(), context: { postUrl: id } });
      }
    },
    answers: {
      picksForBatches: true,
      async find({ stateFile }, { mustPick }) {
        await site.search(mustPick);
        const { known = [] } = loadState(stateFile);
        const id = site.posts.find((post) => !known.includes(post));
        return id ? [{ id, context: { postUrl: id, author: 'r/SaaS' } }] : [];
      },
      async look(_work, target) {
        site.look(target.id);
        return target;
      },
      write: async () => (site.isUseless ? { text: '', isUnusable: true } : { text: site.write() }),
      remember(state: State, { postUrl = '' }) {
        state.known = [...(state.known ?? []), postUrl];
      },
    },
    publishers: { reply: publisher, post: publisher },
  };
  return module;
}

/** An agent that writes posts. The test decides how good they are. */
function posterOn(site: Site, commits: 'always' | 'batches'): AgentModule {
  return {
    ...moduleOn(site),
    settings: (agent) => ({ config: agent as never }),
    answers: undefined,
    posts: {
      commits,
      async write(_work, { topic, changes, research }, versions) {
        const text = [site.write(), changes ?? topic, research?.url].filter(Boolean).join(' ');
        return Array.from({ length: versions }, (_, index) => `${text} (${index + 1})`);
      },
    },
  };
}

export function backlogOf(agents: Agent[] = [replier()], others: AgentModules = {}, spacingMs = 0) {
  const files = testHost();
  const { host, store, events } = files;
  store.saveAgents(agents);
  signOut(host);
  const site: Site = {
    texts: [],
    posts: [],
    isLoggedIn: true,
    canFind: true,
    beforeSending() {},
    afterSending() {},
    write: () => 'Ask for money first.',
    perRun: 1,
    search() {},
    look() {},
  };
  const folder = temporaryFolder();
  const closed = Promise.withResolvers<never>();
  closed.promise.catch(() => {});
  const page = { url: () => '', close: async () => closed.reject(new Error('Target closed')) };
  const browser = {
    legacy: false,
    ensureBrowserRunning: async () => {},
    getAgentPage: async () => page,
    getPaintingAgentPage: async () => page,
    launchOrConnectBrowser: async () => ({ newPage: async () => page }),
    missingLogin: async () => (site.isLoggedIn ? undefined : 'reddit'),
    persistPlatformLoginStatus() {},
    recycleView: async () => {},
    restAgentPage() {},
    setTaskVisible() {},
  } as unknown as AgentBrowser;
  const activity = { beginRun() {}, finishRun() {}, persistAgentActivity: vi.fn() };
  const modules = {
    'reddit-reply': moduleOn(site),
    'linkedin-post': posterOn(site, 'batches'),
    'twitter-post': posterOn(site, 'always'),
    ...others,
  } as AgentModules;
  const research: WebResearch = {
    generateResearchQuery: async () => 'pots in the news',
    fetchTrendingContext: async () => ({
      url: 'https://news.example/pots',
      title: 'Pots',
      summary: 'Pots are back.',
      deep: false,
    }),
  };
  /** Answers questions of the application itself, not those of agents. */
  const llm = { answer: 'Better.', config: {} };
  const pause = { isPaused: false };
  const isPaused = () => pause.isPaused;

  /** Starts everything again, as after a restart of the application. What was only in memory is lost. */
  function start() {
    const outreach = temporaryOutreach(folder);
    const engine = createEngine(host, {
      firstReader,
      modules,
      browser,
      activity,
      isPaused,
      outreach,
      findTrouble: async () => site.modelAdvice && { advice: site.modelAdvice },
      runDraftCycle: (...run) => backlog.runDraftCycle(...run),
      plannedToday: (...kind) => backlog.plannedToday(...kind),
      limits: { gapMs: 0, spacingMs },
    });
    const backlog = createBacklog(host, {
      modules,
      engine,
      browser,
      activity,
      isPaused,
      research,
      async llm(_messages, config) {
        llm.config = config;
        return llm.answer;
      },
    });
    return {
      engine,
      backlog,
      book: outreach.accountBook,
      tick: () => Promise.all(backlog.jobs.map(({ run }) => run())),
      ask: async <C extends Channel>(channel: C, payload: PayloadOf<C>, via: Caller['via'] = 'app') =>
        (await (backlog.handlers[channel] as Handler<C>)(payload, { via })) as AnswerOf<C>,
    };
  }
  return {
    ...files,
    ...start(),
    site,
    pause,
    research,
    llm,
    restart: start,
    pageClosed: closed.promise,
    lines: () => [
      ...vi.mocked(host.sendLog).mock.calls.map(([line]) => line.msg),
      ...vi.mocked(host.logCalendar).mock.calls.map(([line]) => line),
    ],
    sent: (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload),
    state: (agentId = 'a') => readJson<State>(store.getStateFile(agentId, 'reddit-reply')),
  };
}
