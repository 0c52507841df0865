// The agent that writes messages and invitations on LinkedIn.

import { linkedinSources } from '../discovery.ts';
import { LINKEDIN_LIMITS } from '../linkedin-limits.ts';
import type { Agent } from '../records/records.ts';
import { HOUR } from '../time.ts';
import { identity } from './identity.ts';
import { LINKEDIN_ACCOUNT } from './linkedin-post.ts';
import {
  MESSAGE_GOAL,
  MESSAGE_TONE,
  MESSAGES,
  PEOPLE_A_DAY,
  searchWords,
  TARGET_QUESTIONS,
  targetingTexts,
} from './outreach.ts';
import { asking, type Skill } from './question.ts';
import { data, flag, list, notInRunConfig, number, text } from './setting.ts';

/** Limits for all agents of an account together. A Premium account does not raise them. */
const {
  invitationsPerDay: INVITES_A_DAY,
  invitationsPerWeek: INVITES_A_WEEK,
  rampInvitations: [FIRST_WEEK],
  sendsPerSession: BATCH,
  connectionRequestsPerSession: INVITES_IN_BATCH,
} = LINKEDIN_LIMITS;

/**
 * Pairs the outreach settings with their questions. `dailyOutreachGoal` drives two other numbers:
 * the `from` functions work out the limits for drafts and invitations when settings are read from
 * an agent, and `brings` carries a new goal over to the invitation limit while the user answers.
 * Both routes cut an invitation limit taken from the goal to `INVITES_A_DAY`, so change them
 * together. `dmTone` must stay after the `MESSAGES` spread to win over a tone from there. The
 * account-wide numbers only bound values and fill texts here; nothing in this table counts what
 * was sent.
 */
export const linkedinOutreach = asking(
  {
    ...identity({ linkedinHandle: LINKEDIN_ACCOUNT }),
    ...MESSAGES,
    dmTone: text('professional and personal'),
    linkedinDiscoverySources: notInRunConfig(list([], { from: linkedinSources })),
    keywords: list(),
    postUrls: list(),
    peopleSearchUrls: list(),
    peopleSearchNetwork: list(['S', 'O']),
    peopleSearchVerifiedOnly: flag(),
    /** An empty text means people of any language. */
    peopleSearchProfileLang: data('en'),
    linkedinPremium: flag(),
    dailyOutreachGoal: number(10),
    // When the user set only the number of people to reach, lower limits for drafts and invitations are
    // ignored.
    dailyDraftGoal: number(8, {
      // The larger number counts: 8 drafts with a goal of 10 give 10, and 12 drafts with the same
      // goal stay 12. The defaults of 0 are needed because `Math.max` with undefined gives NaN,
      // which would lose the number that is set. With neither set the result is undefined and not
      // 0, so no goal of zero is reported.
      from: ({ dailyDraftGoal = 0, dailyOutreachGoal = 0 }: Agent) =>
        Math.max(dailyDraftGoal, dailyOutreachGoal) || undefined,
    }),
    connectionRequestDailyCap: number(10, {
      // A stored limit other than 0 is returned as it is. Without one the goal decides: a goal of
      // 6 gives 6 unless `INVITES_A_DAY` is lower, and a goal that is missing, 0 or not a number
      // counts as 10 before the same cut.
      from: ({ connectionRequestDailyCap, dailyOutreachGoal }: Agent) =>
        connectionRequestDailyCap || Math.min(Number(dailyOutreachGoal) || 10, INVITES_A_DAY),
    }),
    prospectsPerCycle: number(2),
    researchPerRun: number(4),
    maxPostsToMine: number(3),
    commentsPerPost: number(5),
    miningCooldownMs: number(2 * HOUR),
    minFitScore: number(55),
    researchCacheDays: number(14),
    maxPagesPerCycle: number(25, { min: 1, max: 100 }),
  },
  {
    ...TARGET_QUESTIONS,
    linkedinDiscoverySources: {
      step: 'targeting',
      id: 'ob-li-src',
      label: 'Where should the agent look?',
      intro:
        'Tarvo rotates through the places you pick, one per run, so no single source uses up a whole cycle. Pick one to make every run use it.',
      cards: [
        {
          value: 'topics',
          name: 'Post conversations',
          text: 'People commenting on posts that match your keywords',
        },
        { value: 'people', name: 'People search', text: 'Job-title searches, or your own search link below' },
        {
          value: 'connections',
          name: 'Your connections',
          text: 'People you are already connected to',
        },
      ],
    },
    peopleSearchVerifiedOnly: {
      step: 'targeting',
      id: 'li-people-verified',
      heading: 'Search people by job title',
      intro:
        'Tarvo builds LinkedIn people searches from your targeting profile, works through them overnight, and rotates in topic discussions and your connections too. No setup needed.',
      label: 'Verified profiles only',
    },
    peopleSearchProfileLang: {
      step: 'targeting',
      id: 'li-people-english',
      label: 'English profiles only',
      values: { on: 'en', off: '' },
    },
    peopleSearchUrls: {
      step: 'targeting',
      id: 'ob-li-people-urls',
      label: 'Prefer your own search?',
      remark: '(optional, one link per line)',
      look: 'area',
      rows: 2,
      placeholder: 'https://www.linkedin.com/search/results/people/?keywords=…',
      hint: "Build the exact search in LinkedIn's own filters (title, industry, location, verified) and paste the link. The agent reuses it and pages through the results. This overrides the searches Tarvo would build, and keeps whatever filters you set.",
    },
    linkedinPremium: {
      step: 'targeting',
      id: 'ob-li-premium',
      label: 'This LinkedIn account has Premium',
      hint: "Required for scaled personalized connection notes. Tarvo never falls back to plain invitations or InMail. Premium also lets the agent research more profiles a day. It does not raise how much Tarvo sends: LinkedIn's invitation allowance is the same on every tier.",
    },
    keywords: searchWords('Phrases your ideal customers write about on LinkedIn.'),
    messageGoal: MESSAGE_GOAL,
    dmTone: MESSAGE_TONE,
    dailyOutreachGoal: {
      ...PEOPLE_A_DAY,
      intro: `${PEOPLE_A_DAY.intro} A Tarvo safety ceiling covers all your LinkedIn agents together, so a second agent adds no extra volume to the account.`,
      hint: {
        lead: 'A new agent does not start here.',
        text: 'It warms up over its first week before it uses the full number. The number is where it lands, not what it sends on day one. The agent card shows the day it is on and what stops sends today.',
      },
      // Most drafts are invitations, so their limit is the same as the goal until the user sets it.
      brings: (goal, { connectionRequestDailyCapTouched }) =>
        connectionRequestDailyCapTouched
          ? {}
          : { connectionRequestDailyCap: Math.min(Number(goal), INVITES_A_DAY) },
    },
    connectionRequestDailyCap: {
      step: 'targeting',
      id: 'li-invite-cap',
      label: 'Daily connection invite limit',
      intro: `Counted separately inside the outreach limit, and only for invites this agent sends: invites sent by hand and the backlog of pending invites never count. A new agent spends its first week lower, ${FIRST_WEEK} invites a day for the first week, or your number if it is lower. A second agent does not restart that week. On LinkedIn this is usually the limit you feel, since anyone who is not a connection can only be reached with an invite.`,
      start: 5,
      range: [1, INVITES_A_DAY],
      unit: 'invites / day',
      // Marks the limit as the user's own. From then on the goal's `brings` returns nothing to
      // change: after a goal of 8 and a limit set by hand to 5, raising the goal to 12 leaves the
      // 5 in place. Without this mark, the next change of the goal would overwrite the choice.
      brings: () => ({ connectionRequestDailyCapTouched: true }),
      hint: [
        `We hold this to ${INVITES_A_DAY} a day and ${INVITES_A_WEEK} a week across all your LinkedIn agents. This is a Tarvo safety ceiling, not a LinkedIn limit: LinkedIn publishes no number and tightens on accounts whose invites go unanswered. Around 10 a day is where acceptance holds up best.`,
        {
          text: 'Premium lets the agent research more profiles a day; the send limits stay as they are. A LinkedIn restriction or checkpoint still stops every LinkedIn agent.',
          // Shown only for a stored true; an agent that has no answer yet does not see this
          // paragraph.
          when: ({ linkedinPremium }) => linkedinPremium === true,
        },
        `Send all works through at most ${BATCH} items per batch, no more than ${INVITES_IN_BATCH} of them invites, with a few minutes between each. Anything that does not fit stays a draft, ready for the next batch.`,
      ],
    },
  },
);

