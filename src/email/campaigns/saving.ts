// What is stored when a campaign is saved. Fields that are not part of the request stay unchanged.

import {
  type Agent,
  agentContextSnapshot,
  type CampaignInput,
  type CampaignSettings,
  type CampaignStatus,
  type EmailSequenceStep,
  type ListMeta,
  RESEARCH_SCHEDULE,
  textIn,
} from '../../shared/shared.ts';
import type { EmailStore, NewCampaign, StoredCampaign } from '../store/store.ts';
import { MAX_STEPS, readSteps } from './sequence.ts';
import { dailyQuota, readCampaignSettings } from './settings-reader.ts';

const STATUSES: readonly unknown[] = ['active', 'paused', 'archived'] satisfies CampaignStatus[];

/** Why a campaign cannot be saved, as a sentence; undefined when it can. */
export function objectionTo(
  input: CampaignInput,
  isNew: boolean,
  db: Pick<EmailStore, 'getAccount'>,
): string | undefined {
  if (isNew && !nameIn(input)) return 'Campaign name is required';
  if (input.status && !STATUSES.includes(input.status)) return 'Invalid campaign status';
  return objectionToMailbox(input.settings?.emailAccountId, db);
}

/** Why the campaign cannot send from the mailbox that it names; undefined when it can or names none. */
export const objectionToMailbox = (
  id: string | null | undefined,
  db: Pick<EmailStore, 'getAccount'>,
): string | undefined =>
  id && !db.getAccount(id) ? 'That sending account no longer exists. Pick another one.' : undefined;

/** Without a name, a campaign keeps its old one. */
const nameIn = ({ name }: CampaignInput) => textIn(name) || undefined;

/** Without new steps, a campaign keeps its old ones, or gets the usual ones. */
export function campaignToStore(profile: Agent, stored: StoredCampaign | null, input: CampaignInput) {
  const newSteps = Array.isArray(input.steps) && input.steps.length > 0 ? readSteps(input.steps) : undefined;
  const before = stored?.steps.length ? stepsOf(stored) : readSteps(profile.emailSequence ?? []);
  const steps = newSteps ?? before;
  const settings: CampaignSettings = {
    ...stored?.settings,
    ...readCampaignSettings(input.settings ?? {}),
    sourceMode: input.source ?? input.settings?.sourceMode ?? stored?.source ?? 'organic',
    sequenceLength: steps.length || MAX_STEPS,
  };
  settings.researchSchedule ??= RESEARCH_SCHEDULE;
  settings.dailyProspectQuota = dailyQuota(settings.dailyProspectQuota);
  return {
    name: nameIn(input),
    goal: input.goal,
    status: input.status,
    templateJson: input.templateJson,
    allowRecontact: input.allowRecontact,
    recontactCooldownDays: input.recontactCooldownDays,
    contextSnapshot: input.contextSnapshot ?? stored?.contextSnapshot ?? agentContextSnapshot(profile),
    listMeta: input.listMeta ? ({ ...stored?.listMeta, ...input.listMeta } as ListMeta) : undefined,
    settings,
    steps,
    hasNewSteps: newSteps !== undefined,
  } satisfies Partial<NewCampaign> & { hasNewSteps: boolean };
}

export const stepsOf = ({ steps }: Pick<StoredCampaign, 'steps'>): Partial<EmailSequenceStep>[] =>
  steps.map(({ wait_days: waitDays, prompt_hint }) => ({ waitDays, promptHint: prompt_hint ?? undefined }));
