// Repairs stored agents that were damaged by the user, another program or a failing disk: texts become texts
// again, and lists become lists. Unknown members are kept.

import {
  type Agent,
  type AutomationSchedule,
  SETTINGS,
  type SettingFacts,
  validTime,
} from '../shared/shared.ts';

type Kind = SettingFacts['kind'];

const kinds = new Map<string, Kind>([
  ...Object.values(SETTINGS).flatMap((settings) =>
    Object.entries<SettingFacts>(settings).map(([name, { kind }]): [string, Kind] => [name, kind]),
  ),
  ...named(
    'text',
    'id platform calendarColor dailyRunTime healthReason idleReason lookAt breakReason researchGoal aiProvider customBaseUrl',
  ),
  ...named('text', 'openaiModel openaiModelName claudeModel claudeModelName openrouterModel ollamaModel'),
  ...named('text', 'openrouterModelName geminiModel geminiModelName'),
  ...named('flag', 'isDraft onboardingComplete schedulerOn visionEnabled webResearchEnabled'),
  ...named('number', 'nextRunAt postFreqHrs rateLimitedUntil preRateLimitFreqHrs preRateLimitFreqMinutes'),
  ...named('number', 'automationRevision zeroYieldStreak healthPausedAt'),
]);

function named(kind: Kind, names: string): [string, Kind][] {
  return names.split(' ').map((name) => [name, kind]);
}

/**
 * Settings that prevent an agent from sending automatically. If one of them cannot be read, the agent must
 * not send until the user has checked it.
 */
const holdingBack = new Map<string, (value: unknown) => unknown>([
  ['automationSchedule', ruleIn],
  ['approvalMode', (value) => (value === 'auto' || value === null ? value : 'manual')],
  ['pausedAt', (value) => (value ? (valueIn(value, 'number') ?? 1) : value)],
]);

/**
 * Returns the same object when nothing was wrong with it. An agent without an id, or with the same id as an
 * earlier agent, gets a new id based on `index`. Otherwise, deleting one of the two would delete both.
 */
export function inShape(agent: Agent, index: number, all: Agent[]): Agent {
  const mended: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(agent)) {
    const careful = holdingBack.get(name);
    const meant = careful ? careful(value) : valueIn(value, kinds.get(name));
    if (meant !== value) mended[name] = meant;
  }
  if (!agent.id) mended.id = `agent-unnamed-${index}`;
  else if (all.findIndex(({ id }) => id === agent.id) < index) mended.id = `${agent.id}-${index}`;
  return Object.keys(mended).length > 0 ? { ...agent, ...mended } : agent;
}

/** The value in its proper type; undefined when it cannot be converted. */
function valueIn(value: unknown, kind: Kind | undefined): unknown {
  if (value === null || value === undefined) return value;
  switch (kind) {
    case 'text':
    case 'choice':
      return typeof value === 'number' ? String(value) : ifOf('string', value);
    case 'number': {
      const number = typeof value === 'string' && value.trim() ? Number(value) : value;
      return Number.isFinite(number) ? number : undefined;
    }
    case 'flag':
      return ifOf('boolean', value);
    case 'list':
      return textsIn(value);
    case 'data':
    case undefined:
      return value;
  }
}

const ifOf = (type: string, value: unknown) => (typeof value === type ? value : undefined);

function textsIn(value: unknown): unknown {
  if (!Array.isArray(value)) return undefined;
  if (value.every((entry) => typeof entry === 'string')) return value;
  return value.filter((entry) => /string|number/.test(typeof entry)).map(String);
}

/** Keeps what can be read of a damaged schedule, but pauses it, so that the user can check it. */
function ruleIn(value: unknown): unknown {
  if (value === null || value === undefined) return value;
  if (typeof value !== 'object') return null;
  const rule = value as AutomationSchedule;
  if (rule.type !== 'recurring') return value;
  const { frequencyMinutes, daysOfWeek, startTime, endTime, revision } = rule;
  const hasDays = Array.isArray(daysOfWeek) && daysOfWeek.every((day) => Number.isInteger(day));
  const isWhole = hasDays && frequencyMinutes >= 1 && validTime(startTime) && validTime(endTime);
  if (isWhole) return value;
  return {
    ...rule,
    enabled: false,
    frequencyMinutes: frequencyMinutes >= 1 ? Number(frequencyMinutes) : 60,
    daysOfWeek: hasDays ? daysOfWeek : [],
    startTime: validTime(startTime) ? startTime : '09:00',
    endTime: validTime(endTime) ? endTime : '17:00',
    revision: Number(revision) || 1,
  };
}
