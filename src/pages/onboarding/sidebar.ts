// The list of the steps, and the button back to the agents.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../shared/shared.ts';
import { appLogo, confirmDialog, icon, region, workButton } from '../kit/kit.ts';
import { hasUnsavedChat } from './ai/interview.ts';
import { build } from './build-mode.ts';
import { persistOnboarding } from './saving.ts';
import { allSteps, currentStep, goTo, isDone, isHeld } from './steps.ts';
import './sidebar.css';

export const sidebar = region(
  () => html`<aside class="sidebar">
    <p class="word-mark">${appLogo()}Tarvo AI</p>
    <nav aria-label="Steps"><ol>${allSteps().map(({ label }, index) => row(label, index + 1))}</ol></nav>
    <footer>
      ${
        maySwitch()
          ? html`<button type="button" class="button quiet" id="btn-switch-manual" @click=${switchToManual}>${icon('sliders')} Switch to manual setup</button>`
          : nothing
      }
      <p class="hint">Setup takes about 5 minutes. You can always change these settings later.</p>
      ${workButton({ id: 'btn-back-to-agents', label: html`${icon('left')} Back to Agents`, look: 'quiet', run: () => leave() })}
    </footer>
  </aside>`,
);

/**
 * The steps on which the user can switch between chat and manual set-up. After the chat, switching would
 * discard its result.
 */
const SWITCHING = ['site', 'goal', 'skill', 'chat'];
const maySwitch = () => SWITCHING.includes(allSteps()[currentStep() - 1]?.key ?? '');

function row(label: string, number: number) {
  const isCurrent = number === currentStep();
  const done = isDone(number);
  return html`<li>
    <button
      type="button"
      class="step-row ${done ? 'done' : ''}"
      aria-current=${isCurrent ? 'step' : nothing}
      ?disabled=${!done || isHeld()}
      @click=${() => goTo(number)}
    ><i>${done ? icon('check') : nothing}</i>${label}</button>
  </li>`;
}

async function switchToManual(): Promise<void> {
  const question = 'Switch to manual setup? Your answers to Tarvo AI are not carried over.';
  if (!hasUnsavedChat() || (await confirmDialog(question, { danger: true, yes: 'Switch' }))) build('manual');
}

/** Leaves the set-up, for the agents or another page. */
export async function leave(open: () => Promise<unknown> = () => tarvo.openDashboard()): Promise<void> {
  const question = 'Leave the setup? There is no agent yet, and your answers to Tarvo AI are not kept.';
  if (hasUnsavedChat() && !(await confirmDialog(question, { danger: true, yes: 'Leave' }))) return;
  const saved = await answerTo(persistOnboarding());
  if (!saved.ok) {
    // Saving may be impossible for ever, for example if another program has deleted the agent. The user must
    // still be able to leave.
    const reason = saved.error || 'Something went wrong.';
    const anyway = `Your changes could not be saved: ${reason}\n\nLeave without them?`;
    if (!(await confirmDialog(anyway, { danger: true, yes: 'Leave' }))) return;
  }
  await open();
}
