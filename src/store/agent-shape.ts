// Mends agents' records that a person, another program or a failing disk has spoilt: texts are texts again,
// and lists are lists. Unknown members stay as they are.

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
    'id platform calendarColor dailyRunTime healthReason idleReason researchGoal aiProvider customBaseUrl',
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
 * Settings that keep an agent from sending by itself. Where one cannot be read, it holds the agent back until
 * the user has looked.
 */
const holdingBack = new Map<string, (value: unknown) => unknown>([
  ['automationSchedule', ruleIn],
  ['approvalMode', (value) => (value === 'auto' || value === '' || value === null ? value : 'manual')],
  ['pausedAt', (value) => (value ? (valueIn(value, 'number') ?? 1) : value)],
]);

/**
 * Gives the same record when nothing was wrong with it. An agent without an id, or with the id of an earlier
 * one, gets a new id from `index`: else deleting one of the two would delete both.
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

/** Undefined when the value cannot be what was meant. */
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

/** Keeps what can be read of a spoilt rule, but paused: the user sees it and decides. */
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
