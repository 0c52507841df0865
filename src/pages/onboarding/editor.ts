// The agent as the user is making it, and what the page knows about it besides.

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
  /** The agent was stored before, finished or not. */
  isEdited: boolean;
  /** The user has decided what the agent is to be: from then on it is stored. */
  isCommitted: boolean;
  /** The text in boxes whose settings are stored in another form, such as lists. */
  typed: Partial<Record<SettingName, string>>;
  /** An address of the product that was typed, while its site was not read and the user has not gone on. */
  typedAddress?: string;
  /**
   * Keywords that came with the voice. They are used once the agent is to look for posts and not for people.
   */
  spareKeywords?: string[];
  /** Names of the settings that the user has set on this page. */
  touched: Set<string>;
  /** The voice that the agent had when the page opened. */
  voiceBefore: string;
  /** The user wants the agent to forget what it learned in its old voice. */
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

/** Stores changes that the user made. */
export function change(changes: Partial<OnboardingConfig>): void {
  for (const name of Object.keys(changes)) editor.touched.add(name);
  Object.assign(editor.agent, changes);
  for (const listener of listeners) listener();
}

/** Stores one answer, with what follows from it. */
export function answer(name: SettingName, value: unknown, question?: Question): void {
  change({ [name]: value, ...question?.brings?.(value, editor.agent) });
}

/** Keeps a text that is typed into a box, and the value it stands for. */
export function type(name: SettingName, text: string, value: unknown): void {
  editor.typed[name] = text;
  change({ [name]: value });
}

export function typeAddress(text: string): void {
  editor.typedAddress = text;
  for (const listener of listeners) listener();
}

/** The agent with everything that is in the boxes of the page. */
export function entered(): OnboardingConfig {
  const { agent, typedAddress } = editor;
  return typedAddress === undefined ? agent : { ...agent, productUrl: typedAddress };
}

/** Another skill has limits, tones and a mode of its own; the values that the user chose stay. */
export function takeSkill(platform: OnboardingConfig['platform']): void {
  const { agent, touched } = editor;
  if (platform !== agent.platform) {
    const described = Object.entries<SettingFacts>(SETTINGS[skillOf(agent)]);
    // The goal is the user's, whatever the agent does for it.
    const own = described
      .filter(([name, { kind, ask }]) => name !== 'agentGoal' && (kind === 'number' || ask?.cards))
      .map(([name]) => name);
    // The mode of an agent that always asks first was not chosen; any other was.
    const modes = platformFacts(agent.platform)?.reviewOnly ? ['approvalMode'] : [];
    for (const name of [...own, ...modes]) {
      if (touched.has(name)) continue;
      if (name in NEW_AGENT) agent[name] = (NEW_AGENT as OnboardingConfig)[name];
      // Null, not undefined: an undefined setting stays stored, and would be back when the set-up is resumed.
      else if (agent[name] !== undefined) agent[name] = null;
    }
  }
  agent.platform = platform;
  if (platformFacts(platform)?.purpose === 'message') return;
  if (!agent.keywords?.length && editor.spareKeywords) agent.keywords = editor.spareKeywords;
  if (editor.typedAddress === undefined) return;
  // Agents of this skill read no site; if the address is asked for at all, it is in an ordinary box.
  agent.productUrl = webAddress(editor.typedAddress) ?? '';
  editor.typedAddress = undefined;
}

export function hasNewVoice(): boolean {
  const { agent, voiceBefore } = editor;
  return agent.onboardingComplete === true && (agent.generatedPersona ?? '') !== voiceBefore;
}
