// How the set-up of an agent asks for a setting, and the texts around the question.

import type { AgentSettings, OnboardingConfig } from '../records/records.ts';
import type { SettingFacts } from './setting.ts';

/** The steps of the set-up that differ between the kinds of agents. */
export type AskingStep = 'persona' | 'targeting' | 'replies';

/**
 * A text, optionally with a few bold words at the beginning (`lead`), or shown only under a condition
 * (`when`).
 */
export type Paragraph = string | { lead?: string; text: string; when?(agent: OnboardingConfig): boolean };

export interface Question {
  step: AskingStep;
  /** Id of the control. The ids of its parts begin with it. */
  id: string;
  /** Heading above the question, when it begins a new part of the step. */
  heading?: string;
  label?: string;
  /** Less prominent text next to the label. */
  remark?: string;
  /** Text above the control. */
  intro?: string;
  /** Text below the control. */
  hint?: Paragraph | Paragraph[];
  placeholder?: string;
  /** Value that is preset for a new agent. Default: the default of the setting. */
  start?: unknown;
  /** Value shown for an agent of an earlier version, if it differs from the value that its runs use. */
  older?(agent: OnboardingConfig): unknown;
  /** The question is asked only when this returns true. */
  when?(agent: OnboardingConfig): boolean;

  /**
   * A text has a `line`, or an `area` if it can be long. A list has a row for each entry, unless it is typed
   * into a `line` with commas or into an `area` with line breaks. `own`: the page has a special control for
   * this setting.
   */
  look?: 'line' | 'area' | 'select' | 'own';
  /** Height of an area, in lines. */
  rows?: number;
  /** Hides what is typed, as for a password. */
  secret?: true;
  /** The options to choose from: one for a text, several for a list. */
  cards?: Card[];
  /** What the button of a list adds, as in "Add group". */
  adds?: string;
  sortable?: true;
  /** Shown in place of an empty list while the agent's voice is being generated. */
  awaiting?: string;
  /** Builds a link that searches the site for the first entry: the address before and after the entry. */
  searchedAt?: { before: string; after: string };
  /**
   * What to enter, for the message about an entry that `clean` cannot read: "Enter the name of a subreddit
   * instead of …".
   */
  wants?: string;
  /** Converts all entries to the form in which they are stored, when the user continues to the next step. */
  tidy?(entries: string[], agent: OnboardingConfig): string[];

  /** Smallest and largest number. */
  range?: [min: number, max: number];
  unit?: string;
  warning?: { above: number; text: string };
  /** Other settings that change together with this one. */
  brings?(value: unknown, agent: OnboardingConfig): Partial<OnboardingConfig>;
  /** For a switch whose setting is a text: the texts that are stored for on and off. */
  values?: { on: string; off: string };
}

export interface Card {
  value: string;
  name: string;
  text?: string;
  badge?: string;
  warning?: string;
}

/** What the user is told when a step is not complete. */
export type Objection = string | { question: string } | { text: string; changes: Partial<AgentSettings> };

export interface StepTexts {
  title: string;
  subtitle?: string;
  tip?: string;
  /** Text after the last question. */
  closing?: string;
  /** The step is skipped when the user goes forward, and shown only when they go back to it. */
  isPassed?: true;
  /**
   * The first objection keeps the user on the step. If it is a question, they can confirm it and continue.
   */
  checks?: Check[];
  /** Returns settings that follow from the answers. `before` is the agent before this step. */
  settles?(agent: OnboardingConfig, before: OnboardingConfig): Partial<OnboardingConfig>;
}

export type Check = (agent: OnboardingConfig, before: OnboardingConfig) => Objection | undefined | false;

/** Something that an agent can do, as offered to the user. */
export interface Skill {
  group: 'Twitter / X' | 'Reddit' | 'LinkedIn' | 'Meta';
  label: string;
  about: string;
  isBeta?: true;
  /** Undefined for agents that have no questions in this step. */
  targeting?: StepTexts;
  replies?: StepTexts;
}

/** Adds to a setting the question that the set-up asks. */
export const ask = <Value>(setting: SettingFacts<Value>, question: Question): SettingFacts<Value> => ({
  ...setting,
  ask: question,
});

/** A setting is only stored if the record of an agent contains it (`records/agent.ts`). */
type Stored<Settings> = { [Name in keyof Settings]: Name extends keyof AgentSettings ? SettingFacts : never };

/**
 * Settings with their questions, in the order in which they are asked. Settings without a question follow.
 */
export function asking<Settings extends Record<string, SettingFacts>>(
  described: Settings & Stored<Settings>,
  questions: { [Name in keyof Settings]?: Question },
): Settings {
  const settings: Settings = described;
  const asked = Object.entries(questions).map(([name, question]) => [
    name,
    { ...settings[name], ask: question },
  ]);
  return Object.assign(Object.fromEntries(asked), { ...settings, ...Object.fromEntries(asked) });
}

/** Objects to a list with too few entries. */
export const atLeast =
  (fewest: number, name: keyof AgentSettings, text: string) =>
  (agent: OnboardingConfig): Objection | false =>
    ((agent[name] as string[] | undefined)?.length ?? 0) < fewest && text;

/** Removes entries that differ from an earlier one only in upper and lower case. */
export const distinct = (entries: string[]): string[] => [
  ...Map.groupBy(entries, (entry) => entry.toLowerCase())
    .values()
    .map(([first]) => first),
];
