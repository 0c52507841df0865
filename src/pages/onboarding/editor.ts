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
  /** An agent that was stored before, finished or not. */
  isEdited: boolean;
  /** The user has settled on what the agent is to be: from then on it is stored. */
  isCommitted: boolean;
  /** Texts of boxes, as long as their settings have another form. */
  typed: Partial<Record<SettingName, string>>;
  /** An address of the product that was typed, but neither looked at nor settled. */
  typedAddress?: string;
  /** They came with the voice, and are of use once the agent is to look for posts and not for people. */
  spareKeywords?: string[];
  /** What the user has set on this page. */
  touched: Set<string>;
  /** The voice that the agent had when the page opened. */
  voiceBefore: string;
  /** With another voice, the user may want the agent to forget what it learned in the old one. */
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

/** Changes that the user made. */
export function change(changes: Partial<OnboardingConfig>): void {
  for (const name of Object.keys(changes)) editor.touched.add(name);
  Object.assign(editor.agent, changes);
  for (const listener of listeners) listener();
}

/** One answer, with what follows from it. */
export function answer(name: SettingName, value: unknown, question?: Question): void {
  change({ [name]: value, ...question?.brings?.(value, editor.agent) });
}

/** What is typed into a box, and what it means. */
export function type(name: SettingName, text: string, value: unknown): void {
  editor.typed[name] = text;
  change({ [name]: value });
}

export function typeAddress(text: string): void {
  editor.typedAddress = text;
  for (const listener of listeners) listener();
}

/** The agent with everything that stands in the boxes of the page. */
export function entered(): OnboardingConfig {
  const { agent, typedAddress } = editor;
  return typedAddress === undefined ? agent : { ...agent, productUrl: typedAddress };
}

/** Another skill has limits, tones and a mode of its own; those that the user chose stay. */
export function takeSkill(platform: OnboardingConfig['platform']): void {
  const { agent, touched } = editor;
  if (platform !== agent.platform) {
    const described = Object.entries<SettingFacts>(SETTINGS[skillOf(agent)]);
    // The goal is the user's, whatever the agent does for it.
    const own = described
      .filter(([name, { kind, ask }]) => name !== 'agentGoal' && (kind === 'number' || ask?.cards))
      .map(([name]) => name);
    // Nobody chose the mode of an agent that always asks first; elsewhere somebody did.
    const modes = platformFacts(agent.platform)?.reviewOnly ? ['approvalMode'] : [];
    for (const name of [...own, ...modes]) {
      if (touched.has(name)) continue;
      if (name in NEW_AGENT) agent[name] = (NEW_AGENT as OnboardingConfig)[name];
      // What is merely missing stays stored, and would be there again after a break.
      else if (agent[name] !== undefined) agent[name] = null;
    }
  }
  agent.platform = platform;
  if (platformFacts(platform)?.purpose === 'message') return;
  if (!agent.keywords?.length && editor.spareKeywords) agent.keywords = editor.spareKeywords;
  if (editor.typedAddress === undefined) return;
  // Here no site is looked at, and the address stands in an ordinary box, if anywhere.
  agent.productUrl = webAddress(editor.typedAddress) ?? '';
  editor.typedAddress = undefined;
}

export function hasNewVoice(): boolean {
  const { agent, voiceBefore } = editor;
  return agent.onboardingComplete === true && (agent.generatedPersona ?? '') !== voiceBefore;
}
