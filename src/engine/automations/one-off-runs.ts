// Runs that are planned for one moment, by the user or as part of a one-time window. When they are due, they
// are put into the run queue, and their results are stored.

import { type Handlers, MINUTE, type Ms, type ScheduledRun } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { RunSummary } from '../at-work.ts';
import type { RunAnswer, RunQueue } from '../queue.ts';
import { dateAndTime } from './local-time.ts';
import { rests } from './next-run.ts';
import { changeRun, changeRuns, loadRuns, runsOf } from './runs-file.ts';

const SCHEDULED_DEFER_MS = 5 * MINUTE;
const SCHEDULED_MAX_DEFER = 6;
/** A window's last run may be exactly at its end, and is noticed a little later. */
const LATE_MS = MINUTE;

export interface OneOffServices {
  enqueueAgentRun: RunQueue['enqueueAgentRun'];
  lastRun(agentId: string): RunSummary | undefined;
  /** Stops the agent's run, or removes it from the queue. */
  stopRun(agentId: string): unknown;
  /** The user has paused automation. */
  isPaused(): boolean;
}

export function createOneOffRuns(
  host: Host,
  { enqueueAgentRun, lastRun, stopRun, isPaused }: OneOffServices,
) {
  const { store } = host;
  const startedAt = Date.now();
  let isFirstLook = true;
  /** Runs that must not start because their text is being written in advance. */
  const held = new Set<string>();

  function announce(agentId: string, message: string): void {
    host.logCalendar(message, agentId);
    host.broadcastCalendarUpdate({ agentId });
  }

  const findFired = (agentId: string, runId: string) =>
    runsOf(store, agentId).find(({ id, status }) => id === runId && status === 'fired');

  /** Stores how a run ended. Ignores runs that were moved, removed or finished in the meantime. */
  function finalizeScheduledRun(agentId: string, runId: string, error?: string): void {
    const run = findFired(agentId, runId);
    if (!run) return;
    const last = lastRun(agentId);
    // An older result belongs to an earlier run.
    const own = last && run.firedAt && last.at >= run.firedAt ? last : undefined;
    const { posts = 0, replies = 0, words = own ? undefined : NEVER } = own ?? {};
    const result: Partial<ScheduledRun> = error
      ? { status: 'failed', error }
      : posts + replies > 0
        ? { status: 'completed', posts, replies }
        : own?.hasFailed
          ? { status: 'failed', error: words?.note }
          : { status: 'no-action', ...words };
    // Clears the results of an earlier time, in case the run was moved after it had already run once.
    const nothing = { posts: undefined, replies: undefined, error: undefined, summary: undefined, note: '' };
    changeRun(store, agentId, runId, { ...nothing, ...result, completedAt: Date.now() });
    announce(agentId, `Scheduled run id=${runId} → ${result.status}`);
  }

  /**
   * Postpones a run because its agent was busy. False when that has happened too often, or when the window
   * ends.
   */
  function deferScheduledRun(agentId: string, runId: string): boolean {
    const run = findFired(agentId, runId);
    if (!run) return false;
    const deferrals = (run.deferrals ?? 0) + 1;
    const runAt = Date.now() + SCHEDULED_DEFER_MS;
    if (deferrals > SCHEDULED_MAX_DEFER || runAt > (run.seriesEndsAt ?? Infinity)) return false;
    changeRun(store, agentId, runId, { deferrals, status: 'scheduled', runAt, firedAt: undefined });
    const retry = new Date(runAt).toLocaleTimeString();
    announce(agentId, `Scheduled run id=${runId} deferred (agent busy) → retry ${retry}`);
    return true;
  }

  async function settle(agentId: string, runId: string, run: Promise<RunAnswer>, mayWait: boolean) {
    try {
      const answer = await run;
      const isBusy = answer?.ok === false && answer.deferred === true;
      if (!isBusy || !mayWait || !deferScheduledRun(agentId, runId)) finalizeScheduledRun(agentId, runId);
    } catch {
      finalizeScheduledRun(agentId, runId, 'run error');
    }
  }

  /** Puts all due runs into the queue, without waiting for them. */
  function fireDueRuns(): void {
    if (isFirstLook) settleAbandoned();
    isFirstLook = false;
    if (isPaused()) return;

    const now = Date.now();
    const all = loadRuns(store);
    const due = entries(all).filter(
      ({ run }) => run.status === 'scheduled' && run.runAt <= now && !held.has(run.id),
    );
    if (due.length === 0 || !store.knowsAgents()) return;
    const missed = missedRuns(
      due.map(({ run }) => run),
      now,
    );
    for (const { agentId, run } of due) {
      const agent = findAgent(store, agentId);
      const reason = missed.has(run) ? MISSED : agent && rests(agent, now) ? AT_REST : undefined;
      if (reason) Object.assign(run, { status: 'no-action', completedAt: now, ...reason });
      else if (agent) Object.assign(run, { status: 'fired', firedAt: now });
      else Object.assign(run, { status: 'failed', firedAt: now, completedAt: now, error: 'Agent not found' });
    }
    // Stored before any of them starts. Otherwise they could be started twice.
    store.saveScheduledRuns(all);
    for (const { agentId, run } of due) if (run.status !== 'no-action') fire(agentId, run);
    host.broadcastCalendarUpdate({ fired: true });
  }

  function fire(agentId: string, { id, runAt, status, scheduleKind }: ScheduledRun): void {
    const fired = `FIRED scheduled run id=${id} for`;
    if (status !== 'fired') {
      host.logCalendar(`${fired} ${agentId} → failed (agent not found)`, agentId);
      return;
    }
    host.logCalendar(`${fired} ${nameOf(agentId)} (due ${dateAndTime(runAt)}) → running`, agentId);
    const triggerType = scheduleKind === 'temporary' ? 'temporary_schedule' : 'calendar_schedule';
    void settle(agentId, id, enqueueAgentRun(agentId, { triggerType }), true);
  }

  /** Finishes runs that were interrupted when the application ended. */
  function settleAbandoned(): void {
    for (const { agentId, run } of entries(loadRuns(store))) {
      if (run.status === 'fired' && (run.firedAt ?? 0) < startedAt) finalizeScheduledRun(agentId, run.id);
    }
  }

  /** If the run has already started, this stops it. */
  function endIfFired(agentId: string, runId: string): void {
    if (findFired(agentId, runId)) stopRun(agentId);
  }

  function hold(agentId: string, runId: string): (() => void) | undefined {
    if (findFired(agentId, runId)) return undefined;
    held.add(runId);
    return () => void held.delete(runId);
  }

  const nameOf = (agentId: string) => `"${findAgent(store, agentId)?.personaName || agentId}"`;

  const handlers: Handlers = {
    'schedule-agent-run'({ agentId, runAt }) {
      if (!findAgent(store, agentId)) return { ok: false, error: 'Agent not found' };
      const createdAt = Date.now();
      const id = `run-${agentId}-${createdAt}-${Math.floor(Math.random() * 1000)}`;
      const run: ScheduledRun = { id, runAt, status: 'scheduled', note: '', createdAt };
      changeRuns(store, agentId, (runs) => [...runs, run]);
      announce(agentId, `Scheduled run for ${nameOf(agentId)} at ${dateAndTime(runAt)} (id=${id})`);
      return { ok: true, run };
    },

    'cancel-scheduled-run'({ agentId, id, reason }) {
      endIfFired(agentId, id);
      if (runsOf(store, agentId).some((run) => run.id === id)) {
        changeRuns(store, agentId, (runs) => runs.filter((run) => run.id !== id));
      }
      const message =
        reason === 'converted'
          ? `Replaced scheduled run id=${id} with a written post`
          : `Cancelled scheduled run id=${id}`;
      announce(agentId, message);
      return { ok: true };
    },

    'reschedule-scheduled-run'({ agentId, id, runAt }) {
      endIfFired(agentId, id);
      // Clears the results, in case the run has already run once.
      const afresh = {
        firedAt: undefined,
        completedAt: undefined,
        error: undefined,
        summary: undefined,
        note: '',
      };
      if (!changeRun(store, agentId, id, { ...afresh, runAt, status: 'scheduled' })) return NOT_FOUND;
      announce(agentId, `Rescheduled run id=${id} to ${dateAndTime(runAt)}`);
      return { ok: true };
    },

    'run-scheduled-run-now'({ agentId, id }) {
      if (!changeRun(store, agentId, id, { status: 'fired', firedAt: Date.now() })) return NOT_FOUND;
      announce(agentId, `Run-now triggered for id=${id} — enqueuing agent run`);
      const run = enqueueAgentRun(agentId, {
        force: true,
        askedAt: Date.now(),
        triggerType: 'calendar_manual',
      });
      void settle(agentId, id, run, false);
      return { ok: true };
    },
  };

  return { fireDueRuns, hold, handlers };
}