const isPeopleSearch = (link: string) =>
  /(^|[/.])linkedin\.com\/search\/results\/people\/?(\?|$)/i.test(link.trim());

/**
 * The extra checks return a text to complain, an object with a `question` to ask whether to go on,
 * or false when there is nothing to say. Lacking Premium is thus a matter of consent, while a
 * wrong link or an empty choice of sources gets a plain message. Leaving out the links is fine,
 * since `every` is true for an empty list, but a single wrong link among several is enough for the
 * message. Sources that are missing count like an empty list.
 */
export const linkedinOutreachSkill: Skill = {
  group: 'LinkedIn',
  label: 'Outreach',
  about: 'Finds best-fit prospects and drafts safe first-touch outreach.',
  isBeta: true,
  targeting: targetingTexts(
    'Your agent looks for people matching this profile on LinkedIn, researches them (profile, posts, company), and drafts a personal invitation or message for you to review and send.',
    {
      noAddress: 'Please add your product or service URL.',
      noProfile: 'Analyze your product or describe your ideal customer in more detail.',
    },
    [
      ({ peopleSearchUrls = [] }) =>
        !peopleSearchUrls.every(isPeopleSearch) &&
        'One of your people-search links is not a LinkedIn people-search URL. It should look like linkedin.com/search/results/people/?...',
      ({ linkedinPremium }) =>
        !linkedinPremium && {
          question:
            'Without LinkedIn Premium, Tarvo can only message your existing 1st-degree connections. People search and topic prospects will be found but not reachable. Continue anyway?',
        },
      ({ linkedinDiscoverySources }) =>
        !linkedinDiscoverySources?.length && 'Pick at least one place for the agent to look for people.',
    ],
  ),
};
