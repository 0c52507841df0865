// The agent that writes messages on Instagram.

import { resolveInstagramDiscoveryTerms } from '../discovery.ts';
import { instagramHandle, webAddress } from '../handle.ts';
import type { OnboardingConfig } from '../records/records.ts';
import { identity } from './identity.ts';
import { INSTAGRAM_ACCOUNT, otherProfiles, PROFILE } from './instagram.ts';
import {
  MESSAGE_GOAL,
  MESSAGE_STYLE,
  MESSAGE_TONE,
  MESSAGES,
  ownNotes,
  PEOPLE_A_DAY,
  saysEnough,
  searchWords,
  TARGET_QUESTIONS,
  targetingTexts,
  tidyTargeting,
} from './outreach.ts';
import { asking, type Skill } from './question.ts';
import { list, notInRunConfig, number, personaAndConfig, text } from './setting.ts';

const speaker = identity({ instagramHandle: personaAndConfig(INSTAGRAM_ACCOUNT) });

export const instagramDm = asking(
  {
    ...speaker,
    productDesc: personaAndConfig(speaker.productDesc),
    ...MESSAGES,
    ...MESSAGE_STYLE,
    productUrl: text(),
    instagramSeedProfiles: notInRunConfig(list([], { clean: instagramHandle })),
    dmKeywords: list(),
    instagramDiscoveryTerms: list([], { from: resolveInstagramDiscoveryTerms }),
    dailyProspectGoal: notInRunConfig(number(10)),
    prospectsPerCycle: number(2, { zero: true }),
    minFitScore: number(55, { zero: true }),
    maxPagesPerCycle: number(18),
    maxPagesPerDay: number(300),
    dmMaxChars: number(600),
    dmMaxWords: number(80),
  },
  {
    ...TARGET_QUESTIONS,
    instagramSeedProfiles: {
      step: 'targeting',
      id: 'ig-dm-seed-profiles-list',
      label: 'Curated profiles to check',
      remark: '(optional)',
      adds: 'Instagram profile',
      placeholder: 'e.g. @relevantcreator',
      hint: 'Add handles you already know. The agent checks recent engagement first, then these profiles. Enter @handle or an Instagram profile URL.',
      tidy: otherProfiles,
      wants: PROFILE,
    },
    dmKeywords: searchWords('Topics your ideal customers post about.'),
    messageGoal: MESSAGE_GOAL,
    dmTone: MESSAGE_TONE,
    dailyProspectGoal: PEOPLE_A_DAY,
  },
);

const NO_PROFILE = 'Analyze your product or describe your ideal customer in more detail.';

/** Whether the product was changed. What was derived from the old one is then useless. */
const isOtherProduct = (agent: OnboardingConfig, { productUrl: before }: OnboardingConfig): boolean =>
  Boolean(before) && (webAddress(before) ?? before) !== webAddress(agent.productUrl);

const { title, subtitle, closing } = targetingTexts(
  'Your agent starts with people you engaged with lately and the profiles you choose, researches them, and drafts a personalized DM for you to review and send.',
  { noAddress: '', noProfile: '' },
);

export const instagramDmSkill: Skill = {
  group: 'Meta',
  label: 'DM Outreach',
  about: 'Turns recent Instagram engagement into researched DM opportunities.',
  isBeta: true,
  targeting: {
    title,
    subtitle,
    closing,
    checks: [
      ({ productUrl }) => !productUrl?.trim() && 'Please add your product or service URL.',
      ({ productUrl }) => !webAddress(productUrl) && 'Please enter a valid product or service URL.',
      (agent, before) =>
        isOtherProduct(agent, before) &&
        !saysEnough(agent.icpDescription) &&
        'The product URL changed. Analyze it again or describe your ideal customer in more detail.',
      ({ icpProfile, icpDescription }) => !icpProfile && !saysEnough(icpDescription) && NO_PROFILE,
    ],
    settles(agent, before) {
      const isOther = isOtherProduct(agent, before);
      const known = isOther ? { ...agent, icpDescription: ownNotes(agent), icpProfile: null } : agent;
      return {
        ...tidyTargeting(known, before),
        icpProfile: known.icpProfile,
        productUrl: webAddress(agent.productUrl) ?? agent.productUrl,
      };
    },
  },
};
