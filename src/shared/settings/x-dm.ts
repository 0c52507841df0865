// The agent that writes messages on X.

import { identity } from './identity.ts';
import {
  ANALYZE_FIRST,
  LINK_MODE,
  MESSAGE_GOAL,
  MESSAGE_STYLE,
  MESSAGE_TONE,
  MESSAGES,
  PEOPLE_A_DAY,
  searchWords,
  TARGET_QUESTIONS,
  targetingTexts,
} from './outreach.ts';
import { asking, type Skill } from './question.ts';
import { flag, list, notInRunConfig, number, text } from './setting.ts';
import { X_ACCOUNT } from './x.ts';

/**
 * `twitterPremium` is replaced after the spread by a copy marked `no`, so `readSettings` skips it
 * here, while `X_ACCOUNT` keeps its unmarked setting for the other X agents. The linked reply
 * agent's id is skipped too and has to be read from the agent itself. Numbers follow `numberOf`: a
 * stored 0 or -5 for `dailyProspectGoal` counts as unset and gives 10, but 500 stays, as no `max`
 * is set there. For `maxPagesPerDay`, 50 stays 50 and 200 becomes 70. `fetchWebsite` is off only
 * when false is stored.
 */
export const xDm = asking(
  {
    ...identity({ ...X_ACCOUNT, twitterPremium: notInRunConfig(X_ACCOUNT.twitterPremium) }),
    ...MESSAGES,
    ...MESSAGE_STYLE,
    productUrl: text(),
    dmKeywords: list(),
    peopleSearchQueries: list(),
    fetchWebsite: flag(true),
    linkMode: LINK_MODE,
    engageBeforeMessaging: flag(),
    followQualifiedProspects: flag(),
    linkedTwitterReplyAgentId: notInRunConfig(text()),
    dailyProspectGoal: number(10),
    prospectsPerCycle: number(3),
    minFitScore: number(45),
    researchCacheDays: number(14),
    maxPagesPerCycle: number(35),
    maxPagesPerDay: number(70, { max: 70 }),
    dmMaxChars: number(900),
    dmMaxWords: number(80),
  },
  {
    ...TARGET_QUESTIONS,
    engageBeforeMessaging: {
      step: 'targeting',
      id: 'ob-x-engage',
      heading: 'Get to know them first',
      intro:
        'Reply to relevant posts from your ideal customers to build familiarity before messaging. You may see fewer DMs initially.',
      label: 'Engage before messaging',
      hint: 'One relevant reply per prospect. A separate X Reply agent keeps its own voice and review settings.',
    },
    linkedTwitterReplyAgentId: {
      step: 'targeting',
      id: 'ob-x-reply-agent',
      label: 'Linked X Reply agent',
      look: 'own',
      hint: 'With no matching agent, enabling engagement creates a separate daily X Reply agent. All its replies wait for your review.',
      // Compares with `true` itself, so a flag that was never stored does not meet the condition.
      // This agrees with `flag()`, whose default is off.
      when: ({ engageBeforeMessaging }) => engageBeforeMessaging === true,
    },
    followQualifiedProspects: {
      step: 'targeting',
      id: 'ob-x-follow',
      label: 'Follow qualified prospects',
      hint: 'Follow after a reply draft is queued, or when no suitable post is found. Check daily for up to seven days. A ready DM still needs Send now or Send all.',
    },
    dmKeywords: searchWords('Phrases your ideal customers actually tweet.'),
    messageGoal: MESSAGE_GOAL,
    dmTone: MESSAGE_TONE,
    dailyProspectGoal: PEOPLE_A_DAY,
  },
);

/**
 * Describes the targeting step only, which is also the step named by the three questions written
 * out in `xDm`. A question added there for another step would find no texts for it here.
 */
export const xDmSkill: Skill = {
  group: 'Twitter / X',
  label: 'DM Outreach',
  about: 'Finds, scores, and drafts DMs to your best-fit prospects.',
  targeting: targetingTexts(
    'Your agent searches X for people matching this profile, researches them (bio, posts, website, followers), and drafts a personalized DM for you to review and send.',
    ANALYZE_FIRST,
  ),
};
