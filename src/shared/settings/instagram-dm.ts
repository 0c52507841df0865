// The agent that writes messages on Instagram.

import { resolveInstagramDiscoveryTerms } from '../discovery.ts';
import { instagramHandle, webAddress } from '../handle.ts';
import { identity } from './identity.ts';
import { INSTAGRAM_ACCOUNT, otherProfiles, PROFILE } from './instagram.ts';
import {
  MESSAGE_GOAL,
  MESSAGE_STYLE,
  MESSAGE_TONE,
  MESSAGES,
  PEOPLE_A_DAY,
  searchWords,
  TARGET_QUESTIONS,
  targetingTexts,
  tidyTargeting,
} from './outreach.ts';
import { asking, type Skill } from './question.ts';
import { list, notInRunConfig, number, personaAndConfig, text } from './setting.ts';

/**
 * Defines the agent that drafts Instagram messages: its settings, the questions for them, and the
 * texts and checks of the targeting step. The speaker settings are built once up front, because
 * the table both spreads them and wraps their product description anew. The targeting texts are
 * likewise built first and then extended in the skill.
 */
const speaker = identity({ instagramHandle: personaAndConfig(INSTAGRAM_ACCOUNT) });

/**
 * `productDesc` has to follow the `speaker` spread, or the plain version from there would win.
 * `instagramDiscoveryTerms` is computed from the agent by its `from`.
 */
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

/**
 * Held in a constant because the skill below both spreads it and adds to its `checks`.
 */
const targeting = targetingTexts(
  'Your agent starts with people you engaged with lately and the profiles you choose, researches them, and drafts a personalized DM for you to review and send.',
  {
    noAddress: 'Please add your product or service URL.',
    noProfile: 'Analyze your product or describe your ideal customer in more detail.',
  },
);

/**
 * `checks` must follow the spread so that the longer list replaces the shared one. An empty or
 * blank address passes the check added here; only a filled one that `webAddress` can't read gets
 * its message.
 */
export const instagramDmSkill: Skill = {
  group: 'Meta',
  label: 'DM Outreach',
  about: 'Turns recent Instagram engagement into researched DM opportunities.',
  isBeta: true,
  targeting: {
    ...targeting,
    checks: [
      ({ productUrl }) =>
        productUrl?.trim() && !webAddress(productUrl) && 'Please enter a valid product or service URL.',
      ...(targeting.checks ?? []),
    ],
    // The address overrides whatever `tidyTargeting` returns for it. When `webAddress` yields null
    // or undefined, the typed text is kept, not lost.
    settles: (agent, before) => ({
      ...tidyTargeting(agent, before),
      productUrl: webAddress(agent.productUrl) ?? agent.productUrl,
    }),
  },
};
