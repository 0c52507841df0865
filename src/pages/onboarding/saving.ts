// Saves the agent while it is being set up: as a draft until it is finished, and only changed fields, so that
// changes from elsewhere are kept.

import type { AskingStep, IpcResult, OnboardingConfig, OneShotFlags } from '../../shared/shared.ts';
import { emptiedAccount, isSame, questionsOf, textsOf } from './answers.ts';
import { editor, hasNewVoice, onChange } from './editor.ts';

const AUTOSAVE_MS = 400;

/** What is stored, according to the last save or load. */
let baseline: Record<string, unknown> = {};
let pending: ReturnType<typeof setTimeout> | undefined;

type Saved = IpcResult<{ unchanged?: true }>;

export function startSaving(): void {
  onChange(() => {
    clearTimeout(pending);
    if (mayBeStored()) pending = setTimeout(flush, AUTOSAVE_MS);
  });
  // Saves when the window is closed, so that no typed text is lost. After this event it would be too late.
  addEventListener('beforeunload', flush);
  document.addEventListener('visibilitychange', () => document.hidden && flush());
}

/** Saves pending changes now. If that fails, they are included in the next save. */
function flush(): void {
  if (pending !== undefined) persistOnboarding().catch(() => {});
}

/** Stores a copy, so that later changes of the agent do not affect it. */
export function setBaseline(stored: object): void {
  baseline = structuredClone(stored) as Record<string, unknown>;
}

export function getBaseline(): Record<string, unknown> {
  return baseline;
}

/** The names of the settings that differ from what is stored. */
export function changedEditorFields(agent: OnboardingConfig = editor.agent): string[] {
  return Object.keys(agent).filter(
    (name) => name !== 'agentId' && !name.startsWith('_') && !isSame(agent[name], baseline[name]),
  );
}

/** False until the user has chosen a skill, so that somebody who only looks around leaves no agent behind. */
const mayBeStored = () => editor.isCommitted || editor.agent.onboardingComplete === true;

/** Saves the changes. An unfinished agent stays a draft. */
export async function persistOnboarding(): Promise<Saved> {
  clearTimeout(pending);
  pending = undefined;
  if (!mayBeStored()) return { ok: true, unchanged: true };
  const agent = savableAgent();
  const fields = changedEditorFields(agent);
  if (fields.length === 0) return { ok: true, unchanged: true };
  const payload = structuredClone({ ...agent, _changedFields: fields });
  const answer = await tarvo.saveOnboardingConfig(payload);
  if (answer.ok) recordSaved(payload, fields);
  return answer;
}

const STEPS: AskingStep[] = ['persona', 'targeting', 'replies'];

/**
 * The agent in the form in which it may be saved. A typed address counts even if its site was not read, and
 * required settings of a finished agent are never emptied.
 */
function savableAgent(): OnboardingConfig {
  const { typedAddress } = editor;
  const researched = withoutResearch(editor.agent);
  const isTyped = !researched.productUrl && typedAddress;
  const agent = isTyped ? { ...researched, productUrl: typedAddress.trim() } : researched;
  if (!agent.onboardingComplete) return agent;
  const emptied = STEPS.flatMap((step) => {
    const isWhole = isComplete(agent, step);
    // A text without any valid entry does not empty its setting either.
    return questionsOf(agent, step).filter(
      ({ name }) =>
        isEmpty(agent[name]) &&
        (!isWhole || editor.typed[name]?.trim() || name === emptiedAccount(agent, baseline)),
    );
  });
  return Object.fromEntries(
    Object.entries(agent).filter(([key]) => !emptied.some(({ name }) => name === key)),
  );
}

const isEmpty = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0);

/** Only agents that write posts use web research. Earlier versions also stored the setting for others. */
function withoutResearch(agent: OnboardingConfig): OnboardingConfig {
  const isAsked = questionsOf(agent, 'replies').some(({ name }) => name === 'webResearchEnabled');
  return isAsked || !agent.webResearchEnabled
    ? agent
    : { ...agent, webResearchEnabled: false, researchGoal: '' };
}

function isComplete(agent: OnboardingConfig, step: AskingStep): boolean {
  const objections = textsOf(agent, step)?.checks?.map((check) => check(agent, agent)) ?? [];
  return objections.every(
    (objection) => !objection || (typeof objection === 'object' && 'question' in objection),
  );
}

function recordSaved(payload: OnboardingConfig, fields: string[]): void {
  for (const name of fields) baseline[name] = payload[name];
}

/** Finishes the agent. For a new one, all fields are sent; for an edited one, only the changes. */
export async function completeOnboardingSafely(flags: OneShotFlags = {}): Promise<IpcResult> {
  clearTimeout(pending);
  pending = undefined;
  const { isEdited, wantsReset, voiceBefore } = editor;
  const agent = withoutResearch(editor.agent);
  const resetLearning = wantsReset && hasNewVoice();
  const fields = changedEditorFields(agent);
  const payload = structuredClone({
    ...agent,
    ...flags,
    ...(isEdited && { _changedFields: fields, _voiceBefore: voiceBefore, resetLearning }),
  });
  const answer = await tarvo.completeOnboarding(payload);
  if (answer.ok) recordSaved(payload, isEdited ? fields : Object.keys(agent));
  return answer;
}
