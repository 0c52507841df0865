// The last step: the new agent does one real piece of its work while the user watches, and then starts
// working. For an agent that was already finished, the step only asks for the schedule.

import { html, nothing } from 'lit-html';
import { workButton } from '../../kit/kit.ts';
import { editor } from '../editor.ts';
import {
  enterFinish,
  launchButton,
  scheduleChoice,
  scheduleQuestion,
  startFinish,
} from '../finish/finish.ts';
import type { Step } from '../steps.ts';
import { canSkip, currentAttempt, enterTrial, leaveTrial, skip, startTrials } from './attempt.ts';
import { startTrialLog } from './log.ts';
import { outcome, stage } from './stage.ts';

const isTried = () => !editor.agent.onboardingComplete;
/** The trial, while any of it is visible. */
const running = () => {
  const attempt = currentAttempt();
  return isTried() && attempt?.phase !== 'over' ? attempt : undefined;
};

const isProud = () => {
  const { isApproved, isSkipped, result } = currentAttempt() ?? {};
  return isTried() && isApproved === true && !isSkipped && result?.ok !== false;
};

export function trialStep(draw: () => void): Step {
  let wasRunning = false;
  const redraw = () => {
    if (wasRunning && !running()) enterFinish();
    wasRunning = running() !== undefined;
    draw();
    // The clicked button was removed, so the focus would return to the top of the window.
    if (document.activeElement === document.body) document.getElementById('trial-draft')?.focus();
  };
  startTrials(redraw);
  startFinish(draw);
  startTrialLog();
  return {
    get label() {
      return isTried() ? 'Trial Run' : 'Schedule';
    },
    title() {
      if (running()) return 'Live trial run';
      if (!isTried()) return 'When your agent runs';
      return isProud() ? "Here's what I did" : 'Set your schedule and save';
    },
    subtitle: () => running()?.kind.intro ?? (isTried() ? undefined : scheduleQuestion()),
    body() {
      const attempt = running();
      if (attempt) return stage(attempt);
      const last = isTried() ? currentAttempt() : undefined;
      if (!last) return scheduleChoice();
      return html`${outcome(last)}
        <h2 class="part">When your agent runs <small>${scheduleQuestion()}</small></h2>
        ${scheduleChoice()}`;
    },
    last() {
      const attempt = running();
      if (!attempt) return launchButton(isProud() ? currentAttempt()?.kind.launch : undefined);
      return canSkip(attempt)
        ? workButton({ id: 'btn-skip-trial', label: 'Save and Run Later', run: async () => skip() })
        : nothing;
    },
    isHeld: () => running()?.phase === 'executing',
    enter() {
      if (isTried()) enterTrial();
      if (!running()) enterFinish();
    },
    leave() {
      if (isTried()) leaveTrial();
    },
  };
}
