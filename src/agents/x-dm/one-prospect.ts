// A single run for one new person, with all steps of getting in contact switched on. The user can watch the
// whole process once, while all other automation is paused.

import type { Page } from 'puppeteer-core';
import type { AgentTools, PageWork, SharedPage } from '../../engine/engine.ts';
import {
  type Agent,
  type AgentEvents,
  type AnswerOf,
  type EventName,
  type EventPayload,
  type Handlers,
  normHandle,
  type PayloadOf,
  type XDmConfig,
} from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { type RunHooks, runCycle } from './cycle.ts';
import type { Relationships } from './relationships.ts';
import type { XDmServices, XDmWork } from './settings.ts';

/**
 * This list drives both the snapshot in switchOn and the restoring. An option that is set for the
 * run but missing here would keep its temporary value in the saved agent.
 */
const OPTIONS = ['engageBeforeMessaging', 'followQualifiedProspects', 'linkedTwitterReplyAgentId'] as const;
const NOTHING_NEW =
  'No new qualified draft was produced; inspect the run log for its gate or discovery result';

type Answer = AnswerOf<'run-x-relationship-once'>;

export interface OneProspectServices extends XDmServices {
  relationships: Relationships;
  /** Adds the services that the agent's own runs have. */
  complete(work: PageWork<XDmConfig>): XDmWork;
}

/**
 * The handler asks refusal first, then switches the steps on, queues run as a browser job and
 * restores the settings when that job settles.
 */
export function oneProspectRequest(tools: AgentTools, services: OneProspectServices): Handlers {
  const { outreach, store, relationships, complete } = services;
  const book = outreach.xRelationships;
  /** True after the run: it is allowed once for each start of the application. */
  let isUsed = false;

  // Gives the first reason against a run, or undefined if it may start. It changes nothing, so a
  // refused request does not use up the one run.
  function refusal({ agentId, linkedAgentId }: PayloadOf<'run-x-relationship-once'>): string | undefined {
    if (!tools.isPaused()) return 'Pause automatic work for this session first';
    if (isUsed) return 'This one-prospect session has already been used';
    const agent = findAgent(store, agentId);
    const replier = findAgent(store, linkedAgentId);
    const account = normHandle(agent?.twitterHandle);
    // The test for an empty account matters because two agents without a handle would otherwise
    // count as a match.
    const isPair =
      agent?.platform === 'twitter-dm' &&
      ['twitter', 'twitter-reply'].includes(replier?.platform ?? '') &&
      account !== '' &&
      normHandle(replier?.twitterHandle) === account;
    if (!isPair) return 'Select an outreach agent and reply agent on the same X account';
    const isReady = ({ schedulerOn, onboardingComplete }: Agent) => schedulerOn && onboardingComplete;
    // A missing replier has already failed isPair, but the type checker cannot see that, hence the
    // second test.
    if (!isReady(agent) || !replier || !isReady(replier)) return 'An agent is paused or incomplete';
    return tools.isBusy() ? 'Wait for the current browser work to finish' : undefined;
  }

  /**
   * Switches the steps on. Returns a function that restores the agent's settings, and removes those that it
   * did not have.
   */
  function switchOn(agentId: string, linkedAgentId: string): () => void {
    // Loads the agents anew for each edit, so the restoring keeps what was saved in the meantime.
    // If the agent has been deleted by then, the edit is left out.
    const change = (edit: (agent: Agent) => void) => {
      const agents = store.loadAgents();
      const agent = agents.find(({ id }) => id === agentId);
      if (agent) edit(agent);
      store.saveAgents(agents);
    };
    const before = new Map<string, unknown>();
    change((agent) => {
      // Records just the options that the agent has itself. With a lone engageBeforeMessaging of
      // false, the restoring sets that one back to false and leaves the other two absent.
      for (const name of OPTIONS) if (Object.hasOwn(agent, name)) before.set(name, agent[name]);
      Object.assign(agent, {
        engageBeforeMessaging: true,
        followQualifiedProspects: true,
        linkedTwitterReplyAgentId: linkedAgentId,
      });
    });
    return () =>
      change((agent) => {
        // Deletes before copying back, since the assignment alone could not remove an option that
        // was absent earlier.
        for (const name of OPTIONS) delete agent[name];
        Object.assign(agent, Object.fromEntries(before));
      });
  }

  async function run(agentId: string, browser: SharedPage): Promise<Answer> {
    const { host, workFor, missingLogin, isStopRequested } = tools;
    // Looked up inside the job, after switchOn has saved, and the agent may be gone by the time
    // the job starts.
    const agent = findAgent(store, agentId);
    if (!agent) return { ok: false, error: 'Agent not found' };
    const account = agent.twitterHandle ?? '';
    // The counter belongs to the account and does not start at zero here, so the answer reports a
    // difference: 12 before and 31 after give 19.
    const pagesBefore = book().budget(account).pages;
    const sentBefore = outreach.countSentToday(agentId);
    host.showAgentBrowser(agentId, 'One prospect: research, optional reply and follow, DM draft only', {
      askedAt: Date.now(),
    });
    const page = await browser.getPaintingAgentPage();
    if (await missingLogin(agent, page, 'one-relationship-run')) {
      throw new Error('Log in to the configured X account before running');
    }

    // Stays null if no draft is made. The answer then has no status or relationship, and gives
    // NOTHING_NEW as its reason while ok remains true.
    let messageId: number | null = null;
    const hooks: RunHooks = {
      async onDraft(id: number, shown: Page) {
        messageId = id;
        const { handle } = outreach.getMessage(id) ?? { handle: '' };
        const wish = { account, handle, agentId, messageId: id, engage: true, follow: true };
        const known = book().start(wish);
        // The entry that comes back may belong to another message or agent. The steps run now only
        // if both are from this run.
        if (known?.message_id === id && known.agent_id === agentId) {
          await relationships.dispatch(account, shown, { messageId: id });
        }
      },
    };
    const work = workFor(agent, {
      options: { force: true, prospectsOverride: 1 },
      shouldStop: () => isStopRequested(agentId),
      emit(event, data) {
        // A bare string becomes an object, so that agentId can be added: 'done' is sent as a
        // status of 'done' plus the agent.
        const told = typeof data === 'string' ? { status: data } : data;
        if (event === 'log') host.sendLog({ ...(told as AgentEvents['log']), agentId });
        else host.emit(event as EventName, { ...(told as object), agentId } as EventPayload<EventName>);
      },
    });
    await runCycle(complete({ ...work, page } as PageWork<XDmConfig>), hooks);
    const message = messageId === null ? null : outreach.getMessage(messageId);
    const { pages } = book().budget(account);
    return {
      ok: true,
      messageId,
      status: message?.status ?? null,
      relationship: message && book().get(account, message.handle),
      pages,
      pageLoadsThisRun: pages - pagesBefore,
      sentBefore,
      sentAfter: outreach.countSentToday(agentId),
      reason: message ? null : NOTHING_NEW,
    };
  }

  return {
    async 'run-x-relationship-once'(wish) {
      const reason = refusal(wish);
      if (reason) return { ok: false, reason };
      // Set before the first await, so a second request cannot slip in between the check and this
      // line. A run that fails later still counts as used.
      isUsed = true;
      const restore = switchOn(wish.agentId, wish.linkedAgentId);
      try {
        const job = (browser: SharedPage) => run(wish.agentId, browser);
        // The await is needed: without it, finally would restore the settings as soon as the job
        // was queued, while the run still depends on them.
        return (await tools.enqueueBrowserJob<Answer>('x-relationship-once', job)) as Answer;
      } finally {
        restore();
      }
    },
  };
}
