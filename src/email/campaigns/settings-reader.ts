// Reads campaign settings. Pages, models and programs outside all write them, and runs use them as stored. So
// an invalid value leaves a setting unchanged.

import {
  type CampaignSettings,
  clampInt,
  DISCOVERY_SOURCE_IDS,
  type EmailSource,
  isRecord,
  RESEARCH_SCHEDULE,
  type ResearchSchedule,
} from '../../shared/shared.ts';

/** The settings that users and programs can choose. The application writes the others itself. */
type Chosen = Omit<
  CampaignSettings,
  'sourceMode' | 'sequenceLength' | 'researchLastAttemptAt' | 'researchBeganAt'
>;

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);

/** "9:30" means "09:30". */
function clock(value: unknown): string | undefined {
  const time = text(value)?.trim() ?? '';
  return /^([01]?\d|2[0-3]):[0-5]\d$/.test(time) ? time.padStart(5, '0') : undefined;
}

function day(value: unknown): string | null | undefined {
  if (value === null || value === '') return null;
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(text(value) ?? '') && !Number.isNaN(Date.parse(String(value)));
  return isDay ? String(value) : undefined;
}

/** The known sources, each once; null when the value is not a list. */
export function sanitizeDiscoverySources(value: unknown): EmailSource[] | null {
  if (!Array.isArray(value)) return null;
  const ids = value.map((entry) => (typeof entry === 'string' ? entry.trim() : entry?.id));
  return [...new Set(ids.filter((id) => DISCOVERY_SOURCE_IDS.includes(id)))];
}

export function searches(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value.map((entry) => (typeof entry === 'object' ? '' : String(entry).trim())).filter(Boolean);
}

export function researchSchedule(value: unknown): ResearchSchedule | undefined {
  if (!isRecord(value)) return undefined;
  const given: Partial<ResearchSchedule> = { ...value };
  const { enabled, intervalMinutes, batchSize } = given;
  const windowStart = clock(given.windowStart || RESEARCH_SCHEDULE.windowStart);
  const windowEnd = clock(given.windowEnd || RESEARCH_SCHEDULE.windowEnd);
  // An invalid window would count as open all day.
  if (!windowStart || !windowEnd) return undefined;
  return {
    enabled: enabled !== false,
    windowStart,
    windowEnd,
    timezone: 'local',
    ...(intervalMinutes && { intervalMinutes: minutesBetween(intervalMinutes) }),
    ...(batchSize && { batchSize: peopleAtOnce(batchSize) }),
  };
}

/** The number of people that a campaign looks for each day: 1 to 100, and 10 if the value is unusable. */
export function dailyQuota(value: unknown): number {
  return clampInt(value || 10, 10, 1, 100);
}

/** Searches continue over a weekend without reviews. */
const DAYS_UNREVIEWED = 3;

/** The most first e-mails of a campaign that may wait for review. With more, it looks for nobody new. */
export const maxUnreviewed = (quota: number, cap: number): number => Math.max(cap, quota * DAYS_UNREVIEWED);

/** Minutes between two searches. */
export const minutesBetween = (value: unknown): number => clampInt(value || 30, 30, 5, 1440);
export const peopleAtOnce = (value: unknown): number => clampInt(value || 3, 3, 1, 25);

const READERS: { [Name in keyof Required<Chosen>]: (value: unknown) => Chosen[Name] } = {
  icpDescription: text,
  messageGoal: text,
  offer: text,
  emailTone: text,
  discoverySources: sanitizeDiscoverySources,
  localSearchQueries: searches,
  researchPlanSummary: text,
  contactStrategy: text,
  allowRoleAddresses: flag,
  contactQualityRules: text,
  emailAccountId: (value) => (value === null || value === '' ? null : text(value)),
  recipientTimezone: flag,
  sendWindowStart: clock,
  sendWindowEnd: clock,
  startDate: day,
  researchSchedule,
  dailyProspectQuota: dailyQuota,
  listType: (value) => (value === 'contact' || value === 'company' ? value : undefined),
};

/** The valid settings, in the form in which they are stored. */
export function readCampaignSettings(given: object): Partial<Chosen> {
  const read = Object.entries(given)
    .filter(([name, value]) => Object.hasOwn(READERS, name) && value !== undefined)
    .map(([name, value]) => [name, READERS[name as keyof Chosen](value)]);
  return Object.fromEntries(read.filter(([, value]) => value !== undefined));
}
