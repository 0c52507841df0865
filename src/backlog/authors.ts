// Runs agents that write drafts, each with its settings, its files and a page if it needs one. The user can
// cancel this: the page is then closed, so that a long search fails at once.

import type { Page } from 'puppeteer-core';
import type { AgentBrowser } from '../browser/browser.ts';
import {
  type AgentModule,
  type AgentModules,
  moduleFor,
  type PageWork,
  type Work,
  type WorkDesk,
  type WorkOptions,
} from '../engine/engine.ts';
import { type Agent, platformFacts, siteName } from '../shared/shared.ts';
import { SendError } from '../sites/sites.ts';

export interface Author {
  agent: Agent;
  /** Undefined for a kind of agent that only a later version knows. */
  module: AgentModule | undefined;
  work: Work;
  withPage<T>(task: (work: PageWork) => Promise<T>): Promise<T>;
  isCancelled(): boolean;
}

export interface Authors {
  /** Lets the agent do `task`, which can be cancelled until it ends. */
  employ<T>(agent: Agent, task: (author: Author) => Promise<T>, options?: WorkOptions): Promise<T>;
  /** Cancels everything that the agent writes now; false when it was writing nothing. */
  cancel(agentId: string): boolean;
}

interface Job {
  agentId: string;
  isCancelled: boolean;
  page?: Page;
}

const LOOK_MS = 1000;

export interface AuthorServices {
  modules: AgentModules;
  desk: WorkDesk;
  browser: Pick<AgentBrowser, 'missingLogin'>;
}

export function createAuthors({ modules, desk, browser }: AuthorServices): Authors {
  const jobs = new Set<Job>();

  function cancel(job: Job): void {
    job.isCancelled = true;
    job.page?.close().catch(() => {}); // the page was closed already
  }

  return {
    async employ(agent, task, options = {}) {
      const job: Job = { agentId: agent.id, isCancelled: false };
      const isCancelled = () => job.isCancelled || (options.shouldStop?.() ?? false);
      const all = { ...options, shouldStop: isCancelled };
      jobs.add(job);
      try {
        return await task({
          agent,
          module: moduleOf(modules, agent),
          work: desk.workFor(agent, all),
          isCancelled,
          withPage: (task) =>
            desk.withPage(
              agent,
              async (work) => {
                job.page = work.page;
                // Stops a search on a page that hangs, which would not notice that the user has stopped the
                // agent.
                const look = setInterval(() => isCancelled() && cancel(job), LOOK_MS);
                try {
                  if (isCancelled()) throw new Error('Cancelled.');
                  if (await browser.missingLogin(agent, work.page, 'drafting')) {
                    throw new SendError(`Not logged in to ${siteName(agent.platform)}.`, 'login_required');
                  }
                  return await task(work);
                } finally {
                  clearInterval(look);
                }
              },
              all,
            ),
        });
      } finally {
        jobs.delete(job);
      }
    },

    cancel(agentId) {
      const own = [...jobs].filter((job) => job.agentId === agentId);
      own.forEach(cancel);
      return own.length > 0;
    },
  };
}

function moduleOf(modules: AgentModules, { platform }: Agent): AgentModule | undefined {
  return platform && !platformFacts(platform) ? undefined : moduleFor(modules, platform);
}
