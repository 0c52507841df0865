// Drafts on demand: the user asks an agent for a few at once, and sees each one as soon as it is written.

import { html } from 'lit-html';
import { answerTo, type LiveAgent, platformFacts } from '../../../shared/shared.ts';
import { type Overlay, openModal, showSimpleToast, stepper } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import { drawQueueBar, onFilter } from '../queue/queue.ts';
import { state } from '../state.ts';
import { approvalAgents, draftsOf, readAllDrafts } from './known-drafts.ts';

const RANGE = [1, 5] as const;

/** How many drafts to write: one number for the question on the card and for the bar of the queue. */
let count = 3;
/** Agents that are writing several drafts right now. */
const atWork = new Set<string>();
/** The queue is being opened. The button does not say "Stop" yet, so a second press does nothing. */
let isOpening = false;

export function startGenerating(): void {
  tarvo.onBacklogGenStatus(({ agentId, active }) => mark(agentId, active));
  // A batch may have begun before the page was loaded, so ask for it.
  onFilter((agentId) => {
    if (agentId !== 'all') readMark(agentId);
  });
}

async function readMark(agentId: string): Promise<void> {
  const answer = await answerTo(tarvo.isBacklogGenerating({ agentId }));
  mark(agentId, answer.ok && answer.active);
}

function mark(agentId: string, isAtWork: boolean): void {
  if (isAtWork) atWork.add(agentId);
  else atWork.delete(agentId);
  drawQueueBar();
}

/** Agents that answer other people have to find posts first. */
function label(agentId: string): string {
  const platform = state.agentsMap.get(agentId)?.platform;
  return platformFacts(platform)?.purpose === 'reply' ? 'Find posts' : 'Generate drafts';
}

function countStepper(id: string, draw: () => void) {
  const change = (value: number) => {
    count = value;
    draw();
  };
  return stepper({ id, label: 'Drafts', value: count, range: RANGE, change });
}

/** Undefined for an agent that neither asks first nor holds drafts. */
export function generateControls(agentId: string) {
  if (!approvalAgents().some(({ id }) => id === agentId)) return undefined;
  const isAtWork = atWork.has(agentId);
  // While there are drafts to read, this is not the next thing to do.
  const look = isAtWork || draftsOf(agentId).length > 0 ? '' : 'primary';
  return html`<div class="generate-controls">
    ${countStepper('queue-count-drafts', drawQueueBar)}
    <button class="button small ${look}" @click=${() => generate(agentId)}>${isAtWork ? 'Stop' : label(agentId)}</button>
  </div>`;
}

/** The menu item for agents that write in public and ask first. */
export function generateItem({ id }: Pick<LiveAgent, 'id'>) {
  // If a batch is under way, show it, with the button that ends it.
  return { label: label(id), run: () => (atWork.has(id) ? showActionsPane(id) : askHowMany(id)) };
}

function askHowMany(agentId: string): void {
  const modal: Overlay = openModal({
    id: 'generate-modal',
    title: label(agentId),
    size: 'narrow',
    body: () => html`<div class="generate-question">
      <p>How many drafts should this agent find or generate?</p>
      ${countStepper('generate-count', () => modal.draw())}
    </div>`,
    actions: () => html`<button class="button" @click=${() => modal.close()}>Cancel</button>
      <button class="button primary" autofocus @click=${() => {
        modal.close();
        generate(agentId);
      }}>Continue</button>`,
  });
}

/** Starts a batch, or ends the one that is under way. */
async function generate(agentId: string): Promise<void> {
  if (isOpening) return;
  isOpening = true;
  await showActionsPane(agentId).finally(() => {
    isOpening = false;
  });
  if (atWork.has(agentId)) {
    await tarvo.cancelBacklogGeneration({ agentId });
    return;
  }
  mark(agentId, true);
  const answer = await answerTo(tarvo.generateBacklog({ agentId, count }));
  // Another batch may be under way by now.
  await readMark(agentId);
  if (!answer.ok && answer.error === 'already_generating') return;
  await readAllDrafts();
  if (!answer.ok) showSimpleToast(answer.error || 'Could not generate drafts.');
  else if (!answer.cancelled && answer.generatedCount === 0) {
    showSimpleToast('No matching posts found. Try again later.');
  }
}
