// Puts together what an agent works with, in a run as for a draft, a publication, a trial and the jobs of its
// own. Nobody else does.

import type { AgentBrowser } from '../browser/browser.ts';
import type { Agent } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { BuildAgentContext } from './context.ts';
import type { NewDraft, Work, WorkDesk, WorkOptions } from './work.ts';

export interface WorkServices {
  buildAgentContext: BuildAgentContext;
  browser: Pick<AgentBrowser, 'launchOrConnectBrowser'>;
  mayPublish(agentId: string): boolean;
  keepForReview(agent: Agent, draft: NewDraft): boolean;
}

export function createWorkDesk(host: Host, services: WorkServices): WorkDesk {
  const { store, session } = host;
  const { buildAgentContext, browser } = services;

  function workFor(agent: Agent, { options, emit, purpose, ...wishes }: WorkOptions = {}): Work {
    const { id: agentId, platform } = agent;
    const context = buildAgentContext(agent, options);
    // A trial describes an agent that the user still sets up.
    const isStored = findAgent(store, agentId) !== undefined;
    return {
      agentId,
      stateFile: store.getStateFile(agentId, platform),
      memoryFile: store.getMemoryFile(agentId),
      persona: context.persona,
      config: {
        ...(purpose ? session.withTarvoAi(context.config, purpose) : context.config),
        ...wishes,
        mayPublish: wishes.mayPublish ?? (() => !isStored || services.mayPublish(agentId)),
      },
      emit:
        emit ??
        ((event, data) => {
          if (event === 'log') host.sendLog({ ...(data as { level: 'info'; msg: string }), agentId });
        }),
      keepForReview: (draft) => services.keepForReview(agent, draft),
    };
  }

  return {
    workFor,
    async withPage(agent, task, options) {
      const page = await (await browser.launchOrConnectBrowser()).newPage();
      try {
        return await task({ ...workFor(agent, options), page });
      } finally {
        await page.close().catch(() => {}); // it may be gone already
      }
    },
  };
}
