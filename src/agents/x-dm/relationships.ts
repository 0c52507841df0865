// Gets in contact with people who accept no messages from strangers: with one helpful reply to a post of
// theirs and a follow, then with a daily check whether they follow back. The message to them waits until
// then. Only two people are checked per hour, and nobody for more than a week.

import type { Page } from 'puppeteer-core';
import type { AgentTools } from '../../engine/engine.ts';
import { hadLastLook, type XRelationshipStore } from '../../outreach/outreach.ts';
import { type Agent, normHandle, type XRelationship } from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { createCheck } from './relationship-check.ts';
import { type ReplyModule, replyAgentOf } from './relationship-reply.ts';
import { onAccount, pagesADay, type XDmServices } from './settings.ts';

export interface RelationshipServices extends Pick<XDmServices, 'outreach' | 'store'> {
  /** The functions by which agents on X choose a post and answer it. */
  replies: ReplyModule;
}

export interface Relationships {
  /**
   * Checks the people who are next, at most once an hour for each account. With `messageId`, checks only that
   * person.
   */
  dispatch(account: string, page: Page, options?: { messageId?: number }): Promise<void>;
  /** True if a person must be checked now and nothing prevents it. */
  isDue(account: string): boolean;
  /** What the user has to do before the agent can continue with this person, as a sentence. */
  needs(relationship: XRelationship): string | undefined;
  /** Call this when the user has rejected the message. */
  stop(account: string, handle: string): XRelationship | null;
}

const PAGES_A_CHECK = 25;
const ON_X = ['twitter-dm', 'twitter', 'twitter-reply'];

export function createRelationships(tools: AgentTools, services: RelationshipServices): Relationships {
  const { outreach, store } = services;
  const book = (): XRelationshipStore => outreach.xRelationships();
  /** True while the user watches the process for one person, with everything else paused. */
  let isWatched = false;
  const isOn = ({ schedulerOn, automationSchedule }: Agent) =>
    schedulerOn === true && automationSchedule?.enabled !== false;

  function needs({ agent_id: agentId, engage }: XRelationship): string | undefined {
    const agents = store.loadAgents();
    const agent = agents.find(({ id }) => id === agentId);
    if (!agent) return undefined;
    if (!isOn(agent)) return 'This agent is paused. Start it, so that it goes on with this person.';
    if (!agent.engageBeforeMessaging || !engage) return undefined;
    const replier = replyAgentOf(agents, agent);
    return agent.linkedTwitterReplyAgentId && replier && isOn(replier)
      ? undefined
      : "Linked X Reply agent is paused or missing. Start it, or select another one in this agent's settings.";
  }

  function end({ account, handle }: XRelationship, reason: string): XRelationship | null {
    const ended = book().stop(account, handle, reason);
    withdrawReply(ended);
    return ended;
  }

  function withdrawReply(ended: XRelationship | null): void {
    const { id, agentId, attempt, status } = (ended?.reply ?? {}) as Partial<Record<string, string>>;
    if (!ended || !id || !agentId) return;
    tools.drafts.cancelDraft(agentId, id);
    if (status !== 'queued' || !attempt) return;
    book().finishAction(attempt, 'cancelled', 'Relationship stopped');
    book().update(ended.account, ended.handle, { reply: { ...ended.reply, status: 'cancelled' } });
  }

  /** Checked before each step on the site. Ends relationships that have lost their purpose. */
  function mayGoOn({ account, handle, agent_id: agentId }: XRelationship): boolean {
    if (tools.isPaused() && !isWatched) return false;
    const agent = findAgent(store, agentId);
    const known = book().get(account, handle);
    if (known && known.state !== 'stopped') {
      // If its agent was deleted, a relationship has no purpose, and would occupy a place forever.
      if (!agent) {
        if (store.knowsAgents()) end(known, 'Cancelled');
        return false;
      }
      const status = known.message_id ? outreach.getMessage(known.message_id)?.status : undefined;
      if (status === 'sent' || status === 'skipped') {
        end(known, status === 'sent' ? 'DM sent' : 'Skipped');
        return false;
      }
    }
    if (!agent?.onboardingComplete || normHandle(agent.twitterHandle) !== account) return false;
    if (!known?.message_id || known.paused || known.state === 'stopped') return false;
    if (hadLastLook(known)) return false;
    if ((agent.rateLimitedUntil ?? 0) > Date.now()) return false;
    return !needs(known);
  }

  const check = createCheck(tools, { ...services, mayGoOn });

  return {
    needs,

    isDue(account) {
      book().migrate(store.loadAgents());
      return book().due(account, mayGoOn).length > 0;
    },

    async dispatch(account, page, { messageId } = {}) {
      book().migrate(store.loadAgents());
      const isResting = outreach.accountBook.restOf('twitter', account, ['limit']) !== undefined;
      if (isResting || !book().claimDispatch(account)) return;
      isWatched = tools.isPaused();
      const agents = onAccount(store.loadAgents(), account).filter(({ platform }) => ON_X.includes(platform));
      const budget = outreach.pageBudget({
        site: 'x',
        account,
        day: pagesADay(agents),
        run: Math.min(
          PAGES_A_CHECK,
          ...agents.map(({ maxPagesPerCycle }) => Number(maxPagesPerCycle) || PAGES_A_CHECK),
        ),
      });
      const isMeant = (one: XRelationship) => messageId === undefined || one.message_id === messageId;
      for (const relationship of book().due(account, (one) => mayGoOn(one) && isMeant(one))) {
        // A check that has begun is finished. The other people are checked next time.
        if (!tools.isStopRequested(relationship.agent_id)) await check(page, relationship, budget);
      }
    },

    stop(account, handle) {
      const known = book().get(account, handle);
      return known && end(known, 'Skipped');
    },
  };
}
