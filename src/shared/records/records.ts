// The records that several parts of the system read and write, one file per subject.

export type * from './activity.ts';
export type * from './agent.ts';
export type * from './automation.ts';
export type * from './backlog.ts';
export type * from './basics.ts';
export type * from './context.ts';
export type * from './defaults.ts';
export type * from './log.ts';
export type * from './memory.ts';
export type * from './onboarding.ts';
export type * from './platform-key.ts';
export type * from './reddit.ts';
export type * from './state.ts';
export type * from './watched.ts';
