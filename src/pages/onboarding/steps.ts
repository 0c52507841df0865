// The steps of the set-up, one at a time, and the way from one to the next: each skill leaves out those that
// have nothing to ask.

import { type AskingStep, SKILLS } from '../../shared/shared.ts';
import { alertDialog, confirmDialog } from '../kit/kit.ts';
import { answered, questionsOf, skillOf, textsOf } from './answers.ts';
import { editor, entered } from './editor.ts';
import { persistOnboarding } from './saving.ts';

export interface Step {
  label: string;
  /** Asks for settings of the agent's kind. */
  asks?: AskingStep;
  title(): string;
  subtitle?(): string | undefined;
  body(): unknown;
  /** The button that goes on. */
  next?: {
    label(): string;
    canPress?(): boolean;
    /** True when the step is done. */
    press(): Promise<boolean> | boolean;
  };
  /** In place of the button that goes on. */
  last?(): unknown;
  enter?(): void;
  leave?(): void;
}

const steps: Step[] = [];
const visited = new Set<number>();
const listeners: (() => void)[] = [];
let current = 0;

export function setSteps(all: Step[]): void {
  steps.push(...all);
}

export function onStep(listener: () => void): void {
  listeners.push(listener);
}

export const allSteps = (): readonly Step[] => steps;
export const currentStep = (): number => current;
export const isDone = (number: number): boolean =>
  number < current && visited.has(number) && !isLeftOut(number, -1);

/** Numbers begin with 1. Going on stores the agent; nobody waits for it. */
export function goTo(number: number): void {
  const { agent } = editor;
  if (current > 0 && number > current) {
    tarvo.trackEvent({
      event: 'onboarding_step_completed',
      properties: {
        step: current,
        platform: agent.platform,
        ai_provider: agent.aiProvider ?? null,
        topics_count: agent.topics?.length ?? 0,
        has_persona: Boolean(agent.generatedPersona || agent.personaBio),
      },
    });
    persistOnboarding().catch(() => {}); // the same fields go out with the next one
  }
  steps[current - 1]?.leave?.();
  current = number;
  visited.add(number);
  steps[number - 1].enter?.();
  for (const listener of listeners) listener();
}

/** Where the agent's skill goes on, or came from. */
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

/** Takes the answers of a step when nothing speaks against them; what does is told to the user. */
export async function settle(step: AskingStep): Promise<boolean> {
  const { agent } = editor;
  if (agent.onboardingComplete && !isTouched(step)) return true;
  const next = answered(entered(), step, agent);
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
  editor.typed = {}; // boxes show what became of them
  return true;
}

/** Whoever only looks around in a finished agent changes nothing. */
function isTouched(step: AskingStep): boolean {
  const { agent, touched, typedAddress } = editor;
  return (
    questionsOf(agent, step).some(({ name }) => touched.has(name)) ||
    (step === 'targeting' && typedAddress !== undefined)
  );
}
