// Works through a whole list because the user asked for it, until it is finished, paused or deleted. Needs no
// browser, so it works in parallel to runs.

import type { ListDrain } from '../../../email/email.ts';
import { type AgentTools, usedUpQuota } from '../../../engine/engine.ts';
import {
  type EmailListProgress,
  type EmitAgentEvent,
  logFailure,
  messageOf,
} from '../../../shared/shared.ts';
import { findAgent } from '../../../store/store.ts';
import { type Resting, rest } from '../../common/common.ts';
import { resolveCampaignConfig } from '../campaign-config.ts';
import { emailPeople } from '../email-people.ts';
import { type CampaignWork, completed, type EmailAgentServices } from '../settings.ts';
import { NoNetwork, RowPostponed } from './row.ts';
import { type RowOptions, workOnNextRow } from './worker.ts';

/**
 * A worker gives up on a row after three minutes. If one is claimed for longer than this, the worker is gone
 * and the row is free again.
 */
export const STALE_MINUTES = 10;
const PAUSE = { min: 4_000, spread: 6_000 };
/** Pauses after a failure: a long list takes a night, in which the model may be unavailable for a while. */
const PATIENCE_MINUTES = [1, 5, 15];

export interface DrainOptions {
  agentId: string;
  campaignId: string;
  /** Only this row, unless the whole list is being worked through anyway. */
  onlyRowId?: string;
}

export type DrainList = (options: DrainOptions) => Promise<void>;

type Tell = (progress: Omit<EmailListProgress, 'campaignId'>) => void;

export function createDrain(tools: AgentTools, services: EmailAgentServices): DrainList {
  const { host, workFor, isPaused } = tools;
  const { emails, listDrains } = services;

  return async function drainListCampaign({ agentId, campaignId, onlyRowId }) {
    const running = listDrains.get(campaignId);
    if (running) return goOn(running, onlyRowId);
    if (!findAgent(host.store, agentId)) return;
    const drain: ListDrain = { cancelled: false, rows: onlyRowId ? [onlyRowId] : undefined };
    listDrains.set(campaignId, drain);
    const tell: Tell = (progress) => host.emit('email-list-progress', { campaignId, ...progress });
    try {
      emails.resetStaleProcessing(STALE_MINUTES);
      await workThrough(drain, { agentId, campaignId }, tell);
    } catch (error) {
      const message = messageOf(error);
      host.sendLog({ level: 'warn', msg: `List processing stopped: ${message}`, agentId });
      tell({ phase: 'error', error: message });
    } finally {
      if (listDrains.get(campaignId) === drain) listDrains.delete(campaignId);
      host.emit('outreach-email-updated', { agentId });
    }
  };

  async function workThrough(
    drain: ListDrain,
    { agentId, campaignId }: DrainOptions,
    tell: Tell,
  ): Promise<void> {
    // Counted again each time, since rows are added or put back while others are worked on.
    const standing = () => {
      const { total, byStatus } = emails.listRowFunnel(campaignId);
      const { pending = 0, processing = 0 } = byStatus;
      return { done: total - pending - processing, total };
    };
    const onRow: RowOptions['onRow'] = (phase, { id: rowId, label, result }) =>
      tell({ phase, rowId, label, ...standing(), ...(result && { rowStatus: result.status }) });
    const people = emailPeople(emails, agentId);
    const isOver = () => drain.cancelled || isPaused();
    // No watchdog waits for lists.
    const untilOver: Resting = { config: { shouldStop: isOver }, emit() {} };
    // If the first row fails, the user is still watching and is told at once. After later failures, the work
    // is paused and tried again.
    let troubles = PATIENCE_MINUTES.length;
    for (let isFirst = true; !isOver(); isFirst = false) {
      const work = workOn(agentId, campaignId, people);
      const { pending = 0 } = emails.listRowFunnel(campaignId).byStatus;
      if (!work || pending === 0) break;
      if (!isFirst) await rest(untilOver, PAUSE.min + Math.random() * PAUSE.spread);
      const onlyRowId = drain.rows?.shift();
      if (isOver() || (drain.rows && !onlyRowId)) break;
      await checkQuota(work);
      try {
        const result = await workOnNextRow(work, { onlyRowId, onRow });
        if (!result && !onlyRowId) break;
        if (result?.status !== 'failed') troubles = 0;
      } catch (error) {
        if (error instanceof NoNetwork) {
          if (onlyRowId) drain.rows?.unshift(onlyRowId);
          const msg = `${error.message}. The list goes on when it is back.`;
          host.sendLog({ level: 'warn', msg, agentId });
          tell({ phase: 'row-done', rowStatus: 'pending', error: msg, ...standing() });
          do await rest(untilOver, 60_000);
          while (!isOver() && !(await services.hasNetwork()));
          continue;
        }
        const minutes = PATIENCE_MINUTES[troubles++];
        if (!(error instanceof RowPostponed) || !minutes) throw error;
        const msg = `${error.message}. The list goes on in ${minutes} minute${minutes > 1 ? 's' : ''}.`;
        host.sendLog({ level: 'warn', msg, agentId });
        tell({ phase: 'row-done', rowStatus: 'pending', error: msg, ...standing() });
        await rest(untilOver, minutes * 60_000);
      }
    }
    tell({ phase: isOver() ? 'cancelled' : 'done', ...standing() });
  }

  /**
   * The same `work` that a run of the agent has for the campaign; undefined when the campaign is paused or
   * deleted.
   */
  function workOn(
    agentId: string,
    campaignId: string,
    people: CampaignWork['people'],
  ): CampaignWork | undefined {
    // Read again for each row: a long list takes hours, in which the user may change the agent and the
    // campaign.
    const agent = findAgent(host.store, agentId);
    const campaign = emails.getCampaign(campaignId);
    if (!agent || campaign?.status !== 'active') return undefined;
    const emit: EmitAgentEvent = (event, data) => {
      if (event === 'log') host.sendLog({ ...(data as { level: 'info'; msg: string }), agentId });
      if (event === 'outreach-email-updated') host.emit(event, { ...(data as object), agentId });
    };
    const openPage = () => Promise.reject(new Error('Lists are worked on without a page.'));
    const own = workFor(agent, { options: { force: true }, emit }) as Parameters<typeof completed>[0];
    const work = completed({ ...own, openPage }, services);
    // The agent's log shows what it did by itself. Thousands of rows would bury that.
    const quiet = { ...work.kind, changeState: work.kind.loadState };
    return { ...work, ...resolveCampaignConfig(work, campaign), kind: quiet, people, campaign };
  }

  /**
   * Stops before the first row when the quota is used up. Otherwise every row would fail, and the user would
   * have to retry thousands.
   */
  async function checkQuota({ config }: CampaignWork): Promise<void> {
    const quota = config.provider === 'tarvo-ai' ? await usedUpQuota(host.session) : undefined;
    if (!quota) return;
    const [used, cap] = [quota.used, quota.cap].map((count) => count.toLocaleString());
    throw new Error(`Tarvo AI daily limit reached (${used}/${cap} tokens)`);
  }
}

/** Continues a list that was just stopped, or adds a row to those under way. */
function goOn(running: ListDrain, onlyRowId: string | undefined): void {
  if (!onlyRowId) running.rows = undefined;
  else if (running.cancelled) running.rows = [onlyRowId];
  else running.rows?.push(onlyRowId);
  running.cancelled = false;
}

/** Continues the work in the background. */
export function inBackground(drain: Promise<void>): void {
  drain.catch((error) => logFailure('work on a list', error));
}
