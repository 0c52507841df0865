// Creates a campaign from the data of programs outside. It is paused at first and looks for nobody, until the
// user starts it.

import {
  type CampaignInput,
  DEFAULT_SEQUENCE,
  DISCOVERY_SOURCE_IDS,
  EMAIL_TONE,
  type EmailSequenceStep,
  type EmailTemplate,
  FIRST_EMAIL_HINT,
  given,
  isRecord,
  MIN_DESCRIPTION,
  RESEARCH_SCHEDULE,
  SEND_WINDOW,
  words,
} from '../../shared/shared.ts';
import { MAX_STEPS } from './sequence.ts';
import { sanitizeDiscoverySources } from './settings-reader.ts';

/** What a program can say about a new campaign. */
export const CAMPAIGN_FIELDS = words([
  'name goal messageGoal audience icpDescription emailTone tone discoverySources localSearchQueries steps',
  'sendWindowStart sendWindowEnd recipientTimezone dailyProspectQuota emailAccountId allowRoleAddresses',
  'contactQualityRules allowRecontact recontactCooldownDays template',
]);

/** Throws a message about anything invalid. */
export function buildEmailCampaign(input: Record<string, unknown>) {
  // The checks run from top to bottom and the first failure throws, so a caller hears of one
  // problem at a time. Nothing is stored here: the result is only the input for saving.
  const name = given.text(input.name, 160);
  if (!name) throw new Error('campaign.name is required');
  // The second name counts only when the first is missing or null. An empty goal beside a filled
  // messageGoal is therefore refused, and audience and tone work the same way with their other
  // names.
  const goal = given.text(input.goal ?? input.messageGoal, 1_500);
  if (!goal) throw new Error('campaign.goal is required');
  const audience = given.text(input.audience ?? input.icpDescription, 3_000);
  if (audience.length < MIN_DESCRIPTION) {
    throw new Error(`campaign.audience must contain at least ${MIN_DESCRIPTION} characters`);
  }
  // A list with more entries than there are known sources could only hold repeats or unknown
  // names.
  const named = given.list(input.discoverySources, 'campaign.discoverySources', {
    max: DISCOVERY_SOURCE_IDS.length,
  });
  // Naming no source means all of them. The list is copied, so that the campaign does not share
  // the constant.
  const discoverySources = named.length > 0 ? sanitizeDiscoverySources(named) : [...DISCOVERY_SOURCE_IDS];
  // Unknown and repeated ids are dropped without a word, so a shorter result is the only sign of
  // them. Two entries of "github" leave one id and are refused like a misspelt name.
  if (named.length > 0 && discoverySources?.length !== named.length) {
    throw new Error('campaign.discoverySources contains an unsupported source');
  }
  const steps = stepsIn(input.steps);
  const sendWindowStart = given.clock(
    input.sendWindowStart,
    SEND_WINDOW.sendWindowStart,
    'campaign.sendWindowStart',
  );
  const sendWindowEnd = given.clock(input.sendWindowEnd, SEND_WINDOW.sendWindowEnd, 'campaign.sendWindowEnd');
  // The times are compared as text, which needs two-digit hours: "09:00" sorts before "16:00", but
  // "9:00" would sort after it. Equal times are refused, and so is a window across midnight such
  // as 22:00 to 06:00.
  if (sendWindowEnd <= sendWindowStart) {
    throw new Error('campaign.sendWindowEnd must be later than sendWindowStart');
  }
  // The goal is stored twice because runs read it from the settings first. Status and research
  // schedule are separate switches: while the schedule is off, campaignOutlook announces no
  // scheduled search even for an active campaign.
  return {
    name,
    goal,
    status: 'paused',
    source: 'organic',
    settings: {
      sourceMode: 'organic',
      icpDescription: audience,
      messageGoal: goal,
      emailTone: given.text(input.emailTone ?? input.tone, 300) || EMAIL_TONE,
      discoverySources,
      localSearchQueries: given.list(input.localSearchQueries, 'campaign.localSearchQueries'),
      allowRoleAddresses: given.bool(input.allowRoleAddresses),
      contactQualityRules: given.text(input.contactQualityRules),
      emailAccountId: given.text(input.emailAccountId, 200) || null,
      sequenceLength: steps.length,
      recipientTimezone: input.recipientTimezone !== false,
      sendWindowStart,
      sendWindowEnd,
      startDate: null,
      researchSchedule: { ...RESEARCH_SCHEDULE, enabled: false },
      dailyProspectQuota: given.number(input.dailyProspectQuota, {
        fallback: 10,
        min: 1,
        max: 100,
        label: 'campaign.dailyProspectQuota',
      }),
    },
    steps,
    allowRecontact: given.bool(input.allowRecontact),
    recontactCooldownDays: given.number(input.recontactCooldownDays, {
      fallback: 90,
      min: 1,
      max: 365,
      label: 'campaign.recontactCooldownDays',
    }),
    templateJson: templateIn(input.template),
  } satisfies CampaignInput;
}

/** The template from which every e-mail of the campaign is written. */
function templateIn(value: unknown): EmailTemplate | undefined {
  // Anything that is not an object counts as no template and raises no error.
  if (!isRecord(value)) return undefined;
  // A missing or null text passes here. Only a value of another type is refused, and the message
  // names the first such field.
  const wrong = ['name', 'subjectHint', 'skeleton'].find((name) => typeof (value[name] ?? '') !== 'string');
  if (wrong) throw new Error(`campaign.template.${wrong} must be a string`);
  return value as unknown as EmailTemplate;
}

function stepsIn(value: unknown): EmailSequenceStep[] {
  // Each step is copied, so that a later change to the campaign's steps cannot alter
  // DEFAULT_SEQUENCE for others.
  if (value === null || value === undefined) return DEFAULT_SEQUENCE.map((step) => ({ ...step }));
  // The message spells out the highest number, so it has to change together with MAX_STEPS.
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_STEPS) {
    throw new Error('campaign.steps must contain one to three steps');
  }
  const steps: EmailSequenceStep[] = [];
  for (const [index, step] of value.entries()) {
    if (!isRecord(step)) throw new Error('Each campaign step must be an object');
    // Steps that give no waitDays get 0, 3 and 6. The default ignores the step before it: after a
    // second step with 7, a third without a value gets 6 and is refused below.
    const waitDays = given.number(step.waitDays, {
      fallback: index * 3,
      min: 0,
      max: 30,
      label: 'campaign step waitDays',
    });
    // Only accepted steps are in the list, so this is undefined exactly for the first one. That
    // decides which rule for waitDays applies and which hint is the default.
    const before = steps.at(-1);
    if (!before && waitDays !== 0) throw new Error('The first campaign step must have waitDays 0');
    if (before && waitDays <= before.waitDays) throw new Error('Campaign step waitDays must increase');
    const hint = before ? 'brief, relevant follow-up' : FIRST_EMAIL_HINT;
    steps.push({ waitDays, promptHint: given.text(step.promptHint, 1_000) || hint });
  }
  return steps;
}
