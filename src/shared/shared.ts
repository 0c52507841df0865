// What both sides of the bridge know: records, requests and events, facts about the platforms.

export * from './requests/requests.ts';
