// What the automation row says of an agent, and what its button does.

import type { AutomationSchedule, LiveAgent, TemporaryWindow } from '../../../shared/shared.ts';
import { dateTimeLabel, frequencyLabel, modeLabel, recurringSummary } from './labels.ts';

export type RowAgent = Pick<
  LiveAgent,
  'platform' | 'approvalMode' | 'schedulerOn' | 'postFreqHrs' | 'automationSchedule'
>;

export interface RowState {
  word: 'Scheduled' | 'Running' | 'Paused' | 'Off';
  isLit: boolean;
  needsSchedule: boolean;
  summary: string;
  /** The next one-time run, of an agent that is not scheduled otherwise. */
  oneTime: string;
  action: 'Pause' | 'Resume' | 'Start';
}

export function recurringRule({ automationSchedule }: RowAgent): AutomationSchedule | null {
  return automationSchedule?.type === 'recurring' ? automationSchedule : null;
}

/** A rule may be paused by itself or together with its agent. */
export function isOn(agent: RowAgent): boolean {
  return agent.schedulerOn && recurringRule(agent)?.enabled !== false;
}

/** The agent runs in one-time windows and at no other time, so these are what its button acts on. */
export function isOneTimeOnly(agent: RowAgent, windows: TemporaryWindow[]): boolean {
  return windows.length > 0 && !agent.schedulerOn && !recurringRule(agent);
}

/** `windows` are those with runs to come. */
export function rowState(agent: RowAgent, windows: TemporaryWindow[]): RowState {
  const rule = recurringRule(agent);
  const active = windows.filter(({ enabled }) => enabled);
  const shown = (active.length > 0 ? active : windows).toSorted(
    (a, b) => (a.nextRunAt ?? 0) - (b.nextRunAt ?? 0),
  );
  const next = active.length > 0 && !isOn(agent) ? shown[0].nextRunAt : null;
  const common = {
    isLit: windows.length > 0 ? active.length > 0 : isOn(agent),
    needsSchedule: !rule && !agent.schedulerOn && windows.length === 0,
    oneTime: next ? `Next: ${dateTimeLabel(next)}` : '',
  };
  if (isOneTimeOnly(agent, windows)) {
    const [{ startsAt, frequencyMinutes }] = shown;
    const summary = `${dateTimeLabel(startsAt)} · ${frequencyLabel(frequencyMinutes)}`;
    return active.length > 0
      ? { ...common, summary, word: 'Scheduled', action: 'Pause' }
      : { ...common, summary, word: 'Paused', action: 'Resume' };
  }
  const regular = rule || shown.length > 0 ? recurringSummary(rule, agent) : modeLabel(agent);
  const summary = shown.length > 0 ? `${regular} · ${shown.length} one-time` : regular;
  if (isOn(agent)) return { ...common, summary, word: rule ? 'Scheduled' : 'Running', action: 'Pause' };
  return rule
    ? { ...common, summary, word: 'Paused', action: 'Resume' }
    : { ...common, summary, word: 'Off', action: 'Start' };
}
