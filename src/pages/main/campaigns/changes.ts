// What each card of a campaign sends when it is saved: only its own fields, since others may have changed in
// the meantime. Pure functions. If something is missing, they return a message.

import {
  type CampaignInput,
  type CampaignOverview,
  type CampaignStep,
  clampInt,
  DEFAULT_SEQUENCE,
  EMAIL_TONE,
  type EmailSequenceStep,
  MIN_DESCRIPTION,
  type ResearchSchedule,
} from '../../../shared/shared.ts';
import { SEARCH_SOURCES } from './discovery.ts';
import { type CampaignForm, type Card, type SequenceForm, USUAL_SEQUENCE } from './form.ts';

type Change = (
  form: CampaignForm,
  campaign: Pick<CampaignOverview, 'source' | 'steps'>,
) => CampaignInput | string;

/** True when the campaign has a list of people instead of searching for them. */
export function isList({ source }: Pick<CampaignOverview, 'source'>): boolean {
  return source === 'csv' || source === 'mcp';
}

/** An empty field or 0 means the default number. */
const count = (typed: string, usual: number, max: number, min = 1) =>
  clampInt(Number(typed) || usual, usual, min, max);

const HINTS = DEFAULT_SEQUENCE.map(({ promptHint }) => promptHint);

/** The user's wishes for this e-mail; undefined when it only has the standard hint. */
export function agreedOn(step: Pick<CampaignStep, 'prompt_hint'> | undefined): string | undefined {
  const hint = step?.prompt_hint;
  return hint && !HINTS.includes(hint) ? hint : undefined;
}

/** `stored` are the campaign's current steps. The user's wishes for each of them are kept. */
export function sequenceSteps(
  { hasSecond, secondWait, hasThird, thirdWait }: SequenceForm,
  stored: readonly Pick<CampaignStep, 'prompt_hint'>[] = [],
): EmailSequenceStep[] {
  const days = (typed: string, usual: string) => count(typed, Number(usual), 30);
  const step = (index: number, waitDays: number) => ({
    waitDays,
    promptHint: agreedOn(stored[index]) ?? HINTS[index],
  });
  return [
    step(0, 0),
    ...(hasSecond ? [step(1, days(secondWait, USUAL_SEQUENCE.secondWait))] : []),
    ...(hasThird ? [step(2, days(thirdWait, USUAL_SEQUENCE.thirdWait))] : []),
  ];
}

export const searchesOf = ({ searches }: Pick<CampaignForm, 'searches'>): string[] =>
  searches.map((search) => search.trim()).filter(Boolean);

/** The campaign's sources, in the order on the page. */
export const sourcesOf = ({ sources }: Pick<CampaignForm, 'sources'>) =>
  SEARCH_SOURCES.map(({ id }) => id).filter((id) => sources.includes(id));

export const CHANGES: Record<Card, Change> = {
  sequence: (form, { steps }) => ({ steps: sequenceSteps(form, steps) }),

  sending({ recipientTimezone, sendWindowStart, sendWindowEnd, startDate }) {
    if (!sendWindowStart || !sendWindowEnd || sendWindowStart >= sendWindowEnd) {
      return 'Choose a send window whose end is after its start.';
    }
    return { settings: { recipientTimezone, sendWindowStart, sendWindowEnd, startDate: startDate || null } };
  },

  research({ isResearched, researchStart, researchEnd, quota, interval, batch }) {
    if (!researchStart || !researchEnd) return 'Pick a start and end time for the window.';
    const researchSchedule: ResearchSchedule = {
      enabled: isResearched,
      windowStart: researchStart,
      windowEnd: researchEnd,
      timezone: 'local',
      intervalMinutes: count(interval, 30, 1440, 5),
      batchSize: count(batch, 1, 25),
    };
    return { settings: { dailyProspectQuota: count(quota, 10, 100), researchSchedule } };
  },

  strategy(form, campaign) {
    const [name, goal, audience] = [form.name.trim(), form.goal.trim(), form.audience.trim()];
    if (!name || !goal) return 'Add a campaign name and goal.';
    if (!isList(campaign) && audience.length < MIN_DESCRIPTION) {
      return 'Describe the audience in a bit more detail.';
    }
    const settings = {
      icpDescription: audience,
      messageGoal: goal,
      offer: form.offer.trim(),
      emailTone: form.tone.trim() || EMAIL_TONE,
      allowRoleAddresses: form.allowRoleAddresses,
    };
    if (isList(campaign)) {
      const { contextBrief, personalize } = form;
      return { name, goal, settings, listMeta: { contextBrief: contextBrief.trim() || null, personalize } };
    }
    const discoverySources = sourcesOf(form);
    const localSearchQueries = searchesOf(form);
    if (discoverySources.length === 0) return 'Pick at least one place to look for prospects.';
    if (discoverySources.includes('google-local') && localSearchQueries.length === 0) {
      return 'Add at least one Google business search.';
    }
    return { name, goal, settings: { ...settings, discoverySources, localSearchQueries } };
  },

  account: ({ emailAccountId }) =>
    emailAccountId ? { settings: { emailAccountId } } : 'Pick a sending account first.',
};
