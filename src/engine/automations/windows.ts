// One-time windows. None is stored: a window is what its runs in `scheduled-runs.json` have in common.

import type { Ms, ScheduledRun, TemporaryWindow } from '../../shared/shared.ts';

/** What a window is set to. */
export type WindowSettings = Pick<
  TemporaryWindow,
  'id' | 'type' | 'enabled' | 'startsAt' | 'endsAt' | 'frequencyMinutes' | 'revision' | 'updatedAt'
>;
export type TimeSpan = Pick<TemporaryWindow, 'enabled' | 'startsAt' | 'endsAt'>;

export function isPending({ status }: Pick<ScheduledRun, 'status'>): boolean {
  return status === 'scheduled' || status === 'paused';
}

/** The agent's windows that have not ended at `now` or still have runs to come. */
export function temporaryGroups(runs: ScheduledRun[], now: Ms = Date.now()): TemporaryWindow[] {
  const series = Map.groupBy(
    runs.filter(({ scheduleKind, seriesId }) => scheduleKind === 'temporary' && seriesId),
    ({ seriesId }) => seriesId as string,
  );
  return [...series]
    .map(([id, members]) => fold(id, members, now))
    .filter(({ endsAt, occurrences }) => endsAt >= now || occurrences.length > 0);
}

function fold(id: string, members: ScheduledRun[], now: Ms): TemporaryWindow {
  const pending = members.filter(isPending);
  // Runs that are done keep the settings of their time, so those still to come tell the present ones.
  const present = pending[0] ?? members[0];
  const ahead = pending.map(({ runAt }) => runAt).filter((runAt) => runAt >= now);
  return {
    id,
    type: 'temporary',
    enabled: present.seriesEnabled ?? true,
    startsAt: present.seriesStartsAt ?? 0,
    endsAt: present.seriesEndsAt ?? 0,
    frequencyMinutes: present.frequencyMinutes ?? 0,
    revision: present.seriesRevision ?? 1,
    updatedAt: present.seriesUpdatedAt ?? present.createdAt ?? 0,
    futureRunIds: pending.map((run) => run.id),
    occurrences: pending.map(({ id, runAt, status }) => ({ id, runAt, status })),
    nextRunAt: ahead.length > 0 ? Math.min(...ahead) : null,
  };
}

export function inTemporaryWindow(at: Ms, windows: TimeSpan[]): boolean {
  return windows.some(({ enabled, startsAt, endsAt }) => enabled && startsAt <= at && at <= endsAt);
}

/** The times at which a window runs its agent; its end is one when it falls on the grid. */
function temporaryOccurrences({
  startsAt,
  endsAt,
  frequencyMinutes,
}: Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'>): Ms[] {
  const step = frequencyMinutes * 60_000;
  const count = Math.floor((endsAt - startsAt) / step) + 1;
  return Array.from({ length: count }, (_, index) => startsAt + index * step);
}

/** The runs that a window saved at `now` consists of. Times that have passed are left out. */
export function runsOfWindow(agentId: string, window: WindowSettings, now: Ms): ScheduledRun[] {
  return temporaryOccurrences(window)
    .filter((runAt) => runAt >= now - JUST_NOW_MS)
    .map((runAt, index) => ({
      id: `run-${agentId}-${now}-${index}`,
      runAt,
      status: window.enabled ? 'scheduled' : 'paused',
      note: 'Temporary automation',
      createdAt: now,
      scheduleKind: 'temporary',
      seriesId: window.id,
      seriesStartsAt: window.startsAt,
      seriesEndsAt: window.endsAt,
      frequencyMinutes: window.frequencyMinutes,
      seriesEnabled: window.enabled,
      seriesRevision: window.revision,
      seriesUpdatedAt: window.updatedAt,
    }));
}

/** A window may start this far in the past: the user was still typing a moment ago. */
const JUST_NOW_MS = 30_000;
