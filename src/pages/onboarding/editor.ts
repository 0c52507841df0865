// The agent that is being set up, and what else the page knows about it.

import {
  NEW_AGENT,
  type OnboardingConfig,
  platformFacts,
  type Question,
  SETTINGS,
  type SettingFacts,
  webAddress,
} from '../../shared/shared.ts';
import { type SettingName, skillOf } from './answers.ts';

interface Editor {
  agent: OnboardingConfig & { agentId: string };
  /** True if the agent was stored before, finished or not. */
  isEdited: boolean;
  /** The user has decided on a kind of agent. From then on, the agent is stored. */
  isCommitted: boolean;
  /** The text in fields whose settings are stored in another form, such as lists. */
  typed: Partial<Record<SettingName, string>>;
  /** A typed address of the product whose site was not read yet. */
  typedAddress?: string;
  /**
   * Keywords that were generated together with the voice. They are used if the user switches to an agent that
   * looks for posts instead of people.
   */
  spareKeywords?: string[];
  /** The names of settings that the user has changed on this page. */
  touched: Set<string>;
  /**
   * How the company was described when its site became known. With another description, the site may be that of
   * another company. Undefined if the user has entered or confirmed the site in this set-up.
   */
  siteDescribedAs?: string;
  /** The agent's voice when the page was opened. */
  voiceBefore: string;
  /** The user wants the agent to forget what it learned with its old voice. */
  wantsReset: boolean;
}

export const editor: Editor = {
  agent: { agentId: '' },
  isEdited: false,
  isCommitted: false,
  typed: {},
  touched: new Set(),
  voiceBefore: '',
  wantsReset: true,
};

const listeners: (() => void)[] = [];

/** Called after the user has changed the agent. */
export function onChange(listener: () => void): void {
  listeners.push(listener);
}

/** Applies changes made by the user. */
export function change(changes: Partial<OnboardingConfig>): void {
  for (const name of Object.keys(changes)) editor.touched.add(name);
  Object.assign(editor.agent, changes);
  for (const listener of listeners) listener();
}

/** Stores an answer, and the changes that follow from it. */
export function answer(name: SettingName, value: unknown, question?: Question): void {
  change({ [name]: value, ...question?.brings?.(value, editor.agent) });
}

/** Stores the text of a field and the value that it stands for. */
export function type(name: SettingName, text: string, value: unknown): void {
  editor.typed[name] = text;
  change({ [name]: value });
}

export function typeAddress(text: string): void {
  editor.typedAddress = text;
  for (const listener of listeners) listener();
}

/** The agent including the typed address of the product. */
export function agentWithTypedUrl(): OnboardingConfig {
  const { agent, typedAddress } = editor;
  return typedAddress === undefined ? agent : { ...agent, productUrl: typedAddress };
}

/**
 * Changes the kind of agent. Each kind has its own limits, tones and mode; values that the user has chosen
 * are kept.
 */
export function takeSkill(platform: OnboardingConfig['platform']): void {
  const { agent, touched } = editor;
  if (platform !== agent.platform) {
    const described = Object.entries<SettingFacts>(SETTINGS[skillOf(agent)]);
    // The goal was chosen by the user, and applies to every kind.
    const own = described
      .filter(([name, { kind, ask }]) => name !== 'agentGoal' && (kind === 'number' || ask?.cards))
      .map(([name]) => name);
    // For a kind that always asks first, the mode was not the user's choice, so it is reset too.
    const modes = platformFacts(agent.platform)?.reviewOnly ? ['approvalMode'] : [];
    for (const name of [...own, ...modes]) {
      if (touched.has(name)) continue;
      if (name in NEW_AGENT) agent[name] = (NEW_AGENT as OnboardingConfig)[name];
      // Null instead of undefined, since an undefined setting stays stored and would return when the set-up
      // is resumed.
      else if (agent[name] !== undefined) agent[name] = null;
    }
  }
  agent.platform = platform;
  if (platformFacts(platform)?.purpose === 'message') return;
  if (!agent.keywords?.length && editor.spareKeywords) agent.keywords = editor.spareKeywords;
  if (editor.typedAddress === undefined) return;
  // Agents of this kind do not read a site. If the address is needed at all, it is in a normal field.
  agent.productUrl = webAddress(editor.typedAddress) ?? '';
  editor.typedAddress = undefined;
}

export function hasNewVoice(): boolean {
  const { agent, voiceBefore } = editor;
  return agent.onboardingComplete === true && (agent.generatedPersona ?? '') !== voiceBefore;
}
