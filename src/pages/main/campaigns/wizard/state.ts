// The user's choices so far for a new campaign.

import {
  type CampaignInput,
  EMAIL_TONE,
  type EmailSource,
  type LiveAgent,
  RESEARCH_SCHEDULE,
  type ResearchPlan,
  SEND_WINDOW,
  todayKey,
} from '../../../../shared/shared.ts';
import { searchesOf, sequenceSteps, sourcesOf } from '../changes.ts';
import type { Reasons } from '../discovery.ts';
import { type CampaignForm, USUAL_SEQUENCE } from '../form.ts';

export type WizardForm = Omit<
  CampaignForm,
  | 'audience'
  | 'contextBrief'
  | 'personalize'
  | 'isResearched'
  | 'researchStart'
  | 'researchEnd'
  | 'quota'
  | 'interval'
  | 'batch'
>;

export interface Wizard {
  /** Number of the step, 1 to 5. */
  step: number;
  values: WizardForm;
  /** Undefined until the first answer of the model. */
  plan?: ResearchPlan;
  reasons: Reasons;
  /** Sources that the user has selected or deselected. Recommendations do not change them. */
  touched: Set<EmailSource>;
  /** The current request for a recommendation. */
  planning?: Promise<void>;
  /** The text about the recommendation. */
  status: { text: string; look: 'thinking' | 'good' | 'bad' | '' };
  error: string;
  /** The next step needs the result of a running request. */
  isBusy: boolean;
}

export const LAST_STEP = 5;

/** The values of the last campaign, with which the next one starts. */
let last: Partial<WizardForm> = {};

export function rememberWizardValues(values: WizardForm): void {
  last = values;
}

export function newWizard(profile: LiveAgent): Wizard {
  return {
    step: 1,
    values: {
      ...USUAL_SEQUENCE,
      recipientTimezone: true,
      ...SEND_WINDOW,
      ...last,
      name: '',
      goal: '',
      offer: '',
      tone: profile.emailTone || EMAIL_TONE,
      sources: [],
      searches: [],
      allowRoleAddresses: profile.allowRoleAddresses === true,
      emailAccountId: profile.emailAccountId ?? '',
      startDate: todayKey(Date.now()),
    },
    reasons: {},
    touched: new Set(),
    status: { text: '', look: '' },
    error: '',
    isBusy: false,
  };
}

/** What is missing before the user can continue; empty when nothing is. */
export function missingIn({ step, values }: Pick<Wizard, 'step' | 'values'>): string {
  if (step === 1 && !(values.name.trim() && values.goal.trim())) return 'Add a campaign name and goal.';
  if (step === 2) {
    const sources = sourcesOf(values);
    if (sources.length === 0) return 'Pick at least one research source.';
    if (sources.includes('google-local') && searchesOf(values).length === 0) {
      return 'Add a Google business search, such as "laundromats in Boston".';
    }
  }
  if (step === 4 && !values.emailAccountId) {
    return 'Connect and select a sending account before launching.';
  }
  return '';
}

export function campaignOf({ values, plan }: Wizard, profile: LiveAgent): CampaignInput {
  const [name, goal] = [values.name.trim(), values.goal.trim()];
  const steps = sequenceSteps(values);
  return {
    name,
    goal,
    source: 'organic',
    steps,
    settings: {
      sourceMode: 'organic',
      icpDescription:
        plan?.summary || profile.icpDescription || profile.icpProfile?.expandedDescription || '',
      messageGoal: goal,
      offer: values.offer.trim(),
      emailTone: values.tone,
      discoverySources: sourcesOf(values),
      localSearchQueries: searchesOf(values),
      researchPlanSummary: plan?.summary ?? '',
      contactStrategy: plan?.contactStrategy ?? '',
      allowRoleAddresses: values.allowRoleAddresses,
      emailAccountId: values.emailAccountId,
      recipientTimezone: values.recipientTimezone,
      sendWindowStart: values.sendWindowStart,
      sendWindowEnd: values.sendWindowEnd,
      startDate: values.startDate || null,
      researchSchedule: RESEARCH_SCHEDULE,
      dailyProspectQuota: 10,
      sequenceLength: steps.length,
    },
  };
}
