// The form of a campaign, with every field of its tabs. Typed values are texts. Pure functions.

import {
  type Agent,
  type CampaignOverview,
  DEFAULT_SEQUENCE,
  EMAIL_TONE,
  type EmailSource,
  RESEARCH_SCHEDULE,
  SEND_WINDOW,
} from '../../../shared/shared.ts';

/**
 * The waits are days as typed. They become numbers on saving, in sequenceSteps, where an empty
 * text or 0 turns into the usual wait. The first e-mail has no field because it is part of every
 * sequence, with a wait of 0.
 */
export interface SequenceForm {
  hasSecond: boolean;
  secondWait: string;
  hasThird: boolean;
  thirdWait: string;
}

export interface CampaignForm extends SequenceForm {
  /**
   * CHANGES.sending compares the two window times as texts, so hours need two digits: "09:00"
   * comes before "17:00", but "9:00" would not.
   */
  recipientTimezone: boolean;
  sendWindowStart: string;
  sendWindowEnd: string;
  /**
   * Empty means no start date, and is saved as null.
   */
  startDate: string;

  isResearched: boolean;
  researchStart: string;
  researchEnd: string;
  quota: string;
  interval: string;
  batch: string;

  name: string;
  goal: string;
  audience: string;
  offer: string;
  tone: string;
  /**
   * Sources and searches are saved for campaigns that look for people; contextBrief and
   * personalize for those with a list.
   */
  sources: EmailSource[];
  searches: string[];
  allowRoleAddresses: boolean;
  contextBrief: string;
  personalize: boolean;

  /**
   * Empty means that no account is chosen. The account card refuses to save that.
   */
  emailAccountId: string;
}

/** Which fields each button saves. */
export const CARDS = {
  sequence: ['hasSecond', 'secondWait', 'hasThird', 'thirdWait'],
  sending: ['recipientTimezone', 'sendWindowStart', 'sendWindowEnd', 'startDate'],
  research: ['isResearched', 'researchStart', 'researchEnd', 'quota', 'interval', 'batch'],
  strategy: [
    'name',
    'goal',
    'audience',
    'offer',
    'tone',
    'sources',
    'searches',
    'allowRoleAddresses',
    'contextBrief',
    'personalize',
  ],
  account: ['emailAccountId'],
} as const satisfies Record<string, readonly (keyof CampaignForm)[]>;

/**
 * CHANGES and DONE are records over this type, so a new entry in CARDS does not compile until both
 * have one too.
 */
export type Card = keyof typeof CARDS;

/**
 * Entry 0 of DEFAULT_SEQUENCE is the first e-mail, so the second and third are at 1 and 2.
 */
export const USUAL_SEQUENCE: SequenceForm = {
  hasSecond: true,
  secondWait: String(DEFAULT_SEQUENCE[1].waitDays),
  hasThird: true,
  thirdWait: String(DEFAULT_SEQUENCE[2].waitDays),
};

/** Values that the campaign lacks come from the profile. */
export function storedForm(campaign: CampaignOverview, profile?: Agent): CampaignForm {
  const { settings, listMeta } = campaign;
  const { researchSchedule } = settings ?? {};
  // Disabled steps are dropped before counting. If steps 1 and 3 are enabled, step 3 fills the
  // fields of the second e-mail and hasThird is false.
  const [, second, third] = campaign.steps.filter(({ enabled }) => enabled);
  // Flags compared with `!== false` are on when nothing is stored, while allowRoleAddresses is off
  // unless it was stored as true. With `||`, an empty text or 0 also gives way to the default: a
  // stored wait of 0 days shows the usual wait.
  return {
    hasSecond: second !== undefined,
    secondWait: String(second?.wait_days || USUAL_SEQUENCE.secondWait),
    hasThird: third !== undefined,
    thirdWait: String(third?.wait_days || USUAL_SEQUENCE.thirdWait),

    recipientTimezone: settings?.recipientTimezone !== false,
    sendWindowStart: settings?.sendWindowStart || SEND_WINDOW.sendWindowStart,
    sendWindowEnd: settings?.sendWindowEnd || SEND_WINDOW.sendWindowEnd,
    startDate: settings?.startDate ?? '',

    isResearched: researchSchedule?.enabled !== false,
    researchStart: researchSchedule?.windowStart || RESEARCH_SCHEDULE.windowStart,
    researchEnd: researchSchedule?.windowEnd || RESEARCH_SCHEDULE.windowEnd,
    quota: String(settings?.dailyProspectQuota || 10),
    interval: String(researchSchedule?.intervalMinutes || 30),
    batch: String(researchSchedule?.batchSize || 3),

    name: campaign.name,
    goal: campaign.goal ?? '',
    audience: settings?.icpDescription ?? '',
    offer: settings?.offer ?? '',
    tone: settings?.emailTone || campaign.contextSnapshot?.defaultTone || EMAIL_TONE,
    sources: filled(settings?.discoverySources) ?? profile?.discoverySources ?? [],
    searches: filled(settings?.localSearchQueries) ?? profile?.localSearchQueries ?? [],
    allowRoleAddresses: settings?.allowRoleAddresses === true,
    contextBrief: listMeta?.contextBrief ?? '',
    personalize: listMeta?.personalize !== false,

    emailAccountId: settings?.emailAccountId ?? '',
  };
}

/**
 * Turns an empty list into undefined, since `??` in storedForm would otherwise accept it and never
 * reach the profile's values.
 */
const filled = <T>(list: T[] | null | undefined): T[] | undefined => (list?.length ? list : undefined);
