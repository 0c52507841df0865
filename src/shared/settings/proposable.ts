// Settings that a model or another program can propose for agents of every kind, in addition to those of
// their kind.

import { MODEL_SETTINGS } from '../ai-providers.ts';
import { validTime } from '../day.ts';
import { MAX_MESSAGES_A_DAY } from '../platforms.ts';
import { choice, flag, number, type SettingFacts, text } from './setting.ts';

export const EVERY_AGENT: Record<string, SettingFacts> = {
  approvalMode: choice(['auto', 'manual'], 'auto', {
    // A model that writes "manual approval" means that the user wants to be asked.
    clean: (mode) => (mode === 'auto' ? mode : 'manual'),
  }),
  postFreqHrs: number(4, { min: 0.25, max: 168 }),
  reviewDraftCap: number(10, { min: 1, max: 50 }),
  visionEnabled: flag(true),
  productMentionEnabled: flag(),
  dailyRunTime: text('', { clean: (time) => (validTime(time) ? time : '') }),
  customBaseUrl: text(),
  ...Object.fromEntries(MODEL_SETTINGS.map((name) => [name, text()])),
};

/** Limits for numbers that can be set outside of the set-up. */
export const RANGES: Partial<Record<string, [min: number, max: number]>> = {
  postFreqHrs: [0.25, 168],
  postLimitPerDay: [1, 100],
  replyLimitPerDay: [1, 100],
  commentLimitPerDay: [1, 100],
  commentsPerCycle: [1, 20],
  perSubredditPerDay: [1, 100],
  repliesPerSubredditPerDay: [1, 100],
  reviewDraftCap: [1, 50],
  dailyProspectGoal: [1, MAX_MESSAGES_A_DAY],
  prospectsPerCycle: [1, 20],
  dailyOutreachGoal: [1, 25],
  connectionRequestDailyCap: [1, 12],
  dailyDraftGoal: [1, 100],
  maxPagesPerCycle: [1, 100],
  maxPagesPerDay: [1, 1000],
  instagramAuthorCooldownDays: [1, 30],
  instagramMaxPostAgeDays: [1, 30],
  instagramWatchlistMax: [1, 100],
  minFitScore: [0, 100],
  researchCacheDays: [1, 365],
  dmMaxChars: [50, 5000],
  dmMaxWords: [10, 1000],
};
