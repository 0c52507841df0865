// How one setting of an agent is described: what kind of value it holds, what counts while nothing is
// stored, and within which limits a run reads it.

import type { Agent } from '../records/records.ts';
import type { Question } from './question.ts';

export interface SettingFacts<Value = unknown> {
  kind: 'text' | 'list' | 'number' | 'flag' | 'choice' | 'data';
  /** What counts while nothing is stored. */
  unset: Value;
  /** Works the value out from the whole agent, where more than the stored value decides. */
  from?(agent: Agent): unknown;
  /** Where a run finds the value, when not in its configuration; `no`: read from the agent where needed. */
  run?: 'persona' | 'both' | 'no';

  /** Limits: a run reads numbers beyond them as these. Without `least` a number below 0 counts as unset. */
  least?: number;
  most?: number;
  /** A stored 0 is meant, and does not count as unset. */
  zero?: true;
  /** What can be chosen; anything else counts as unset. */
  options?: readonly string[];
  /** Brings a text, or each entry of a list, to the form in which it is kept; empty entries are dropped. */
  clean?(entry: string): string;

  /** The question in the set-up; absent when nobody is asked. */
  ask?: Question;
}

type More = Partial<Omit<SettingFacts, 'kind' | 'unset'>>;

/** A text that the user writes. */
export const text = (unset = '', more?: More): SettingFacts<string> => ({ kind: 'text', unset, ...more });

/** Several texts, without empty ones. */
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

/** On only when it was switched on; with `true`, off only when it was switched off. */
export const flag = (unset = false, more?: More): SettingFacts<boolean> => ({ kind: 'flag', unset, ...more });

/** One of several options. */
export const choice = <const Option extends string>(
  options: readonly Option[],
  unset: NoInfer<Option> = options[0],
  more?: More,
): SettingFacts<Option> => ({ kind: 'choice', options, unset, ...more });

/** A value that counts as it is stored, empty or not. */
export const data = <Value>(unset: Value, more?: More): SettingFacts<Value> => ({
  kind: 'data',
  unset,
  ...more,
});

/** A setting that is not part of a run's configuration. */
export const aside = <Value>(setting: SettingFacts<Value>) => marked(setting, 'no');
/** A setting that says who the agent speaks as. */
export const persona = <Value>(setting: SettingFacts<Value>) => marked(setting, 'persona');
/** Like `persona`, but needed among the other settings too. */
export const alsoPersona = <Value>(setting: SettingFacts<Value>) => marked(setting, 'both');

/** The type of a run's configuration follows from the mark. */
function marked<Value, const Run extends 'no' | 'persona' | 'both'>(
  setting: SettingFacts<Value>,
  run: Run,
): SettingFacts<Value> & { run: Run } {
  return { ...setting, run };
}

/** The value that counts for the agent. A list is a new one each time, for the receiver to change. */
export function valueFor<Value>(setting: SettingFacts<Value>, agent: Agent, name: string): Value {
  const value = meant(setting, setting.from ? setting.from(agent) : agent[name]) ?? setting.unset;
  return (Array.isArray(value) ? [...value] : value) as Value;
}

/** The stored value; undefined when it does not count as set. Files of other versions may hold anything. */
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

function numberOf({ least, most = Infinity, zero }: SettingFacts, stored: unknown): number | undefined {
  const number = stored === null || stored === '' ? NaN : Number(stored);
  if (!Number.isFinite(number) || (number === 0 && !zero) || (number < 0 && least === undefined)) {
    return undefined;
  }
  return Math.min(Math.max(number, least ?? 0), most);
}

const cleaned = ({ clean }: SettingFacts, stored: unknown[]) =>
  clean ? withoutEmpty(withoutEmpty(stored).map(clean)) : withoutEmpty(stored);

/** "dailyProspectGoal" as "daily prospect goal", where a setting has no label. */
export const nameInWords = (name: string): string =>
  name.replace(/[A-Z]+/g, (capitals) => ` ${capitals.toLowerCase()}`);

/** The texts of a list as it is stored, trimmed. */
export function withoutEmpty(texts: unknown): string[] {
  return Array.isArray(texts) ? texts.map((text) => String(text ?? '').trim()).filter(Boolean) : [];
}
