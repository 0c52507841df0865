// Creates an agent that looks for people on the stand-in for Reddit and drafts messages to them.

import { createRedditDm } from '../../src/agents/reddit-dm/reddit-dm.ts';
import type { AgentTools, RunOptions } from '../../src/engine/engine.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import type { Setup } from '../sites/reddit-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * The settings that the tests start from and override one by one. The handle has a prefix and a
 * capital letter, while tests record limits for the account ada, so both spellings have to lead to
 * the same account.
 */
export const finder: Agent = {
  id: 'finder',
  platform: 'reddit-dm',
  personaName: 'Ada finds people',
  redditUsername: 'u/Ada',
  onboardingComplete: true,
  schedulerOn: true,
  subreddits: ['freelance'],
  keywords: ['late invoice'],
  productDesc: 'Asks late clients for the money, politely.',
  icpDescription: 'Freelancers who wait for the money of their clients.',
  icpProfile: {
    expandedDescription: 'Freelancers with late invoices.',
    productSummary: 'Reminders that keep clients.',
    searchKeywords: ['invoice'],
    peopleSearchQueries: [],
    examplePersonas: [],
    positiveSignals: ['late invoices'],
    negativeSignals: ['recruiters'],
  } as unknown as Agent['icpProfile'],
};

/**
 * Agents that work side by side have to be passed in one call, because the whole list is saved at
 * once.
 */
export function newStore(...agents: Agent[]) {
  const { store } = testHost();
  store.saveAgents(agents);
  return store;
}

/** The state files of the agents in a test. */
const files = new Map<string, () => string>();

/**
 * Without the last argument every call gets its own outreach data and store, so agents know
 * nothing of each other. Tests about shared limits or double messages pass the same two objects to
 * each agent.
 */
export function redditFinder(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach(), store = newStore({ ...finder, ...settings }) } = {},
) {
  const sites: Record<string, string> = {};
  // Looks the path up late, because agent is assigned only further down. Calling this before
  // putToWork has returned would throw.
  const file = (): string => agent.work().stateFile;
  // Registered by id, so that the store below can lead one agent to the state file of another.
  files.set(settings.id ?? finder.id, file);
  const agent = putToWork({
    page,
    book: outreach.accountBook,
    agent: { ...finder, ...settings },
    create: ({ chat }) =>
      createRedditDm({
        chat,
        outreach,
        store: { ...store, getStateFile: (id) => files.get(id)?.() ?? '' },
        // Only addresses that a test has entered can be read; the others fail like a slow site.
        async readSite(url) {
          if (!sites[url]) throw new Error('request timeout');
          return sites[url];
        },
      }),
    answers: {
      keep: '{"keep": []}',
      threads: '0, 1',
      score: '{"score": 80, "reasoning": "She waits for a client.", "site_summary": ""}',
      write:
        'sixty days, and they still call it an oversight? i make reminders that keep clients. what did you send?',
    },
    // Sorts a prompt by its wording to pick the prepared answer. The order counts, and a prompt
    // that matches nothing is treated as a request to write a message.
    questionOf(prompt) {
      if (prompt.includes('"keep"')) return 'keep';
      if (prompt.includes('Return the numbers')) return 'threads';
      return prompt.includes('Score this prospect') ? 'score' : 'write';
    },
  });
  // Runs that the timed job asks for are only noted here. A test has to start them itself.
  const runs: [agentId: string, options?: RunOptions][] = [];
  const tools = {
    isPaused: () => false,
    enqueueAgentRun: async (...run: (typeof runs)[0]) => void runs.push(run),
  };
  const { jobs = [] } = agent.module.services?.(tools as unknown as AgentTools) ?? {};
  return {
    ...agent,
    outreach,
    store,
    sites,
    runs,
    /** One run with the given options. */
    async run(options: RunOptions = {}) {
      // The options go through the module's own settings, and the result is laid over the usual
      // configuration, so they win for this run alone.
      const work = agent.work();
      const { config } = agent.module.settings(agent.agent, options);
      await agent.module.runCycle?.({ ...work, config: { ...work.config, ...config } });
    },
    drafts: () => outreach.listMessages(agent.agent.id),
    outcome: (name: string) => outreach.wasEvaluated(agent.agent.id, name),
    unfinished: () => agent.module.outreach?.unfinished?.(agent.agent.id, file()),
    /** The user stops the search, whether the agent is running or not. */
    giveUp: () => agent.module.outreach?.giveUp?.(agent.agent.id, file()),
    /** Runs the timed job. */
    wakeUp: () => jobs[0].run(),
  };
}
