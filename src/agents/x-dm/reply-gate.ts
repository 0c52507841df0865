// Rules for the reply that comes before a message. It is sent like any other reply on X, often days after it
// was written, so it is checked again then.

import type { PublishItem } from '../../engine/engine.ts';
import type { Outreach, PageBudget } from '../../outreach/outreach.ts';
import { normHandle, runMode, WEEK } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { findAgent, type Store } from '../../store/store.ts';
import { onAccount, pagesADay } from './settings.ts';

export interface ReplyGate {
  /** Why the reply must not be sent now; undefined when it may, and for all other replies. */
  refusal(agentId: string, item: Pick<PublishItem, 'content' | 'context'>): string | undefined;
  /** The pages for such a reply. They are taken from those that the account has for finding people. */
  budgetFor(account: string): PageBudget;
  /** Records that the reply was published. */
  record(item: Pick<PublishItem, 'context'>, replyUrl: string | undefined): void;
}

const PAGES_A_REPLY = 25;
const GONE = 'Relationship or linked agent is paused, stopped, or unavailable';

export function createReplyGate({
  outreach,
  store,
}: {
  outreach: Outreach;
  store: Pick<Store, 'loadAgents'>;
}): ReplyGate {
  const book = outreach.xRelationships;
  return {
    refusal(agentId, { content, context }) {
      const { relationship, automatic, createdAt } = context;
      if (!relationship) return undefined;
      const replier = findAgent(store, agentId);
      const owner = findAgent(store, relationship.agentId);
      const known = book().get(relationship.account, relationship.handle);
      const isOpen =
        known && !known.paused && known.state !== 'stopped' && (known.deadline ?? Infinity) >= book().clock();
      const isLinked = owner?.engageBeforeMessaging && owner.linkedTwitterReplyAgentId === agentId;
      if (
        !(isOpen && isLinked && owner.schedulerOn && replier?.schedulerOn) ||
        normHandle(replier.twitterHandle) !== normHandle(relationship.account) ||
        (automatic && runMode(replier) === 'review')
      ) {
        return GONE;
      }
      if (/follow (me|us) back/i.test(content)) return 'Use a helpful reply without asking for a follow-back';
      return createdAt && Date.parse(createdAt) > Date.now() - WEEK
        ? undefined
        : 'The reply target is older than seven days';
    },

    budgetFor: (account) =>
      outreach.pageBudget({
        site: 'x',
        account,
        run: PAGES_A_REPLY,
        day: pagesADay(onAccount(store.loadAgents(), account)),
      }),

    record({ context }, replyUrl) {
      const { account, handle, attempt } = context.relationship ?? {};
      if (!account || !handle || !attempt) return;
      book().finishAction(attempt, 'confirmed');
      const { reply } = book().get(account, handle) ?? {};
      const replyId = replyUrl ? (x.statusId(replyUrl) ?? null) : null;
      book().update(account, handle, {
        reply: {
          ...reply,
          status: 'confirmed',
          confirmedAt: book().clock(),
          replyId,
          replyUrl: replyUrl ?? null,
        },
      });
    },
  };
}
