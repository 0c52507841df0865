// Checks a person with whom the agent is getting in contact. Errors are stored, and shown to the user next to
// the message. A step that may have worked is never repeated.

import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import { ACCOUNT_RESTS, type AgentTools } from '../../engine/engine.ts';
import type { PageBudget } from '../../outreach/outreach.ts';
import { DAY, friendlyRunError, messageOf, type XRelationship } from '../../shared/shared.ts';
import { SendError, x } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { meteredPage } from '../common/common.ts';
import { createFirstReply } from './relationship-reply.ts';
import type { RelationshipServices } from './relationships.ts';

/**
 * One check opens the profile, confirms the login, settles steps left over from an earlier check,
 * then replies and follows if the contact has not started, and finally reads whether messages are
 * accepted. The row in `book()` carries the progress: the stages write to it, and some read it
 * again, because the `relationship` handed in is a snapshot that goes stale. Stages report trouble
 * by throwing, and `recordFailure` turns that into a reason and a new date. Permission is asked
 * again after slow stages, since the user can pause at any moment.
 */
const WINDOW = 7 * DAY;
/** Errors of the site or the account: the person was not looked at. */
const OF_THE_SITE: ReadonlySet<string> = new Set(['rate-limited', 'wall', ACCOUNT_RESTS]);

export interface CheckServices extends RelationshipServices {
  /**
   * More than a question: the implementation in relationships.ts also ends a relationship whose
   * message was sent or skipped, so a call can change the stored row.
   */
  mayGoOn(relationship: XRelationship): boolean;
}

/** Never throws. */
export type Check = (page: Page, relationship: XRelationship, budget: PageBudget) => Promise<void>;

