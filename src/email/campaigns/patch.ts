// Reads a change of a campaign that a model proposed and the user accepted. Models write anything: invalid
// values leave a field unchanged.

import {
  type CampaignPatch,
  type CampaignSettings,
  DISCOVERY_SOURCE_IDS,
  type EmailSequenceStep,
  FIRST_EMAIL_HINT,
  isRecord,
} from '../../shared/shared.ts';
import type { StoredCampaign } from '../store/store.ts';
import { readSteps } from './sequence.ts';
import { readCampaignSettings } from './settings-reader.ts';

/** The settings that can be proposed, by the names used in the conversation. */
const SETTINGS: Record<Exclude<keyof CampaignPatch, 'name' | 'goal' | 'steps'>, keyof CampaignSettings> = {
  audience: 'icpDescription',
  offer: 'offer',
  tone: 'emailTone',
  discoverySources: 'discoverySources',
  localSearchQueries: 'localSearchQueries',
  allowRoleAddresses: 'allowRoleAddresses',
  dailyProspectQuota: 'dailyProspectQuota',
  researchSchedule: 'researchSchedule',
  recipientTimezone: 'recipientTimezone',
  sendWindowStart: 'sendWindowStart',
  sendWindowEnd: 'sendWindowEnd',
  startDate: 'startDate',
  emailAccountId: 'emailAccountId',
};

/** Without them, a campaign would write to anybody, or from the mailbox of another one. */
const NEVER_EMPTIED = ['icpDescription', 'emailAccountId'];

const LONGEST_NAME = 80;
const LONGEST_HINT = 240;
const MAX_SEARCHES = 10;

export interface CampaignChanges {
  name?: string;
  goal?: string;
  settings: Partial<CampaignSettings>;
  steps?: EmailSequenceStep[];
}

/**
 * The part of a proposal that can be stored, and the names of the rest. Stored texts may be longer than
 * proposed ones.
 */
export function readCampaignPatch(
  patch: object,
  stored?: Pick<StoredCampaign, 'settings' | 'steps'>,
): { changes: CampaignChanges; unusable: string[] } {
  const hints = stored?.steps.map(({ prompt_hint: hint }) => hint) ?? [];
  const searches = stored?.settings?.localSearchQueries ?? [];
  const changes: CampaignChanges = { settings: {} };
  const unusable = Object.entries(patch).flatMap(([name, value]) => {
    if (name === 'name' && typeof value === 'string' && value.trim()) {
      changes.name = value.trim().slice(0, LONGEST_NAME);
    } else if (name === 'goal' && typeof value === 'string') {
      changes.goal = value.trim();
      // Runs read the goal from the settings first.
      changes.settings.messageGoal = changes.goal;
    } else if (name === 'steps' && Array.isArray(value) && value.length > 0) {
      changes.steps = readSteps(value).map(({ waitDays = 0, promptHint: given }, index) => {
        const hint = given || (index === 0 ? FIRST_EMAIL_HINT : 'follow-up');
        return { waitDays, promptHint: hints.includes(hint) ? hint : hint.slice(0, LONGEST_HINT) };
      });
    } else {
      const setting = Object.hasOwn(SETTINGS, name) ? SETTINGS[name as keyof typeof SETTINGS] : '';
      if (!value && NEVER_EMPTIED.includes(setting)) return [name];
      const read = readCampaignSettings({ [setting]: whole(setting, value, stored?.settings) });
      if (Object.keys(read).length === 0) return [name];
      Object.assign(changes.settings, read);
    }
    return [];
  });
  const { settings } = changes;
  let room = MAX_SEARCHES;
  settings.localSearchQueries &&= settings.localSearchQueries.filter(
    (search) => searches.includes(search) || room-- > 0,
  );
  return { changes, unusable };
}

/** Models often propose only one part of a schedule. The other parts stay unchanged. */
const whole = (setting: string, value: unknown, stored: CampaignSettings | null | undefined) =>
  setting === 'researchSchedule' && isRecord(value) ? { ...stored?.researchSchedule, ...value } : value;

/**
 * Why the whole proposal is refused, as a message. Without the refused part, the rest would mean something
 * else.
 */
export function refusalOf(patch: Record<string, unknown>, hasMailbox: (id: string) => boolean) {
  const { settings } = readCampaignPatch(patch).changes;
  if ('discoverySources' in patch && !settings.discoverySources?.length) {
    return `Research sources must be one or more of: ${DISCOVERY_SOURCE_IDS.join(', ')}.`;
  }
  if ('localSearchQueries' in patch && !settings.localSearchQueries) {
    return 'Google business searches must be a list.';
  }
  const { emailAccountId = null } = patch;
  if (emailAccountId !== null && !hasMailbox(String(emailAccountId))) {
    return 'That sending account no longer exists.';
  }
  const { steps } = patch;
  return Array.isArray(steps) && steps.length === 0 ? 'A campaign needs at least one email.' : undefined;
}

/** The stored settings of a campaign with the given changes. */
export const settingsWith = (
  { source, settings }: Pick<StoredCampaign, 'source' | 'settings'>,
  changes: Partial<CampaignSettings>,
): CampaignSettings => ({ sourceMode: source, ...settings, ...changes });
