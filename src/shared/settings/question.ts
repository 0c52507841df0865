// How the set-up of an agent asks for a setting, and what it says around it.

import type { AgentSettings, OnboardingConfig } from '../records/records.ts';
import type { SettingFacts } from './setting.ts';

/** Steps of the set-up that ask for settings of the agent's kind. */
export type AskingStep = 'persona' | 'targeting' | 'replies';

/** A text, or one that begins with a few words in bold or is there only sometimes. */
export type Paragraph = string | { lead?: string; text: string; when?(agent: OnboardingConfig): boolean };

export interface Question {
  step: AskingStep;
  /** Of its control; the parts of a control have ids that begin with it. */
  id: string;
  /** Begins a part of the step. */
  heading?: string;
  label?: string;
  /** Beside the label, in a lower voice. */
  remark?: string;
  /** Before the control. */
  intro?: string;
  /** After the control. */
  hint?: Paragraph | Paragraph[];
  placeholder?: string;
  /** What a new agent begins with, where it is not what counts while nothing is stored. */
  start?: unknown;
  /** What an agent of an earlier version is shown with, where that is not what its runs read. */
  older?(agent: OnboardingConfig): unknown;
  /** Asked only then. */
  when?(agent: OnboardingConfig): boolean;

  /**
   * Texts are a `line` unless they need an `area`; lists have a row for each entry unless they are typed into a
   * `line` with commas or an `area` with line breaks. `own`: the page has a control for just this setting.
   */
  look?: 'line' | 'area' | 'select' | 'own';
  /** Lines of an area. */
  rows?: number;
  /** A password or the like. */
  secret?: true;
  /** What can be chosen: one for a text, several for a list. */
  cards?: Card[];
  /** Of a list with rows. */
  add?: string;
  sortable?: true;
  /** Shown in place of an empty list while the agent's voice is being worked out. */
  awaiting?: string;
  /** Where the first entry is searched, up to the words. */
  searchedAt?: { before: string; after: string };
  /** The user hears of what `clean` makes nothing of: "Enter the name of a subreddit instead of …". */
  wants?: string;
  /** Brings all entries to the form in which they are stored when the user goes on. */
  tidy?(entries: string[], agent: OnboardingConfig): string[];

  /** Of a number. */
  range?: [least: number, most: number];
  unit?: string;
  warning?: { above: number; text: string };
  /** What else changes when the user changes it. */
  brings?(value: unknown, agent: OnboardingConfig): Partial<OnboardingConfig>;
  /** Of a switch whose setting is a text. */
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
  /** Seen only on the way back. */
  isPassed?: true;
  /** In this order; the first objection keeps the user on the step, unless it is a question that they confirm. */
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

/** The same setting, which the set-up asks for. */
export const ask = <Value>(setting: SettingFacts<Value>, question: Question): SettingFacts<Value> => ({
  ...setting,
  ask: question,
});

/** Several settings with their questions, in the order in which they are asked; the others come after them. */
export function asking<Settings extends Record<string, SettingFacts>>(
  settings: Settings,
  questions: { [Name in keyof Settings]?: Question },
): Settings {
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

/** The first of those that differ in nothing but their capitals. */
export const distinct = (entries: string[]): string[] => [
  ...Map.groupBy(entries, (entry) => entry.toLowerCase())
    .values()
    .map(([first]) => first),
];