export function createCheck(tools: AgentTools, services: CheckServices): Check {
  const { outreach, store, mayGoOn } = services;
  const book = outreach.xRelationships;
  const replyFirst = createFirstReply(tools, services);

  return async (page, relationship, budget) => {
    const { account, handle } = relationship;
    // Leaves `next_check` alone, so a pause does not use up the day's check.
    if (!mayGoOn(relationship)) {
      book().update(account, handle, { reason: 'Agent or linked reply agent is paused or missing' });
      return;
    }
    const isAllowed = () => mayGoOn(relationship);
    const own = meteredPage(page, { book: outreach.accountBook, account, budget, isAllowed });
    try {
      await look(own, relationship, isAllowed);
    } catch (error) {
      // A rate limit is an answer from the site, so the network is not tested for it. Other errors
      // count against this person only while there is a connection; offline, neither the date nor
      // the second chance is touched.
      const isClear = error instanceof RateLimitError || (await tools.host.hasNetwork());
      if (isClear) recordFailure(relationship, error);
      else book().update(account, handle, { reason: 'There is no internet connection' });
    }
    tell(relationship);
  };

  function tell({ account, handle, agent_id: agentId }: XRelationship): void {
    // Read afresh, because the stages have updated the row since `relationship` was loaded.
    const { state, reason, message_id: messageId } = book().get(account, handle) ?? {};
    // The row of the message shows the progress with this person.
    if (messageId) tools.host.emit('outreach-updated', { agentId, messageId });
    const news = state === 'ready' ? 'takes messages from you now. Yours can go out.' : `${reason || state}.`;
    tools.host.sendLog({ level: 'info', msg: `@${handle}: ${news}`, agentId });
  }

  async function look(page: Page, relationship: XRelationship, isAllowed: () => boolean): Promise<void> {
    const { handle } = relationship;
    await open(page, relationship);
    // Must come before the reply and the follow: a step that is still in doubt blocks both, and
    // this check then only reads the access.
    const isUnclear = await settleActions(page, relationship);
    // A first failure leaves `started_at` null, so the next check comes through here once more. A
    // second failure sets it, and later checks skip this block.
    if (relationship.started_at === null && !isUnclear) {
      await replyFirst(page, relationship);
      if (!isAllowed()) return;
      // Publishing a reply has left the profile.
      if (new URL(page.url()).pathname.toLowerCase() !== `/${handle}`) await open(page, relationship);
      await follow(page, relationship, isAllowed);
    }
    if (!isAllowed()) return;
    // `observe` turns the reading into the new state. Only a row that comes back as ready releases
    // the waiting message.
    const now = book().observe(relationship, await x.readAccess(page, relationship, isAllowed));
    if (now?.state === 'ready' && now.message_id) outreach.clearFollowWait(now.message_id);
  }

  async function open(page: Page, { account, handle }: XRelationship): Promise<void> {
    await x.openPerson(page, handle);
    const { gone, slowDown, empty } = await x.readNotice(page);
    if (empty) throw new SendError('The profile did not load', 'empty-page');
    // Compared before the notice is used, so a wrong login is reported as such even if the profile
    // is also gone.
    if ((await x.awaitAccount(page)).handle !== account) {
      throw new SendError('Confirm the correct X account is logged in', 'other-account');
    }
    if (gone || slowDown) {
      const error = 'Profile is private, unavailable, or temporarily limited';
      // If both are true, `gone` wins. The difference matters in `recordFailure`: 'rate-limited'
      // records a limit for the whole account and leaves `last_check` alone, 'unavailable' does
      // the opposite.
      throw new SendError(error, gone ? 'unavailable' : 'rate-limited');
    }
  }

  /**
   * Checks whether steps of an earlier check have worked, and otherwise leaves them to the user. True if a
   * step is still open.
   */
  async function settleActions(page: Page, { account, handle }: XRelationship): Promise<boolean> {
    const actions = book().actions(account, handle);
    for (const { id, status } of actions) if (status === 'queued') settleReply(id, account, handle);
    const open = actions.filter(({ status }) => status === 'attempted' || status === 'uncertain');
    for (const { id, kind } of open) {
      if (kind === 'follow') {
        // The profile itself is the evidence. Not seeing 'following' does not prove that nothing
        // was done, so the step becomes uncertain instead of failed.
        const isFollowing = (await x.profileFollowAction(page, handle)) === 'following';
        if (isFollowing) book().finishAction(id, 'confirmed');
        else book().finishAction(id, 'uncertain', 'Check the action manually before retrying');
      } else settleReply(id, account, handle);
    }
    // Counts the steps found open at the start. A follow confirmed a moment ago still gives true,
    // so nothing new is begun in this check.
    return open.length > 0;
  }

  // Decides from the evidence in a fixed order: a confirmed attempt in the account book, then a
  // draft that still exists, then a queued reply with neither draft nor attempt, which nobody
  // sent. Whatever remains may be out and is left to the user.
  function settleReply(action: string, account: string, handle: string): void {
    const { reply } = book().get(account, handle) ?? {};
    const { id = '', agentId = '' } = (reply ?? {}) as Partial<Record<string, string>>;
    const answered = id ? outreach.accountBook.attemptAt(id) : undefined;
    if (answered?.stage === 'confirmed') {
      book().finishAction(action, 'confirmed');
      book().update(account, handle, {
        reply: { ...reply, status: 'confirmed', confirmedAt: answered.at },
      });
    } else if (id && tools.drafts.hasDraft(agentId, id)) {
      book().finishAction(action, 'queued');
      book().update(account, handle, { reply: { ...reply, status: 'queued' } });
    } else if (reply?.status === 'queued' && !answered) {
      book().finishAction(action, 'cancelled', 'Turned down');
      book().update(account, handle, { reply: { ...reply, status: 'cancelled' } });
    } else {
      book().finishAction(action, 'uncertain', 'Check the reply manually before retrying');
      // Stored as attempted, not queued, so that a later check cannot mistake the missing draft
      // for a reply that was turned down.
      if (reply) book().update(account, handle, { reply: { ...reply, status: 'attempted' } });
    }
  }

  async function follow(page: Page, { account, handle, agent_id }: XRelationship, isAllowed: () => boolean) {
    // Looks the agent up on each call, so switching the setting off also takes effect while
    // `followBeforeDm` is at work.
    const isWanted = () => isAllowed() && findAgent(store, agent_id)?.followQualifiedProspects === true;
    const known = book().get(account, handle);
    if (!known?.follow || !isWanted()) return;
    // Put on record before the click. If the run breaks off in between, `settleActions` finds the
    // step next time and looks at the profile instead of following again.
    const action = book().beginAction(known, 'follow');
    if (!action) return;
    book().update(account, handle, { state: 'follow_pending' });
    const outcome = await x.followBeforeDm(page, handle, isWanted);
    const isFollowing = outcome === 'followed' || outcome === 'following';
    // 'uncertain' is looked at again by the next check; 'failed' is not, since `settleActions`
    // passes over it.
    const status = isFollowing ? 'confirmed' : outcome === 'unconfirmed' ? 'uncertain' : 'failed';
    book().finishAction(action, status, outcome);
    if (isFollowing) book().update(account, handle, { state: 'following' });
  }

  /**
   * Stores why a check failed; it counts as the day's check. Only the very first one gets a second chance,
   * since the follow and the reply belong to it.
   */
  function recordFailure({ account, handle }: XRelationship, error: unknown): void {
    const code = error instanceof SendError ? error.code : '';
    // Returns before any date or `hasFailed` is written, so running out of pages costs the person
    // nothing.
    if (code === 'relationship_budget') {
      book().update(account, handle, { reason: 'Budget delayed: research allowance reached' });
      return;
    }
    const now = book().clock();
    // Comes before the test for a stopped relationship, because the limit concerns the account,
    // whatever became of this person.
    if (code === 'rate-limited' || error instanceof RateLimitError) {
      outreach.accountBook.recordSiteLimit({ site: 'twitter', account });
    }
    const known = book().get(account, handle);
    if (!known || known.state === 'stopped') return;
    // For example, a failure on day 0 sets only `hasFailed` and the next check for day 1. If that
    // fails too, `started_at` becomes day 1 and the deadline day 8.
    const isFirst = known.started_at === null && known.hasFailed !== true;
    const startedAt = known.started_at ?? now;
    book().update(account, handle, {
      reason: friendlyRunError(messageOf(error)),
      ...(code && !OF_THE_SITE.has(code) && { last_check: now }),
      next_check: now + DAY,
      ...(isFirst
        ? { hasFailed: true }
        : { started_at: startedAt, deadline: known.deadline ?? startedAt + WINDOW }),
    });
  }
}
