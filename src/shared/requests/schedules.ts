// Schedules as the pages and the agent editor see them: one snapshot of every agent's
// automation, and the changes that can be proposed against it.

import type { AutomationSchedule, PlatformKey, RunMode } from '../records/records.ts';

/** A one-time stretch of repeated runs, folded from its stored occurrences. */
export interface TemporaryWindow {
  id: string;
  type: 'temporary';
  enabled: boolean;
  startsAt: number;
  endsAt: number;
  frequencyMinutes: number;
  revision: number;
  updatedAt: number;
  /** Pending occurrences, in stored order. */
  futureRunIds: string[];
  occurrences: { id: string; runAt: number; status: string }[];
  nextRunAt: number | null;
}

/** Runs at a steady cadence without a rule; exists only while automation is on. */
export interface ContinuousSchedule {
  id: string;
  type: 'continuous';
  enabled: true;
  frequencyMinutes: number;
  revision: number;
  nextRunAt: number | null;
}

export interface CatalogItem {
  agentId: string;
  agentName: string;
  platform: PlatformKey;
  mode: RunMode;
  schedulerOn: boolean;
  recurring: (AutomationSchedule & { nextRunAt: number | null }) | ContinuousSchedule | null;
  temporary: TemporaryWindow[];
}

export interface ScheduleCatalog {
  timezone: string;
  now: number;
  items: CatalogItem[];
  /** Digest of `items`: differs as soon as any schedule does. */
  revision: string;
}

export interface RecurringInput {
  frequencyMinutes: number;
  /** 0 is Sunday. */
  daysOfWeek: number[];
  /** HH:MM; an end before the start lies on the next day. */
  startTime: string;
  endTime: string;
  enabled?: boolean;
}

export interface TemporaryInput {
  startsAt: number;
  endsAt: number;
  frequencyMinutes: number;
  enabled?: boolean;
}

/** What a save of a one-time window answers: the window and the runs made for it. */
export type SavedWindow = Pick<
  TemporaryWindow,
  'id' | 'type' | 'enabled' | 'startsAt' | 'endsAt' | 'frequencyMinutes' | 'revision' | 'updatedAt'
> & { occurrences: { id: string; runAt: number }[] };

export type AutomationOperationType =
  | 'create_recurring'
  | 'update_recurring'
  | 'create_temporary_window'
  | 'update_temporary_window'
  | 'pause_schedule'
  | 'resume_schedule'
  | 'cancel_schedule'
  | 'cancel_occurrence'
  | 'start_continuous'
  | 'pause_all';

/** One change of a proposal; which members count depends on `type`. */
export interface AutomationOperation extends Partial<RecurringInput>, Partial<TemporaryInput> {
  type: AutomationOperationType;
  agentId: string;
  scheduleId?: string;
  /** Revision of the schedule when the change was proposed; a schedule that moved on refuses it. */
  expectedRevision?: number;
  /** The schedule; when absent, its members are read from the operation itself. */
  schedule?: Partial<RecurringInput> & Partial<TemporaryInput>;
  runId?: string;
}
