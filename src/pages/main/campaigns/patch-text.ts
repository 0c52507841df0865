// Describes a proposed change of a campaign in words.

import {
  type CampaignPatch,
  type EmailSequenceStep,
  RESEARCH_SCHEDULE,
  type ResearchSchedule,
  several,
} from '../../../shared/shared.ts';
import { SEARCH_SOURCES } from './discovery.ts';

/**
 * The Record type demands a label for each field of CampaignPatch, so a new field without one does
 * not compile.
 */
export const PATCH_LABELS: Record<keyof CampaignPatch, string> = {
  name: 'Campaign name',
  goal: 'Goal',
  audience: 'Audience',
  offer: 'Offer',
  tone: 'Tone',
  discoverySources: 'Research sources',
  localSearchQueries: 'Searches',
  allowRoleAddresses: 'Generic inbox fallback',
  dailyProspectQuota: 'Nightly prospect quota',
  researchSchedule: 'Research schedule',
  recipientTimezone: 'Recipient timezone',
  sendWindowStart: 'Send window start',
  sendWindowEnd: 'Send window end',
  startDate: 'Start date',
  steps: 'Email sequence',
  emailAccountId: 'Sending account',
};

/**
 * Formats a value for the user, except names of mailboxes. Values that a model proposes can have any type.
 */
export function valueText(field: string, value: unknown): string {
  // 0 is a real value and is not caught here; it ends up as "0" in the last line.
  if (value === null || value === '') return 'none';
  if (typeof value === 'boolean') return value ? 'on' : 'off';
  if (field === 'steps' && Array.isArray(value)) {
    // The first e-mail reads "at once" whatever its waitDays says. Entries may be incomplete or
    // null, hence `step?.`; a later step without a wait counts as 1 day.
    const lines = (value as Partial<EmailSequenceStep>[]).map(
      (step, index) =>
        `${index + 1}. ${index === 0 ? 'at once' : `after ${several(step?.waitDays ?? 1, 'day')}`}: ${step?.promptHint ?? ''}`,
    );
    return lines.join('\n');
  }
  // null has returned above, so this is a real object.
  if (field === 'researchSchedule' && typeof value === 'object') {
    // A proposal may name a few fields only. The defaults fill the rest: { batchSize: 1 } gives
    // the default window and interval, then "one by one". An interval of 0 or null replaces the
    // default, but the filter below drops that part.
    const schedule: ResearchSchedule = { ...RESEARCH_SCHEDULE, ...value };
    const { enabled, windowStart, windowEnd, intervalMinutes: minutes, batchSize: people } = schedule;
    if (enabled === false) return 'off';
    const often = minutes && `every ${minutes} minutes`;
    return [
      `${windowStart} to ${windowEnd}`,
      often,
      people && (people === 1 ? 'one by one' : `${people} people at once`),
    ]
      .filter(Boolean)
      .join(', ');
  }
  if (Array.isArray(value) && value.every((one) => typeof one === 'string')) {
    // Ids of search sources become their labels. Other texts, such as searches, stay as they are.
    const labelOf = (id: string) => SEARCH_SOURCES.find((source) => source.id === id)?.label ?? id;
    return value.map(labelOf).join(', ');
  }
  // String() would turn an object into "[object Object]".
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
