// The steps of the set-up and their order. There are two paths, a chat with the model and the manual set-up,
// which share the last steps. Steps without a question for the chosen skill are skipped.

import { type AskingStep, SKILLS } from '../../shared/shared.ts';
import { alertDialog, confirmDialog } from '../kit/kit.ts';
import { answered, emptiedAccount, questionsOf, skillOf, textsOf, unusable } from './answers.ts';
import { agentWithTypedUrl, editor } from './editor.ts';
import { getBaseline, persistOnboarding } from './saving.ts';

export type Path = 'ai' | 'manual';

export interface Step {
  label: string;
  /** Identifies the panel and its buttons instead of the number. */
  key?: string;
  /** Shown above the title instead of the number. */
  eyebrow?: string;
  /** The step asks for settings that depend on the kind of agent. */
  asks?: AskingStep;
  title(): string;
  subtitle?(): string | undefined;
  body(): unknown;
  /** The button that continues. */
  next?: {
    id?: string;
    label(): string;
    canPress?(): boolean;
    /** True when the step is complete. */
    press(): Promise<boolean> | boolean;
  };
  /** The label of the button that goes back. */
  back?: string;
  /** Shown instead of the button that continues. */
  last?(): unknown;
  /** True while something is running that must not be interrupted. */
  isHeld?(): boolean;
  enter?(): void;
  leave?(): void;
}

let paths: Record<Path, Step[]> = { ai: [], manual: [] };
let steps = paths.manual;
let visited = new Set<Step>();
const listeners: (() => void)[] = [];
let current = 0;

export function setSteps(all: Record<Path, Step[]>): void {
  paths = all;
}

/** Starts one of the two paths. Default: with its first step. */
export function takePath(path: Path, number = 1): void {
  steps[current - 1]?.leave?.();
  steps = paths[path];
  current = 0;
  visited = new Set(steps.slice(0, number - 1));
  goTo(number);
}

export function onStep(listener: () => void): void {
  listeners.push(listener);
}

export const allSteps = (): readonly Step[] => steps;
export const currentStep = (): number => current;
export const currentPath = (): Path => (steps === paths.ai ? 'ai' : 'manual');
export const isHeld = (): boolean => steps[current - 1]?.isHeld?.() === true;
export const isDone = (number: number): boolean =>
  number < current && visited.has(steps[number - 1]) && !isLeftOut(number, -1);

/** Continues from a step, unless the user has already left it. */
export function continueFrom(step: Step): void {
  if (steps[current - 1] === step) goTo(neighbour(1));
}

/** Numbers begin with 1. Going forward saves the agent in the background. */
export function goTo(number: number): void {
  const { agent } = editor;
  if (current > 0 && number > current) {
    tarvo.trackEvent({
      event: 'onboarding_step_completed',
      properties: {
        step: current,
        build_mode: currentPath(),
        platform: agent.platform,
        ai_provider: agent.aiProvider ?? null,
        topics_count: agent.topics?.length ?? 0,
        has_persona: Boolean(agent.generatedPersona || agent.personaBio),
      },
    });
    persistOnboarding().catch(() => {}); // if it fails, the same fields are included in the next save
  }
  steps[current - 1]?.leave?.();
  current = number;
  visited.add(steps[number - 1]);
  steps[number - 1].enter?.();
  for (const listener of listeners) listener();
}

/** The number of the next or previous step that the agent's skill has. */
export function neighbour(direction: 1 | -1): number {
  let number = current + direction;
  while (isLeftOut(number, direction)) number += direction;
  return number;
}

function isLeftOut(number: number, direction: 1 | -1): boolean {
  const { asks } = steps[number - 1] ?? {};
  if (!asks || asks === 'persona') return false;
  const texts = SKILLS[skillOf(editor.agent)][asks as 'targeting' | 'replies'];
  return !texts || (direction === 1 && texts.isPassed === true);
}

/** Stores the answers of a step if they are valid. Otherwise tells the user what is wrong. */
export async function settle(step: AskingStep): Promise<boolean> {
  const { agent } = editor;
  if (agent.onboardingComplete && !isTouched(step)) return true;
  const asked = questionsOf(agent, step);
  const emptied = emptiedAccount(agent, getBaseline());
  const account = asked.find(({ name }) => name === emptied);
  const wrong = account
    ? `Enter ${account.question.wants}. Without it, the agent would publish from whichever account is logged in.`
    : unusable(agent, asked, editor.typed);
  if (wrong) {
    await alertDialog(wrong);
    return false;
  }
  const next = answered(agentWithTypedUrl(), step, agent);
  for (const check of textsOf(agent, step)?.checks ?? []) {
    const objection = check(next, agent);
    if (!objection) continue;
    if (typeof objection === 'object' && 'question' in objection) {
      if (await confirmDialog(objection.question, { yes: 'Continue' })) continue;
      return false;
    }
    if (typeof objection === 'object') Object.assign(agent, objection.changes);
    for (const listener of listeners) listener();
    await alertDialog(typeof objection === 'object' ? objection.text : objection);
    return false;
  }
  Object.assign(agent, next);
  editor.typed = {}; // the fields show the stored values
  return true;
}

/** If the user only looks at a finished agent, nothing is changed. */
function isTouched(step: AskingStep): boolean {
  const { agent, touched, typedAddress } = editor;
  return (
    questionsOf(agent, step).some(({ name }) => touched.has(name)) ||
    (step === 'targeting' && typedAddress !== undefined)
  );
}
