// Writes the one public reply that may precede a message, in the name of the user's reply agent on the same
// account. The reply must be helpful by itself, below a post about what the user offers. Otherwise none is
// written.

import type { Page } from 'puppeteer-core';
import {
  type AgentTools,
  assertNoRest,
  limitReached,
  type NewDraft,
  type Target,
} from '../../engine/engine.ts';
import {
  type Agent,
  draftsCap,
  normHandle,
  runMode,
  WEEK,
  type XConfig,
  type XRelationship,
  type XState,
} from '../../shared/shared.ts';
import { SendError, x } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { hasSecurityThreat, isTaken } from '../common/common.ts';
import { ANSWERS } from '../x/publishers.ts';
import type { createX } from '../x/x.ts';
import type { CheckServices } from './relationship-check.ts';
import { onAccount } from './settings.ts';

/**
 * Finds the reply agent, lets its own functions choose a post and write the text, and then stores
 * the reply as a draft or publishes it at once. Tests that need no model come first, so a busy
 * agent or a person already met costs no model call. After the slow writing, the wishes of the
 * user are read again before `bringOn` takes over. From there the outcome is kept twice, in the
 * action and in the relationship's `reply`, and both must agree, because `settleReply` in the
 * check relies on them later. A quiet return lets the check go on to the follow; a thrown
 * SendError ends it and is stored as the reason.
 */
export type ReplyModule = Pick<ReturnType<typeof createX>, 'answers' | 'loadState'>;

/**
 * A text that matches is dropped without an error. The reply gate applies the same pattern again
 * when the reply is sent.
 */
const ASKS_BACK = /follow (me|us) back/i;

/** The reply agent that the user has linked, or otherwise the only one there is. */
export function replyAgentOf(agents: Agent[], agent: Agent): Agent | undefined {
  const candidates = onAccount(agents, agent.twitterHandle).filter(
    ({ platform, onboardingComplete }) =>
      onboardingComplete && (platform === 'twitter-reply' || platform === 'twitter'),
  );
  const { linkedTwitterReplyAgentId: linked } = agent;
  // No fallback: if the linked agent is on another account or not fully set up, the result is
  // undefined, even when another candidate exists.
  if (linked) return candidates.find(({ id }) => id === linked);
  // With two candidates and no link the choice would be a guess, so there is none.
  return candidates.length === 1 ? candidates[0] : undefined;
}

/**
 * Does nothing if no reply is wanted, or no post is worth one. Throws the reason if a reply cannot be written
 * now.
 */
