// Decides what a step of the set-up asks, shows and stores, based only on the descriptions of the settings.

import {
  type Agent,
  type AgentSettings,
  type AskingStep,
  accountFacts,
  type OnboardingConfig,
  type Question,
  SETTINGS,
  type SettingFacts,
  SKILLS,
  type SkillKey,
  type StepTexts,
  valueFor,
  withoutEmpty,
} from '../../shared/shared.ts';

export type SettingName = keyof AgentSettings & string;

export interface Asked {
  name: SettingName;
  facts: SettingFacts;
  question: Question;
}

/** The questions of a step, in their order. */
export function questionsOf(agent: OnboardingConfig, step: AskingStep): Asked[] {
  const all = Object.entries<SettingFacts>(SETTINGS[skillOf(agent)]);
  return all.flatMap(([name, facts]) =>
    facts.ask?.step === step && (facts.ask.when?.(agent) ?? true)
      ? [{ name: name as SettingName, facts, question: facts.ask }]
      : [],
  );
}

export function skillOf({ platform }: OnboardingConfig): SkillKey {
  return platform && platform in SKILLS ? (platform as SkillKey) : 'twitter-post';
}

/** The setting with the words by which the agent finds people. */
export function searchWordsOf(agent: OnboardingConfig): 'dmKeywords' | 'keywords' {
  return 'dmKeywords' in SETTINGS[skillOf(agent)] ? 'dmKeywords' : 'keywords';
}

export function textsOf(agent: OnboardingConfig, step: AskingStep): StepTexts | undefined {
  return step === 'persona' ? PERSONA : SKILLS[skillOf(agent)][step];
}

const PERSONA: StepTexts = {
  title: 'Tell us about your brand',
  subtitle:
    'This could be you, your company, or a persona - whoever the agent speaks as. The more context you give, the more authentic it sounds.',
  checks: [
    ({ personaName, personaBio }) =>
      (!personaName?.trim() || !personaBio?.trim()) &&
      'Please enter your name and a description of yourself.',
    ({ platform, twitterHandle }) =>
      (platform === 'twitter-reply' || platform === 'twitter-dm') &&
      !twitterHandle &&
      'Please enter your Twitter handle, so that nobody hears from your account twice.',
    ({ platform, instagramHandle }) =>
      platform === 'instagram-dm' &&
      !instagramHandle &&
      'Enter a valid Instagram handle, using letters, numbers, periods, or underscores.',
  ],
};

/** The value in a control: the stored or chosen one, or else the initial value, or else the default. */
export function shownValue(agent: OnboardingConfig, { name, facts, question }: Asked): unknown {
  const stored = agent[name];
  if (facts.kind === 'list' && Array.isArray(stored)) return stored;
  if (facts.kind === 'text' && stored !== undefined && stored !== null) return stored;
  if (stored !== undefined && stored !== null && stored !== '') {
    // Shows the number that the user has set, without the limits that apply in a run.
    return facts.kind === 'number' ? within(question.range, Number(stored) || Number(facts.unset)) : stored;
  }
  if (facts.kind === 'data' && stored === '') return stored;
  if (agent.onboardingComplete) return question.older?.(agent) ?? valueFor(facts, agent as Agent, name);
  return question.start ?? valueFor(facts, agent as Agent, name);
}

function within([min, max]: [number, number] = [-Infinity, Infinity], value: number): number {
  return Math.min(Math.max(value, min), max);
}

/**
 * The agent after the user has clicked "Next": it gets the values that the step shows. `before` is the agent
 * without unfinished input. A finished agent does not get defaults that were only shown.
 */
export function answered(agent: OnboardingConfig, step: AskingStep, before = agent): OnboardingConfig {
  const answers: OnboardingConfig = {};
  for (const asked of questionsOf(agent, step)) {
    const { name, facts, question } = asked;
    if (question.look === 'own') continue;
    const shown = shownValue(agent, asked);
    const value = facts.kind === 'list' ? tidied(asked, shown as string[], agent) : shown;
    if (agent.onboardingComplete && agent[name] === undefined && isSame(value, known(asked, agent))) continue;
    answers[name] = value as never;
  }
  const settled = { ...agent, ...answers };
  return { ...settled, ...textsOf(agent, step)?.settles?.(settled, before) };
}

const known = ({ name, facts }: Asked, agent: OnboardingConfig) => valueFor(facts, agent as Agent, name);

/** Whether both values would be stored as the same text. A missing value equals an empty one. */
export function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
}

/** The setting with the agent's own account, if it was emptied although the agent needs one. */
export function emptiedAccount(agent: OnboardingConfig, stored: OnboardingConfig): SettingName | undefined {
  const { setting, isOptional } = accountFacts(agent.platform) ?? {};
  const isNeeded = setting && agent.onboardingComplete && !isOptional;
  return isNeeded && stored[setting] && !agent[setting] ? setting : undefined;
}

/** The entries of a list that is typed into a text field. Addresses may contain commas. */
export const entriesOf = (text: string, { look }: Question): string[] =>
  withoutEmpty(text.split(look === 'area' ? /\n|,\s+|,(?=https?:)/ : /[\n,]/));

/** Shows the first entry that the setting cannot store. Otherwise it would disappear without a message. */
export function unusable(
  agent: OnboardingConfig,
  asked: Asked[],
  typed: Partial<Record<SettingName, string>>,
): string | undefined {
  for (const { name, facts, question } of asked) {
    if (!question.wants) continue;
    const text = typed[name]?.trim();
    const entries =
      facts.kind === 'text'
        ? withoutEmpty([text])
        : text
          ? entriesOf(text, question)
          : withoutEmpty(agent[name]);
    const wrong = entries.find((entry) => !facts.clean?.(entry));
    if (wrong) return `Enter ${question.wants} instead of "${wrong}".`;
  }
  return undefined;
}

function tidied({ facts, question }: Asked, entries: string[], agent: OnboardingConfig): string[] {
  const { clean = (entry: string) => entry } = facts;
  const texts = withoutEmpty(withoutEmpty(entries).map(clean));
  return question.tidy ? question.tidy(texts, agent) : texts;
}
