// How a setting of an agent is described: its type, its default value, and its limits.

import type { Agent } from '../records/records.ts';
import type { Question } from './question.ts';

export interface SettingFacts<Value = unknown> {
  kind: 'text' | 'list' | 'number' | 'flag' | 'choice' | 'data';
  /** The default value. */
  unset: Value;
  /** Computes the value from the whole agent, when it depends on several stored values. */
  from?(agent: Agent): unknown;
  /** Where a run finds the value. Default: in its configuration; `no`: only in the agent itself. */
  run?: 'persona' | 'both' | 'no';

  /**
   * Limits. A run replaces numbers outside of them by the nearest limit. Without `min`, a negative number
   * counts as unset.
   */
  min?: number;
  max?: number;
  /** A stored 0 is a valid value. Otherwise it counts as unset. */
  zero?: true;
  /** The allowed values. Anything else counts as unset. */
  options?: readonly string[];
  /**
   * Converts a text, or each entry of a list, to the form in which it is stored. Empty entries are dropped.
   */
  clean?(entry: string): string;

  /** The question in the set-up; undefined when the set-up does not ask for this setting. */
  ask?: Question;
}

type More = Partial<Omit<SettingFacts, 'kind' | 'unset'>>;

/** A text written by the user. */
export const text = (unset = '', more?: More): SettingFacts<string> => ({ kind: 'text', unset, ...more });

/** A list of texts, without empty ones. */
export const list = <Entry extends string = string>(
  unset: Entry[] = [],
  more?: More,
): SettingFacts<([Entry] extends [never] ? string : Entry)[]> => ({
  kind: 'list',
  unset,
  ...more,
});

export const number = (unset: number, more?: More): SettingFacts<number> => ({
  kind: 'number',
  unset,
  ...more,
});

/** By default, on only when the user switched it on. With `true`, off only when the user switched it off. */
export const flag = (unset = false, more?: More): SettingFacts<boolean> => ({ kind: 'flag', unset, ...more });

/** One of several options. */
export const choice = <const Option extends string>(
  options: readonly Option[],
  unset: NoInfer<Option> = options[0],
  more?: More,
): SettingFacts<Option> => ({ kind: 'choice', options, unset, ...more });

/** A value that is used exactly as stored, even if it is empty. */
export const data = <Value>(unset: Value, more?: More): SettingFacts<Value> => ({
  kind: 'data',
  unset,
  ...more,
});

/** A setting that is not part of a run's configuration. */
export const notInRunConfig = <Value>(setting: SettingFacts<Value>) => marked(setting, 'no');
/** A setting that is part of the persona: who the agent speaks as. */
export const persona = <Value>(setting: SettingFacts<Value>) => marked(setting, 'persona');
/** Like `persona`, but also part of the run's configuration. */
export const personaAndConfig = <Value>(setting: SettingFacts<Value>) => marked(setting, 'both');

/** Keeps `run` as a literal type, from which the type of a run's configuration is derived. */
function marked<Value, const Run extends 'no' | 'persona' | 'both'>(
  setting: SettingFacts<Value>,
  run: Run,
): SettingFacts<Value> & { run: Run } {
  return { ...setting, run };
}

/** The effective value for an agent. Lists are copied, so the receiver may change them. */
export function valueFor<Value>(setting: SettingFacts<Value>, agent: Agent, name: string): Value {
  const value = meant(setting, setting.from ? setting.from(agent) : agent[name]) ?? setting.unset;
  return (Array.isArray(value) ? [...value] : value) as Value;
}

/** The stored value; undefined when it counts as unset. Files of other versions may contain anything. */
function meant(setting: SettingFacts, stored: unknown): unknown {
  switch (setting.kind) {
    case 'text':
      return typeof stored === 'string' && stored ? (setting.clean?.(stored) ?? stored) : undefined;
    case 'flag':
      return typeof stored === 'boolean' ? stored : undefined;
    case 'choice':
      return setting.options?.find((option) => option === String(stored).toLowerCase());
    case 'list':
      return Array.isArray(stored) ? cleaned(setting, stored) : undefined;
    case 'number':
      return numberOf(setting, stored);
    case 'data':
      return stored;
  }
}

function numberOf({ min, max = Infinity, zero }: SettingFacts, stored: unknown): number | undefined {
  const number = stored === null || stored === '' ? NaN : Number(stored);
  if (!Number.isFinite(number) || (number === 0 && !zero) || (number < 0 && min === undefined)) {
    return undefined;
  }
  return Math.min(Math.max(number, min ?? 0), max);
}

const cleaned = ({ clean }: SettingFacts, stored: unknown[]) =>
  clean ? withoutEmpty(withoutEmpty(stored).map(clean)) : withoutEmpty(stored);

/** Turns "dailyProspectGoal" into "daily prospect goal", for settings without a label. */
export const nameInWords = (name: string): string =>
  name.replace(/[A-Z]+/g, (capitals) => ` ${capitals.toLowerCase()}`);

/** The texts of a stored list, trimmed, without empty ones. */
export function withoutEmpty(texts: unknown): string[] {
  return Array.isArray(texts) ? texts.map((text) => String(text ?? '').trim()).filter(Boolean) : [];
}
