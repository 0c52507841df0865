// Looks twice a minute for approved texts whose time has come, and publishes them one after the other. What
// cannot go out yet waits and says why; what failed is tried again before it is given up.

import type { TimedJob } from '../engine/engine.ts';
import { type Agent, type Ms, type ScheduledItem, todayKey } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Books } from './books.ts';
import type { ItemSet } from './item-set.ts';
import type { ScheduledItems } from './lists.ts';
import type { Outbox, Posted } from './outbox.ts';
import { unclaimed } from './scheduled.ts';

const MOST_ATTEMPTS = 3;
/** An attempt that was given up has ended by then. */
const RETRY_MS = 5 * 60_000;
/** For a site that wants less from this account. */
const SLOW_DOWN_MS = 30 * 60_000;

export interface DueServices {
  items: ScheduledItems;
  outbox: Pick<Outbox, 'postScheduled'>;
  underWay: ItemSet;
  books: Pick<Books, 'dailyCapFor'>;
  /** Whether a text that may be out already can be looked for. */
  canFind(agent: Agent, item: ScheduledItem): boolean;
  /** Automation waits until the user resumes it. */
  isPaused(): boolean;
}

type Failure = Extract<Posted, { ok: false }>;

export function createDueItems(host: Host, services: DueServices): TimedJob {
  const { items, outbox, underWay, books, canFind, isPaused } = services;
  /** The day on which the user was last told that an item is held back. */
  const told = new Map<string, string>();

  const isDue = ({ status, scheduledAt, awaitsApproval }: ScheduledItem) =>
    scheduledAt <= Date.now() && status !== 'failed' && status !== 'executing' && !awaitsApproval;

  async function publishDue(): Promise<void> {
    if (isPaused()) return;
    const due = items.agentIds().flatMap((agentId) => {
      releaseAbandoned(agentId);
      return takeDue(agentId);
    });
    for (const { agent, item } of due) await publish(agent, item);
  }

  /** Of a process that ended while it published: the text may be out. */
  function releaseAbandoned(agentId: string): void {
    const isAbandoned = ({ id, status }: ScheduledItem) =>
      status === 'executing' && !underWay.has(agentId, id);
    if (!items.of(agentId).some(isAbandoned)) return;
    const release = (item: ScheduledItem) => ({
      ...unclaimed(item),
      _firstAttemptAt: item._firstAttemptAt ?? item._claimedAt,
      scheduledAt: Math.min(item.scheduledAt || Infinity, Date.now()),
    });
    items.set(
      agentId,
      items.of(agentId).map((item) => (isAbandoned(item) ? release(item) : item)),
    );
  }

  /** What can go out now. What belonged to an agent that is gone goes with it. */
  function takeDue(agentId: string): { agent: Agent; item: ScheduledItem }[] {
    const due = items.of(agentId).filter((item) => isDue(item) && !underWay.has(agentId, item.id));
    if (due.length === 0) return [];
    const agent = findAgent(host.store, agentId);
    if (!agent) {
      items.set(
        agentId,
        items.of(agentId).filter((item) => !due.includes(item)),
      );
      return [];
    }
    const restEnds = agent.rateLimitedUntil ?? 0;
    if (restEnds > Date.now()) {
      hold(
        agentId,
        due,
        `The site asked this agent to rest until ${timeOf(restEnds)}. They go out after that.`,
      );
      return [];
    }
    const kinds = Map.groupBy(due, ({ type }) => type === 'post');
    return [...kinds.values()].flatMap((same) => {
      const cap = books.dailyCapFor(agent, same[0]);
      if (!cap?.reached) return same.map((item) => ({ agent, item }));
      const { count, limit, label } = cap;
      hold(agentId, same, `Daily limit reached (${count}/${limit} ${label}). They go out after the reset.`);
      return [];
    });
  }

  /** Says so once a day for each item. */
  function hold(agentId: string, held: ScheduledItem[], why: string): void {
    const today = todayKey();
    const fresh = held.filter(({ id }) => told.get(id) !== today);
    if (fresh.length === 0) return;
    for (const { id } of fresh) {
      told.set(id, today);
      items.change(agentId, id, (item) => ({ ...item, note: why }));
    }
    host.calLog(`${fresh.length} scheduled item(s) held back. ${why}`, agentId);
    host.broadcastCalendarUpdate({ agentId });
  }

  async function publish(agent: Agent, due: ScheduledItem): Promise<void> {
    const { id: agentId } = agent;
    const answer = await outbox.postScheduled(agentId, due.id, isDue);
    const label = `${due.type || 'item'} for "${agent.personaName || agentId}" (due ${timeOf(due.scheduledAt)})`;
    const log = (message: string) => host.calLog(message, agentId);
    if (answer.ok) log(`Posted scheduled ${label}`);
    // One that was not claimed was moved, cancelled or posted by the user meanwhile, or nobody may post now.
    else if (items.find(agentId, due.id)?.status === 'executing') {
      const settled = items.change(agentId, due.id, (item) =>
        settle(agent, unclaimed(item), answer, label, log),
      );
      if (settled?.status === 'failed') {
        host.emit('scheduled-item-failed', { agentId, itemId: due.id, error: settled.error ?? '' });
      }
    }
    host.broadcastCalendarUpdate({ fired: true });
  }

  /** What becomes of an item that did not go out. */
  function settle(
    agent: Agent,
    item: ScheduledItem,
    { reason, error = 'unknown error', mayBeOut, count, limit, label: counted }: Failure,
    label: string,
    log: (message: string) => void,
  ): ScheduledItem {
    const failed = { ...item, note: undefined, status: 'failed' as const, error };
    if (reason === 'daily_limit') {
      log(`Scheduled ${label} held back. Daily limit reached (${count}/${limit} ${counted}).`);
      return item;
    }
    if (reason === 'login_required') {
      log(`Scheduled ${label} needs login: ${error}`);
      return failed;
    }
    if (reason === 'withheld') {
      log(`Scheduled ${label} was not sent: ${error}`);
      return failed;
    }
    const later = (ms: Ms) => {
      const scheduledAt = Date.now() + ms;
      const again = new Date(scheduledAt).toLocaleTimeString();
      log(`Retrying ${label} at ${again}.`);
      return { ...item, scheduledAt, note: `${error} Trying again at ${again}.` };
    };
    // No attempt is counted: the text was never tried.
    if (reason === 'rate-limited') return later(SLOW_DOWN_MS);
    const attempts = (item._attempts ?? 0) + 1;
    log(`Scheduled ${label} FAILED (attempt ${attempts}/${MOST_ATTEMPTS}): ${error}`);
    if (mayBeOut || (item._firstAttemptAt && !canFind(agent, item))) {
      return { ...failed, _attempts: attempts };
    }
    if (attempts >= MOST_ATTEMPTS) {
      log(`Giving up on scheduled ${label} after ${attempts} attempts — marking failed.`);
      return { ...failed, _attempts: attempts };
    }
    return { ...later(RETRY_MS), _attempts: attempts };
  }

  return { name: 'CAL', at: '*/30 * * * * *', run: publishDue };
}

const timeOf = (at: Ms) => new Date(at).toLocaleString();
