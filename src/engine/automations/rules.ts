// Checks schedules that users or proposals enter. Each refusal is a message for the user.

import {
  type AutomationSchedule,
  MINUTE,
  type Ms,
  type PlatformKey,
  type RecurringInput,
  StaleError,
  type TemporaryInput,
  type TemporaryWindow,
  validTime,
} from '../../shared/shared.ts';
import { DAY_MINUTES } from './next-run.ts';
import type { WindowSettings } from './windows.ts';

const MAX_RUNS = 500;

/** An invalid frequency is refused, not corrected. */
function clampFrequency(value: unknown): number {
  const minutes = Math.round(Number(value));
  if (!(minutes >= 1 && minutes <= DAY_MINUTES)) {
    throw new Error('Frequency must be between 1 minute and 24 hours');
  }
  return minutes;
}

export function validatePlatformFrequency(platform: PlatformKey, value: unknown): number {
  const minutes = clampFrequency(value);
  if (platform === 'reddit-post' && minutes < DAY_MINUTES) {
    throw new Error(
      'Reddit Post supports daily or weekly automation only. Use Run now for an extra research and draft cycle.',
    );
  }
  return minutes;
}

export function normalizeRecurring(
  input: Partial<RecurringInput>,
  agentId: string,
  previous?: Pick<AutomationSchedule, 'id' | 'revision'>,
): AutomationSchedule {
  const frequencyMinutes = clampFrequency(input.frequencyMinutes);
  const given = Array.isArray(input.daysOfWeek) ? input.daysOfWeek.map(Number) : [];
  const daysOfWeek = [0, 1, 2, 3, 4, 5, 6].filter((day) => given.includes(day));
  if (daysOfWeek.length === 0) throw new Error('Select at least one day');
  const { startTime, endTime } = input;
  if (!validTime(startTime) || !validTime(endTime)) throw new Error('Choose valid start and end times');
  if (startTime === endTime) throw new Error('Start and end times must be different');
  return {
    id: previous?.id ?? `recurring-${agentId}`,
    type: 'recurring',
    enabled: input.enabled !== false,
    frequencyMinutes,
    daysOfWeek,
    startTime,
    endTime,
    ...nextRevision(previous),
  };
}

export function normalizeTemporary(
  input: Partial<TemporaryInput>,
  agentId: string,
  previous?: Pick<TemporaryWindow, 'id' | 'revision'>,
  now: Ms = Date.now(),
): WindowSettings {
  // The page sends null for an invalid time, which would otherwise count as 0.
  const startsAt = Number(input.startsAt ?? NaN);
  const endsAt = Number(input.endsAt ?? NaN);
  const frequencyMinutes = clampFrequency(input.frequencyMinutes);
  if (!Number.isFinite(startsAt) || !Number.isFinite(endsAt) || endsAt <= startsAt) {
    throw new Error('The end of a one-time window must be after its start');
  }
  if (Math.floor((endsAt - startsAt) / (frequencyMinutes * MINUTE)) + 1 > MAX_RUNS) {
    throw new Error('This window would create more than 500 runs; shorten it or reduce the frequency');
  }
  return {
    id: previous?.id ?? `temporary-${agentId}-${now}-${Math.floor(Math.random() * 1000)}`,
    type: 'temporary',
    enabled: input.enabled !== false,
    startsAt,
    endsAt,
    frequencyMinutes,
    ...nextRevision(previous),
  };
}

/** The same rule with another frequency. */
export function withFrequency(rule: AutomationSchedule, minutes: number): AutomationSchedule {
  return { ...rule, frequencyMinutes: Math.round(minutes), ...nextRevision(rule) };
}

/**
 * Every change increases the revision, so that a program with an older version cannot overwrite it by
 * mistake.
 */
export function nextRevision(previous?: { revision: number }): { revision: number; updatedAt: Ms } {
  return { revision: (Number(previous?.revision) || 0) + 1, updatedAt: Date.now() };
}

/**
 * Throws when the schedule's revision is not the expected one. Without an expected revision, everything is
 * accepted.
 */
export function expectRevision(current: number, expected: unknown): void {
  if (expected === undefined || expected === null) return;
  if (Number(expected) !== current) {
    throw new StaleError('This schedule changed since it was proposed. Refresh and try again.');
  }
}
