// Runs of agents: on demand and by the clock, one at a time on the shared browser, under a watchdog, and
// all on record.

export type * from './activity-store.ts';
export type * from './module.ts';
export type * from './queue.ts';
export type * from './run-options.ts';
export type * from './scheduler.ts';
