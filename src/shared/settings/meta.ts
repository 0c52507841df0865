// Agents on Instagram and Facebook.

import { resolveInstagramDiscoveryTerms } from '../discovery.ts';
import { PLATFORMS } from '../platforms.ts';
import type { Agent } from '../records/records.ts';
import { IDENTITY, MESSAGE_STYLE, MESSAGES, perDay, REPLY_STYLE } from './common.ts';
import { alsoPersona, aside, flag, list, number, text } from './setting.ts';

/** Comment agents get name and bio among their settings as well. */
const SPEAKER = {
  ...IDENTITY,
  personaName: text(),
  personaBio: text('', { from: ({ generatedPersona, personaBio }: Agent) => generatedPersona || personaBio }),
  productDesc: alsoPersona(text()),
};

/**
 * Later entries replace earlier ones of the same name, so a setting that differs from SPEAKER or
 * REPLY_STYLE must stand below that spread. If each cycle used its full 18 pages, sixteen cycles
 * would make 288, and the seventeenth would reach the 300 for the day.
 */
export const instagram = {
  ...SPEAKER,
  instagramHandle: text(),
  hashtags: list(),
  instagramSeedProfiles: list(),
  fbAccessToken: aside(text()),
  igUserId: aside(text()),
  instagramAutoWatch: flag(true),
  instagramAuthorCooldownDays: number(7),
  instagramMaxPostAgeDays: number(7),
  instagramWatchlistMax: number(30),
  ...REPLY_STYLE,
  commentLimitPerDay: perDay(PLATFORMS.instagram.replies),
  commentsPerCycle: number(2, { most: 3 }),
  maxPagesPerCycle: number(18),
  maxPagesPerDay: number(300),
};

/**
 * Shares SPEAKER and REPLY_STYLE with instagram, so a change to either affects both kinds of
 * agents.
 */
export const facebook = {
  ...SPEAKER,
  facebookHandle: aside(text()),
  facebookGroups: list(),
  keywords: list(),
  includeReels: flag(),
  ...REPLY_STYLE,
  commentLimitPerDay: perDay(PLATFORMS.facebook.replies),
  commentsPerCycle: number(2, { most: 3 }),
};

/**
 * Built on IDENTITY instead of SPEAKER, so `productDesc` is declared here again. `productUrl` must
 * stay below `...MESSAGES`, because it replaces the `notInRunConfig` version from there.
 */
export const instagramDm = {
  ...IDENTITY,
  productDesc: alsoPersona(text()),
  instagramHandle: alsoPersona(text()),
  ...MESSAGES,
  ...MESSAGE_STYLE,
  productUrl: text(),
  instagramSeedProfiles: aside(list()),
  dmKeywords: list(),
  instagramDiscoveryTerms: list([], { from: resolveInstagramDiscoveryTerms }),
  dailyProspectGoal: aside(number(10)),
  prospectsPerCycle: number(2, { zero: true }),
  minFitScore: number(55, { zero: true }),
  maxPagesPerCycle: number(18),
  maxPagesPerDay: number(300),
  dmMaxChars: number(600),
  dmMaxWords: number(80),
};
