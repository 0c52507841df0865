// Creates an agent that looks for people on the stand-in for X and drafts messages to them, and a second one
// that answers their posts first.

import { createX } from '../../src/agents/x/x.ts';
import { createReplyGate, createXDm } from '../../src/agents/x-dm/x-dm.ts';
import { dailyCapFor } from '../../src/engine/daily-cap.ts';
import { type AgentTools, type NewDraft, type PublishItem, publishText } from '../../src/engine/engine.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import type { Setup } from '../sites/x-setup.ts';
import { putToWork } from './at-work.ts';
import { publishingWork } from './publishing-work.ts';

export const finder: Agent = {
  id: 'finder',
  platform: 'twitter-dm',
  personaName: 'Ada finds people',
  twitterHandle: '@Ada',
  onboardingComplete: true,
  schedulerOn: true,
  productDesc: 'Asks late clients for the money, politely.',
  icpDescription: 'Freelancers who wait for the money of their clients.',
  icpProfile: {
    expandedDescription: 'Freelancers with late invoices.',
    productSummary: 'Reminders that keep clients.',
    searchKeywords: ['invoice'],
    peopleSearchQueries: ['freelance'],
    examplePersonas: [],
    positiveSignals: ['late invoices'],
    negativeSignals: ['recruiters'],
  } as unknown as Agent['icpProfile'],
};

export const replier: Agent = {
  id: 'replier',
  platform: 'twitter-reply',
  personaName: 'Ada answers',
  twitterHandle: 'ada',
  onboardingComplete: true,
  schedulerOn: true,
  approvalMode: 'auto',
};

/**
 * Each call takes its store from a new test host. Agents that should know of each other must
 * therefore be saved in one call, and that store passed on to each of them.
 */
export function newStore(...agents: Agent[]) {
  const { store } = testHost();
  store.saveAgents(agents);
  return store;
}

/**
 * Without a third argument an agent has its own outreach data and store, so nothing carries over
 * between two calls. Pass the same pair to let agents share people, drafts and page counts. The
 * settings reach the running agent in both cases, but they are saved only in the default store; a
 * store that is passed in stays as it was filled.
 */
export function xFinder(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach(), store = newStore({ ...finder, ...settings }, replier) } = {},
) {
  const sites: Record<string, string> = {};
  // Stays undefined until putToWork calls create, because the reply module needs the chat that is
  // handed over there. The functions below read it later, when they are called.
  let replies: ReturnType<typeof createX> | undefined;
  const agent = putToWork({
    page,
    book: outreach.accountBook,
    agent: { ...finder, ...settings },
    create({ chat }) {
      // Must be created before the message module, which receives it. Its gate works on the same
      // outreach data and store, so both modules see the same people.
      replies = createX({
        chat,
        research: { generateResearchQuery: async () => null, fetchTrendingContext: async () => null },
        preparing: createReplyGate({ outreach, store }),
      });
      return createXDm({
        chat,
        outreach,
        store,
        replies,
        // A page that a test has not entered fails like a slow site. The key must equal the whole
        // address, including the slash at its end.
        async readSite(url) {
          if (!sites[url]) throw new Error('request timeout');
          return sites[url];
        },
      });
    },
    answers: {
      keep: '{"keep": []}',
      score: '{"score": 80, "reasoning": "She waits for a client.", "site_summary": ""}',
      write:
        'ninety-four days, and the client never said a word? i make reminders that keep clients. what did you send them?',
      pick: '{"pick": 0, "reason": "A late invoice.", "relevanceConfirmed": true, "evidence": "after 94 days"}',
      reply: '{"reply": "Ask for the day of their payment run next time.", "reason": ""}',
    },
    // Finds out by typical words of the prompt which prepared answer fits. A prompt without any of
    // them gets the message text, so a new kind of question needs its own line before the last
    // one.
    questionOf(prompt) {
      if (prompt.includes('"keep"')) return 'keep';
      if (prompt.includes('Pick the ONE')) return 'pick';
      if (prompt.includes('Write a reply.')) return 'reply';
      return prompt.includes('Score this prospect') ? 'score' : 'write';
    },
  });

  /** What the application gives the agent. All drafts are stored in one list. */
  const kept: NewDraft[] = [];
  const { host, events: told } = testHost();
  // Builds the work for either kind of agent: the message module gives the settings of a
  // "twitter-dm" agent, the reply module those of others. They are spread after the defaults and
  // so win over them. If there is no module or it has no settings, the defaults remain.
  const workFor = (one: Agent) => {
    const { persona, config } =
      (one.platform === 'twitter-dm' ? agent.module : replies)?.settings(one, {}) ?? {};
    const stateFile = store.getStateFile(one.id, one.platform);
    return {
      agentId: one.id,
      ...publishingWork(one, { module: replies, book: outreach.accountBook, stateFile }),
      page,
      emit: () => {},
      stateFile,
      memoryFile: store.getMemoryFile(one.id),
      persona: { name: 'Ada', bio: 'makes an invoice tool', ...persona },
      config: {
        provider: 'ollama',
        visionEnabled: false,
        targetingContext: '',
        ...config,
      },
    };
  };
  const tools = {
    host: { ...host, store },
    workFor,
    isPaused: () => false,
    isBusy: () => false,
    isStopRequested: () => agent.user.stops(),
    // Runs the job at once on the one shared page and returns its result. Nothing is queued, so
    // jobs that are not awaited one by one would use the page at the same time.
    enqueueBrowserJob: (_: string, job: (browser: object) => Promise<object>) =>
      job({ getPaintingAgentPage: async () => page }),
    missingLogin: async () => undefined,
    drafts: {
      // The limit counts the drafts of all agents together, as the id is ignored. With ten drafts
      // and the usual limit the answer is false and nothing is stored. Otherwise push returns the
      // new length, which is above 0.
      persistDraft: (_: string, draft: NewDraft, { cap = 10 } = {}) =>
        kept.length < cap && kept.push(draft) > 0,
      cancelDraft: (_: string, id: string) =>
        void kept.splice(
          kept.findIndex((draft) => draft.id === id),
          1,
        ),
      hasDraft: (_: string, id: string) => kept.some((draft) => draft.id === id),
      pendingReplyCount: () => kept.length,
      // Calculates the limit with the real function from the shared account book, as if nothing
      // else were planned for today.
      dailyCapFor: (one: Agent, item: Pick<PublishItem, 'type'>) =>
        dailyCapFor(
          {
            store,
            modules: { 'twitter-reply': replies as never },
            book: outreach.accountBook,
            plannedToday: () => 0,
          },
          one,
          item,
        ),
      publishNow: (one: Agent, item: PublishItem) =>
        replies && publishText(workFor(one) as never, replies, item),
    },
  };
  // Modules may come without services, which gives empty lists. The jobs are only passed on here;
  // a test runs the one it needs.
  const { jobs = [], handlers = {} } = agent.module.services?.(tools as unknown as AgentTools) ?? {};
  return {
    ...agent,
    outreach,
    store,
    sites,
    kept,
    tools,
    told,
    jobs,
    handlers,
    // Read anew on each call, so a test sees what the last run stored. Messages come from the
    // outreach data, while drafts that went through the tools are in kept.
    drafts: () => outreach.listMessages(agent.agent.id),
    /** What the account has done so far to get to know a person. */
    known: (handle: string) => outreach.xRelationships().get('ada', handle),
  };
}
