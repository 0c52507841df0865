// An agent's recurring schedule. A one-time window is stored as its individual runs.

import type { Clock, Ms } from './basics.ts';

/** Runs at a fixed interval within a daily window, on the chosen weekdays. */
export interface AutomationSchedule {
  /** `recurring-<agentId>` */
  id: string;
  type: 'recurring';
  enabled: boolean;
  /** 1 to 1440. */
  frequencyMinutes: number;
  /** 0 (Sunday) to 6: the days on which the window starts. */
  daysOfWeek: number[];
  startTime: Clock;
  /** An end before the start time means the next day. */
  endTime: Clock;
  revision: number;
  updatedAt: Ms;
}

/** Whether runs publish their texts, or only write drafts for the user. */
export type RunMode = 'publish' | 'review';
