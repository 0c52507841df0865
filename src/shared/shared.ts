// What both sides of the bridge know: records, requests and events, facts about the platforms.

export * from './activity-entry.ts';
export * from './ai-providers.ts';
export * from './base-url.ts';
export * from './clamp-int.ts';
export * from './context-snapshot.ts';
export * from './csv-row.ts';
export * from './day.ts';
export * from './discovery.ts';
export * from './email-rules.ts';
export * from './friendly-error.ts';
export * as given from './given.ts';
export * from './handle.ts';
export * from './learning.ts';
export * from './linkedin-limits.ts';
export * from './or-refusal.ts';
export * from './own-posts.ts';
export * from './phone-number.ts';
export * from './platforms.ts';
export * from './quietly.ts';
export type * from './records/records.ts';
export * from './requests/requests.ts';
export * from './run-decisions.ts';
export * from './settings/proposed.ts';
export * from './settings/settings.ts';
export * from './terms-version.ts';
export * from './token-overlap.ts';
export * from './words.ts';
