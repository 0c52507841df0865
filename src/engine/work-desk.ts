// Creates the `Work` object with everything that an agent needs, for runs, drafts, publications, trials and
// its own jobs.

import { type AgentBrowser, loginPlatform } from '../browser/browser.ts';
import type { FirstReader } from '../generation/generation.ts';
import type { AccountBook } from '../outreach/outreach.ts';
import {
  type Agent,
  type AgentEvents,
  accountOf,
  type EmitAgentEvent,
  type StateLogEntry,
  tryOrLog,
  type WayOut,
} from '../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../store/store.ts';
import type { BuildAgentContext } from './context.ts';
import type { NewDraft, Work, WorkDesk, WorkOptions } from './contract/work.ts';
import { tellingLastPage } from './last-page.ts';
import { confirmedAccountOf, type OpenGate, ownTexts, recordIfSiteLimit } from './publishing/publishing.ts';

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

export interface Desk extends WorkDesk {
  /**
   * Takes what an agent reports outside of its runs: for its log, for the pages, and for its card, which asks for a
   * login and has the button with which the user confirms an account.
   */
  tell(agent: Agent): EmitAgentEvent;
}

const isLoginLost = (event: string, data: unknown) => event === 'status' && data === 'needs-login';

export function createWorkDesk(host: Host, services: WorkServices): Desk {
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
      confirmedAccount: confirmedAccountOf(agent),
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
      if (event === 'log') host.sendLog({ ...(data as { level: 'info'; msg: string }), agentId });
      if (event === 'action') host.emit('action', { ...(data as StateLogEntry), agentId });
      if (isLoginLost(event, data)) noteLostLogin(platform);
      const { reason, wayOut } = data as Partial<AgentEvents['held-back']>;
      if (event === 'held-back' && typeof wayOut === 'object') askForAccount(agentId, reason, wayOut);
      // What has left shows that the account is the right one.
      if (event === 'action') askForAccount(agentId);
    };

  function noteLostLogin(platform: Agent['platform']): void {
    const site = loginPlatform(platform);
    if (!site) return;
    const note = () => browser.persistPlatformLoginStatus(site, false, { source: 'agent-work' });
    // Behind the login page of a hotel's network, every login seems to be lost.
    void host.hasNetwork().then((isOnline) => isOnline && tryOrLog('a lost login', note));
  }

  function askForAccount(agentId: string, idleReason?: string, wayOut?: WayOut): void {
    const isAsked = typeof findAgent(store, agentId)?.wayOut === 'object';
    if (!wayOut && !isAsked) return;
    changeAgent(store, agentId, () => ({ idleReason, wayOut }));
    host.broadcastCalendarUpdate({ agentsChanged: true });
  }

  return {
    tell,
    workFor,
    async withPage(agent, task, options) {
      const work = workFor(agent, options);
      const page = await (await browser.launchOrConnectBrowser()).newPage();
      const emit: EmitAgentEvent = (event, data) => {
        work.emit(event, data);
        if (options?.emit && isLoginLost(event, data)) noteLostLogin(agent.platform);
      };
      try {
        return await tellingLastPage(agent, { emit, page }, () => task({ ...work, page }));
      } catch (error) {
        recordIfSiteLimit(work, error);
        throw error;
      } finally {
        await page.close().catch(() => {}); // it may already be deleted
      }
    },
  };
}
