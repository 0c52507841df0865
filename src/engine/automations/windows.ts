// One-time windows. They are not stored themselves: a window is a group of runs in `scheduled-runs.json`.

import type { Ms, ScheduledRun, TemporaryWindow } from '../../shared/shared.ts';

/** The settings of a window. */
export type WindowSettings = Pick<
  TemporaryWindow,
  'id' | 'type' | 'enabled' | 'startsAt' | 'endsAt' | 'frequencyMinutes' | 'revision' | 'updatedAt'
>;
export type TimeSpan = Pick<TemporaryWindow, 'enabled' | 'startsAt' | 'endsAt'>;

export function isPending({ status }: Pick<ScheduledRun, 'status'>): boolean {
  return status === 'scheduled' || status === 'paused';
}

/** The agent's windows that have not ended by `now`, or still have runs left. */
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
  // Past runs keep the settings that were valid then, so the remaining ones show the current settings.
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

/** The times of a window's runs. May include the window's end. */
function temporaryOccurrences({
  startsAt,
  endsAt,
  frequencyMinutes,
}: Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'>): Ms[] {
  const step = frequencyMinutes * 60_000;
  const count = Math.floor((endsAt - startsAt) / step) + 1;
  return Array.from({ length: count }, (_, index) => startsAt + index * step);
}

/** Creates the runs of a window that is saved at `now`. Past times are left out. */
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

/** A window may start this far in the past, since the user needs some time to fill in the form. */
const JUST_NOW_MS = 30_000;
