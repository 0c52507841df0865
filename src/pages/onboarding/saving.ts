// Stores the agent while it is being made: as a draft until it is finished, and only what changed, so that
// changes made elsewhere stay.

import type { AskingStep, IpcResult, OnboardingConfig, OneShotFlags } from '../../shared/shared.ts';
import { isSame, questionsOf, textsOf } from './answers.ts';
import { editor, hasNewVoice, onChange } from './editor.ts';

const AUTOSAVE_MS = 400;

/** What is stored, as far as the page knows. */
let baseline: Record<string, unknown> = {};
let pending: ReturnType<typeof setTimeout> | undefined;

type Saved = IpcResult<{ unchanged?: true }>;

export function startSaving(): void {
  onChange(() => {
    clearTimeout(pending);
    if (mayBeStored()) pending = setTimeout(flush, AUTOSAVE_MS);
  });
  // Closing the window loses nothing that was typed a moment ago. After this event it is too late to save.
  addEventListener('beforeunload', flush);
  document.addEventListener('visibilitychange', () => document.hidden && flush());
}

/** Stores what waits. If that fails, the changes go out with the next one. */
function flush(): void {
  if (pending !== undefined) persistOnboarding().catch(() => {});
}

/** A copy: later changes of the agent never reach it. */
export function setBaseline(stored: object): void {
  baseline = structuredClone(stored) as Record<string, unknown>;
}

export function getBaseline(): Record<string, unknown> {
  return baseline;
}

/** Names of the settings that differ from what is stored. */
export function changedEditorFields(agent: OnboardingConfig = editor.agent): string[] {
  return Object.keys(agent).filter(
    (name) => name !== 'agentId' && !name.startsWith('_') && !isSame(agent[name], baseline[name]),
  );
}

/** A user who only looks around has not chosen a skill, and leaves nothing behind. */
const mayBeStored = () => editor.isCommitted || editor.agent.onboardingComplete === true;

/** Stores what changed; an agent that is not finished stays a draft. */
export async function persistOnboarding(): Promise<Saved> {
  clearTimeout(pending);
  pending = undefined;
  if (!mayBeStored()) return { ok: true, unchanged: true };
  const agent = presentable();
  const fields = changedEditorFields(agent);
  if (fields.length === 0) return { ok: true, unchanged: true };
  const payload = structuredClone({ ...agent, _changedFields: fields });
  const answer = await tarvo.saveOnboardingConfig(payload);
  if (answer.ok) noteSaved(payload, fields);
  return answer;
}

const STEPS: AskingStep[] = ['persona', 'targeting', 'replies'];

/**
 * A typed address counts before its site was read; a setting that a finished agent needs is never emptied.
 */
function presentable(): OnboardingConfig {
  const { typedAddress } = editor;
  const researched = withoutResearch(editor.agent);
  const isTyped = !researched.productUrl && typedAddress;
  const agent = isTyped ? { ...researched, productUrl: typedAddress.trim() } : researched;
  if (!agent.onboardingComplete) return agent;
  const emptied = STEPS.flatMap((step) => {
    const isWhole = isComplete(agent, step);
    // A text without a usable entry does not empty its setting either.
    return questionsOf(agent, step).filter(
      ({ name }) => isEmpty(agent[name]) && (!isWhole || editor.typed[name]?.trim()),
    );
  });
  return Object.fromEntries(
    Object.entries(agent).filter(([key]) => !emptied.some(({ name }) => name === key)),
  );
}

const isEmpty = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0);

/** Only agents that post look things up before they write; earlier versions let others do so too. */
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

function noteSaved(payload: OnboardingConfig, fields: string[]): void {
  for (const name of fields) baseline[name] = payload[name];
}

/** Finishes the agent. Everything is sent for a new one, only the changes for an edited one. */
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
  if (answer.ok) noteSaved(payload, isEdited ? fields : Object.keys(agent));
  return answer;
}
