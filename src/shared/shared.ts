// What both sides of the bridge know: records, requests and events, facts about the platforms.

export * from './base-url.ts';
export * from './day.ts';
export * from './handle.ts';
export * from './image-models.ts';
export * from './platforms.ts';
export type * from './records/records.ts';
export * from './requests/requests.ts';
