// Creates the `Work` object with everything that an agent needs, for runs, drafts, publications, trials and
// its own jobs.

import { type AgentBrowser, loginPlatform } from '../browser/browser.ts';
import type { FirstReader } from '../generation/generation.ts';
import type { AccountBook } from '../outreach/outreach.ts';
import { type Agent, accountOf, type EmitAgentEvent, type StateLogEntry } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { BuildAgentContext } from './context.ts';
import type { NewDraft, Work, WorkDesk, WorkOptions } from './contract/work.ts';
import { meetsLoginWall } from './login-wall.ts';
import { type OpenGate, ownTexts, recordIfSiteLimit } from './publishing/publishing.ts';

export interface WorkServices {
  buildAgentContext: BuildAgentContext;
  browser: Pick<AgentBrowser, 'launchOrConnectBrowser' | 'persistPlatformLoginStatus'>;
  keepForReview(agent: Agent, draft: NewDraft): boolean;
  accountBook: AccountBook;
  firstReader: FirstReader;
  /** Copies the earlier answers of this site's agents into the book of the accounts. */
  adoptStates(agent: Agent): void;
  openGate: OpenGate;
}

export function createWorkDesk(host: Host, services: WorkServices): WorkDesk {
  const { store, session } = host;
  const { buildAgentContext, browser } = services;

  function workFor(agent: Agent, wishes: WorkOptions = {}): Work {
    const { id: agentId, platform } = agent;
    const { options, emit, purpose, shouldStop, onStall, onModelCall } = wishes;
    const context = buildAgentContext(agent, options);
    services.adoptStates(agent);
    const config = {
      ...(purpose ? session.withTarvoAi(context.config, purpose) : context.config),
      shouldStop,
      onStall,
      onModelCall,
    };
    const { persona } = context;
    return {
      agentId,
      platform,
      ownAccount: accountOf(agent),
      book: services.accountBook,
      gate: services.openGate(agent, wishes),
      stateFile: store.getStateFile(agentId, platform),
      memoryFile: store.getMemoryFile(agentId),
      persona,
      config,
      readFirst: (text) => services.firstReader.read(text, { own: ownTexts({ persona, config }), config }),
      mayTell: (changes) => services.firstReader.mayTell(changes, config),
      findBans: (rules) => services.firstReader.findBans(rules, config),
      emit: emit ?? tell(agent),
      keepForReview: (draft) => services.keepForReview(agent, draft),
    };
  }

  const tell =
    ({ id: agentId, platform }: Agent): EmitAgentEvent =>
    (event, data) => {
      const site = event === 'status' && data === 'needs-login' && loginPlatform(platform);
      if (site) browser.persistPlatformLoginStatus(site, false, { source: 'agent-work' });
      if (event === 'log') host.sendLog({ ...(data as { level: 'info'; msg: string }), agentId });
      if (event === 'action') host.emit('action', { ...(data as StateLogEntry), agentId });
    };

  return {
    workFor,
    async withPage(agent, task, options) {
      const work = workFor(agent, options);
      const page = await (await browser.launchOrConnectBrowser()).newPage();
      const tellIfLoggedOut = (error?: unknown) => {
        if (meetsLoginWall(agent, page, error)) work.emit('status', 'needs-login');
      };
      try {
        const result = await task({ ...work, page });
        tellIfLoggedOut();
        return result;
      } catch (error) {
        tellIfLoggedOut(error);
        recordIfSiteLimit(work, error);
        throw error;
      } finally {
        await page.close().catch(() => {}); // it may already be deleted
      }
    },
  };
}
