// How the set-up of an agent asks for a setting, and what it says around it.

import type { AgentSettings, OnboardingConfig } from '../records/records.ts';
import type { SettingFacts } from './setting.ts';

/** Steps of the set-up that ask for settings of the agent's kind. */
export type AskingStep = 'persona' | 'targeting' | 'replies';

/** A text, or one that begins with a few words in bold or is there only sometimes. */
export type Paragraph = string | { lead?: string; text: string; when?(agent: OnboardingConfig): boolean };

export interface Question {
  step: AskingStep;
  /** Id of the control; the ids of its parts begin with it. */
  id: string;
  /** Heading of a new part of the step. */
  heading?: string;
  label?: string;
  /** Text beside the label, less prominent. */
  remark?: string;
  /** Text before the control. */
  intro?: string;
  /** Text after the control. */
  hint?: Paragraph | Paragraph[];
  placeholder?: string;
  /** Value that a new agent begins with, where it differs from the setting's default. */
  start?: unknown;
  /** Value shown for an agent of an earlier version, where it differs from what its runs read. */
  older?(agent: OnboardingConfig): unknown;
  /** The question is asked only when this is true. */
  when?(agent: OnboardingConfig): boolean;

  /**
   * Texts are a `line` unless they need an `area`; lists have a row for each entry unless they are typed into
   * a `line` with commas or an `area` with line breaks. `own`: the page has a control for just this setting.
   */
  look?: 'line' | 'area' | 'select' | 'own';
  /** Lines of an area. */
  rows?: number;
  /** A password or the like. */
  secret?: true;
  /** What can be chosen: one for a text, several for a list. */
  cards?: Card[];
  /** Label of the button that adds a row to a list. */
  add?: string;
  sortable?: true;
  /** Shown in place of an empty list while the agent's voice is being worked out. */
  awaiting?: string;
  /** Address at which the first entry is searched, before and after its words. */
  searchedAt?: { before: string; after: string };
  /** What is asked for when `clean` cannot read an entry: "Enter the name of a subreddit instead of …". */
  wants?: string;
  /** Brings all entries to the form in which they are stored when the user goes on. */
  tidy?(entries: string[], agent: OnboardingConfig): string[];

  /** Limits of a number. */
  range?: [least: number, most: number];
  unit?: string;
  warning?: { above: number; text: string };
  /** Other settings that change when the user changes this one. */
  brings?(value: unknown, agent: OnboardingConfig): Partial<OnboardingConfig>;
  /** Stored texts of a switch whose setting is a text. */
  values?: { on: string; off: string };
}

export interface Card {
  value: string;
  name: string;
  text?: string;
  badge?: string;
  warning?: string;
}

/** What the user hears when a step is not complete. */
export type Objection = string | { question: string } | { text: string; changes: Partial<AgentSettings> };

export interface StepTexts {
  title: string;
  subtitle?: string;
  tip?: string;
  /** After the last question. */
  closing?: string;
  /** The step is skipped on the way forward, and seen only on the way back. */
  isPassed?: true;
  /** The first objection keeps the user on the step, unless it is a question that they confirm. */
  checks?: Check[];
  /** What follows from the answers; `before` is the agent without them. */
  settles?(agent: OnboardingConfig, before: OnboardingConfig): Partial<OnboardingConfig>;
}

export type Check = (agent: OnboardingConfig, before: OnboardingConfig) => Objection | undefined | false;

/** One thing that an agent can do, as the user picks it. */
export interface Skill {
  group: 'Twitter / X' | 'Reddit' | 'LinkedIn' | 'Meta';
  label: string;
  about: string;
  isBeta?: true;
  /** Left out by agents that have nothing to ask there. */
  targeting?: StepTexts;
  replies?: StepTexts;
}

/** Adds the question with which the set-up asks for a setting. */
export const ask = <Value>(setting: SettingFacts<Value>, question: Question): SettingFacts<Value> => ({
  ...setting,
  ask: question,
});

/** The record of an agent has to name each of its settings (`records/agent.ts`): no other is stored. */
type Stored<Settings> = { [Name in keyof Settings]: Name extends keyof AgentSettings ? SettingFacts : never };

/** Settings with their questions, in the order in which they are asked; the others come after them. */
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

/** Objects to a list that has too few entries. */
export const atLeast =
  (fewest: number, name: keyof AgentSettings, text: string) =>
  (agent: OnboardingConfig): Objection | false =>
    ((agent[name] as string[] | undefined)?.length ?? 0) < fewest && text;

/** Keeps the first of all entries that differ only in their capitals. */
export const distinct = (entries: string[]): string[] => [
  ...Map.groupBy(entries, (entry) => entry.toLowerCase())
    .values()
    .map(([first]) => first),
];