const NOT_FOUND = { ok: false, error: 'Run not found' } as const;
const MISSED = { summary: 'Did not run', note: 'Skipped after app resumed; missed runs are not replayed' };
/** During a rest that the site has asked for, only runs started by the user are allowed. */
const AT_REST = { summary: 'Did not run', note: 'The site has asked the agent to rest for a while.' };
const NEVER = {
  summary: 'Did not run',
  note: 'The agent was busy with other work, or the application was closed.',
};

function entries(all: Record<string, ScheduledRun[]>): { agentId: string; run: ScheduledRun }[] {
  return Object.entries(all).flatMap(([agentId, runs]) => runs.map((run) => ({ agentId, run })));
}

/** Of a window's missed runs, only the latest is made up for, and none after the window's end. */
function missedRuns(due: ScheduledRun[], now: Ms): Set<ScheduledRun> {
  const missed = new Set(due.filter(({ scheduleKind }) => scheduleKind === 'temporary'));
  for (const runs of Map.groupBy(missed, ({ seriesId }) => seriesId).values()) {
    const latest = runs.reduce((a, b) => (b.runAt >= a.runAt ? b : a));
    const end = Math.max(latest.seriesEndsAt ?? 0, latest.runAt + LATE_MS);
    if (now <= end) missed.delete(latest);
  }
  return missed;
}
