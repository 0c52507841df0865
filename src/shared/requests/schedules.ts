// Schedules as the pages and the agent editor see them: a snapshot of the automation of all agents, and the
// changes that can be proposed to it.

import type { AutomationSchedule, PlatformKey, RunMode } from '../records/records.ts';

/** Repeated runs within a one-time period, put together from the stored individual runs. */
export interface TemporaryWindow {
  id: string;
  type: 'temporary';
  enabled: boolean;
  startsAt: number;
  endsAt: number;
  frequencyMinutes: number;
  revision: number;
  updatedAt: number;
  /** Runs that have not started yet, in stored order. */
  futureRunIds: string[];
  occurrences: { id: string; runAt: number; status: string }[];
  nextRunAt: number | null;
}

/** Runs at a constant interval without a recurring schedule. Exists only while automation is on. */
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
  /** Hash of `items`: changes when any schedule changes. */
  revision: string;
}

export interface RecurringInput {
  frequencyMinutes: number;
  /** 0 is Sunday. */
  daysOfWeek: number[];
  /** HH:MM. An end before the start is on the next day. */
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

/** The answer after saving a one-time window: the window and the runs that were created for it. */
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

/** One proposed change. Which members are used depends on `type`. */
export interface AutomationOperation extends Partial<RecurringInput>, Partial<TemporaryInput> {
  type: AutomationOperationType;
  agentId: string;
  scheduleId?: string;
  /**
   * Revision of the schedule when the change was proposed. The change is refused if the schedule has changed
   * since.
   */
  expectedRevision?: number;
  /** The schedule. If missing, its members are read from the operation itself. */
  schedule?: Partial<RecurringInput> & Partial<TemporaryInput>;
  runId?: string;
}