export function createFirstReply(tools: AgentTools, { outreach, store, replies, mayGoOn }: CheckServices) {
  const { drafts } = tools;
  const book = outreach.xRelationships;
  const stateOf = ({ id, platform }: Agent): XState => replies.loadState(store.getStateFile(id, platform));

  return async (page: Page, relationship: XRelationship): Promise<void> => {
    const { account, handle, agent_id: agentId } = relationship;
    const agent = findAgent(store, agentId);
    // A stored reply of any status, even failed or cancelled, ends this here, so a person is not
    // given a second one.
    if (!relationship.engage || !agent?.engageBeforeMessaging || relationship.reply) return;
    const replier = replyAgentOf(store.loadAgents(), agent);
    if (!replier?.schedulerOn) {
      throw new SendError('Linked X Reply agent is paused or missing', 'paused');
    }
    // Stands before the busy test, so somebody already met is passed over quietly instead of
    // failing the check on a limit that does not matter.
    if (hasMet(account, handle)) return;
    refuseWhenBusy(replier, account);

    const work = workOf(replier, agent);
    const isFree = ({ url: tweetUrl, author }: x.RecentPost) =>
      !isTaken(work, ANSWERS, { tweetUrl, author }, account);
    const posts = (await postsOf(page, handle)).filter(isFree);
    const targets = posts.map(({ id, author, url, text, createdAt }) => ({
      id,
      context: { author, tweetUrl: url, postText: text, createdAt },
    }));
    const chosen = targets.length > 0 ? await replies.answers?.choose?.(work, targets) : undefined;
    // `workOf` asks for the connection between post and customer. A choice without a reason counts
    // as no choice.
    if (!chosen?.reason) return;
    const written = await replies.answers?.write(work, chosen);
    const text = written?.text ?? '';
    const isRead = runMode(replier) === 'review';
    // In review mode the user reads the text anyway, so this is skipped. Otherwise a non-empty
    // result is the reason why it must be read first, and `bringOn` then queues it.
    const unreadBecause = text && !isRead ? await work.readFirst(text) : '';
    const now = findAgent(store, agentId);
    const isWanted =
      // The page may have been closed while the model was slow, and this browser page may belong to another
      // job by now.
      !page.isClosed() &&
      mayGoOn(relationship) &&
      now?.engageBeforeMessaging === true &&
      replyAgentOf(store.loadAgents(), now)?.id === replier.id;
    if (!text || ASKS_BACK.test(text) || !isWanted) return;
    await bringOn(relationship, replier.id, { ...chosen, text, isRead, unreadBecause });
  };

  // Looks at all reply agents on the account, not just the chosen one, since the person sees only
  // the account. An answer six days ago counts, one eight days ago does not, and neither does a
  // date that cannot be parsed.
  function hasMet(account: string, handle: string): boolean {
    const repliers = onAccount(store.loadAgents(), account).filter(
      ({ platform }) => platform === 'twitter' || platform === 'twitter-reply',
    );
    return repliers.some((replier) =>
      Object.entries(stateOf(replier).interactedUsersAt ?? {}).some(
        ([author, at]) => normHandle(author) === handle && Date.parse(at) > Date.now() - WEEK,
      ),
    );
  }

  function refuseWhenBusy(replier: Agent, account: string): void {
    if ((replier.rateLimitedUntil ?? 0) > Date.now()) {
      throw new SendError('Linked reply agent is backing off', 'rate-limited');
    }
    // A reply that is sent at once is checked now. Otherwise it might be refused after it was written.
    if (runMode(replier) !== 'review') {
      assertNoRest(outreach.accountBook, 'run', { platform: replier.platform, ownAccount: account });
      const cap = drafts.dailyCapFor(replier, { type: 'reply' }, { leaves: 'planned' });
      if (cap?.reached) throw new SendError(limitReached(cap), 'daily_limit');
    }
    const day = drafts.dailyCapFor(replier, { type: 'reply' });
    // Waiting drafts count as if they were sent: with a limit of 10, 7 sent and 3 waiting already
    // refuse another.
    if (day && day.count + drafts.pendingReplyCount(replier.id) >= day.limit) {
      throw new SendError('Linked reply agent daily limit reached', 'daily_limit');
    }
  }

  /** The reply agent's work, with the purpose of this reply added. */
  function workOf(replier: Agent, { icpProfile, icpDescription }: Agent) {
    const work = tools.workFor(replier);
    const whom = icpProfile?.expandedDescription || icpDescription || '';
    const purpose = `This is one optional helpful reply to somebody who will get a personal message later. Choose a post only when it clearly has to do with this ideal customer: ${whom}\nSay what exactly connects the two. When that is uncertain, choose none.`;
    // Added below the user's own targeting text, which stays in force. The filter keeps a missing
    // one from leaving an empty line.
    const targetingContext = [work.config.targetingContext, purpose].filter(Boolean).join('\n');
    const config = { ...work.config, targetingContext, relationshipSelection: true };
    return { ...work, config } as typeof work & { config: XConfig };
  }

  async function postsOf(page: Page, handle: string): Promise<x.RecentPost[]> {
    const posts = x.eligiblePosts(await x.readRecentProfilePosts(page, handle));
    // A profile can also show posts by others, and a reply to those would reach the wrong person.
    // Texts flagged as a threat are dropped before the model sees them.
    return posts.filter(({ author, text }) => normHandle(author) === handle && !hasSecurityThreat(text));
  }

  async function bringOn(
    relationship: XRelationship,
    replierId: string,
    reply: Target & { text: string; isRead: boolean; unreadBecause: string },
  ): Promise<void> {
    const { id: postId, reason: selectionReason, context, text: content, isRead, unreadBecause } = reply;
    const { account, handle, agent_id: agentId } = relationship;
    // Built only from the agent, account and handle, so the same three give the same id. By it
    // `settleReply` finds the attempt or the draft again, and `withdrawReply` the draft to cancel.
    const id = `${replierId}-relationship-${account}-${handle}`;
    const attempt = book().beginAction(relationship, 'reply');
    if (!attempt) return;
    // `attempt` travels inside the draft, so that the reply gate can finish the right action when
    // the reply is published, perhaps days later.
    const draft: NewDraft = {
      id,
      type: 'reply',
      content,
      context: {
        ...context,
        relationship: { account, handle, agentId, attempt },
        source: 'dm-outreach',
        ...(unreadBecause && { unreadBecause }),
      },
    };
    const known = { id, agentId: replierId, postId, attempt };
    // Replaces `reply` as a whole. Fields to be kept must be passed again, which is what `known`
    // is for.
    const record = (reply: XRelationship['reply'], more: Partial<XRelationship> = {}) =>
      book().update(account, handle, { ...more, reply });
    const { tweetUrl: targetUrl, createdAt: targetCreatedAt } = context;
    // Stored before anything is sent, so a run that breaks off leaves a trace and the reply is not
    // written twice.
    record(
      { ...known, targetUrl, targetCreatedAt, selectionReason, status: 'attempted' },
      { state: 'engaging' },
    );

    /** Records that the reply was not sent. */
    const giveUp = (error: string, code: string) => {
      book().finishAction(attempt, 'failed', error);
      record({ id, status: 'failed' }, { reason: error });
      return new SendError(error, code);
    };

    const replier = findAgent(store, replierId);
    if (!replier || !mayGoOn(relationship)) return;
    // The mode is read again, because the user may have switched to review while the text was
    // being written.
    if (isRead || unreadBecause || runMode(replier) === 'review') {
      if (drafts.persistDraft(replierId, draft, { cap: draftsCap(replier) })) {
        book().finishAction(attempt, 'queued');
        record({ ...known, status: 'queued' });
        return;
      }
      throw giveUp('Reply review queue is full', 'queue-full');
    }
    const result = await drafts.publishNow(replier, {
      ...draft,
      context: { ...draft.context, automatic: true },
    });
    // Nothing is recorded here: the reply gate's `record` confirms the action and stores the
    // address of the reply.
    if (result.ok) return;
    const { error = 'Reply was not confirmed', reason = 'unconfirmed', mayBeOut } = result;
    // If the reply may be out, the action stays open for `settleReply` to decide. Only a reply
    // that certainly did not go out is closed as failed.
    throw mayBeOut ? new SendError(error, 'unconfirmed') : giveUp(error, reason);
  }
}
