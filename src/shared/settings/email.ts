// The agent that writes e-mails for a business profile.

import { EMAIL_TONE } from '../campaign-defaults.ts';
import { DISCOVERY_SOURCE_IDS } from '../email-sources.ts';
import type { Agent, EmailSequenceStep } from '../records/records.ts';
import { identity } from './identity.ts';
import { OUTREACH } from './outreach.ts';
import { data, flag, list, notInRunConfig, number, persona, text } from './setting.ts';

/**
 * Builds the settings table for e-mail agents as one plain object, starting from the shared
 * speaker settings and adding what is offered, how prospects are found and how much is done per
 * cycle and day. Order matters in it: the entries after the `OUTREACH` spread replace entries of
 * the same name from there.
 */
export const emailOutreach = {
  ...identity({}),
  proofPoints: persona(text()),
  offer: persona(text()),
  productUrl: notInRunConfig(text()),
  signature: notInRunConfig(text()),
  trackOpens: notInRunConfig(flag()),
  ...OUTREACH,
  campaignId: data<string | null | undefined>(undefined),
  emailAccountId: data<string | null | undefined>(undefined),
  emailSequence: data<EmailSequenceStep[] | null | undefined>(undefined, {
    // A stored value that is not an array reads as undefined, so null gives undefined while an
    // empty array stays an empty array.
    from: ({ emailSequence }: Agent) => (Array.isArray(emailSequence) ? emailSequence : undefined),
  }),
  discoverySources: list(DISCOVERY_SOURCE_IDS),
  localSearchQueries: list(),
  listMode: text('exclusive'),
  emailTone: text(EMAIL_TONE),
  contactQualityRules: text(),
  goodEmailExample: text(),
  badEmailExample: text(),
  allowRoleAddresses: flag(),
  followUpEnabled: flag(true),
  dailyDraftGoal: number(10),
  prospectsPerCycle: number(3),
  minFitScore: number(45),
  maxPagesPerCycle: number(20),
  maxPagesPerDay: number(60),
  maxPerDomain: number(2),
};
