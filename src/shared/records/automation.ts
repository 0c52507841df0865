// The recurring rule of an agent. One-time windows are kept as the runs they consist of.

import type { Clock, Ms } from './basics.ts';

/** Runs at a fixed spacing inside a daily window on chosen weekdays. */
export interface AutomationSchedule {
  /** `recurring-<agentId>` */
  id: string;
  type: 'recurring';
  enabled: boolean;
  /** 1 to 1440. */
  frequencyMinutes: number;
  /** 0 (Sunday) to 6, the days on which a window starts. */
  daysOfWeek: number[];
  startTime: Clock;
  /** An earlier end than the start means the next day. */
  endTime: Clock;
  revision: number;
  updatedAt: Ms;
}

/** Whether runs publish or only draft for the user. */
export type RunMode = 'publish' | 'review';
