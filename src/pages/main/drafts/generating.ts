// Generates several drafts at the user's request. Each one appears as soon as it is written.

import { html } from 'lit-html';
import { answerTo, type LiveAgent, platformFacts } from '../../../shared/shared.ts';
import { type Overlay, openModal, showSimpleToast, stepper } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import { drawQueueBar, onFilter } from '../queue/queue.ts';
import { state } from '../state.ts';
import { approvalAgents, draftsOf, readAllDrafts } from './known-drafts.ts';

const RANGE = [1, 5] as const;

/** How many drafts to generate. The question on the card and the bar above the queue share this number. */
let count = 3;
/** Agents that are currently generating drafts. */
const atWork = new Set<string>();
/** The queue is just being opened. The button does not say "Stop" yet, so another click must do nothing. */
let isOpening = false;

export function startGenerating(): void {
  tarvo.onBacklogGenStatus(({ agentId, active }) => mark(agentId, active));
  // Drafts may already be in progress since before the page was loaded.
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

/** Agents that answer other people first have to find posts. */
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

/** Undefined for an agent that publishes automatically and has no drafts left. */
export function generateControls(agentId: string) {
  if (!approvalAgents().some(({ id }) => id === agentId)) return undefined;
  const isAtWork = atWork.has(agentId);
  // While there are drafts to review, this button is not highlighted.
  const look = isAtWork || draftsOf(agentId).length > 0 ? '' : 'primary';
  return html`<div class="generate-controls">
    ${countStepper('queue-count-drafts', drawQueueBar)}
    <button class="button small ${look}" @click=${() => generate(agentId)}>${isAtWork ? 'Stop' : label(agentId)}</button>
  </div>`;
}

/** The menu item for agents that write public texts and ask first. */
export function generateItem({ id }: Pick<LiveAgent, 'id'>) {
  // If drafts are already being generated, shows them, with the button to stop.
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

/** Starts generating drafts, or stops it. */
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
  // Another batch may have been started by now.
  await readMark(agentId);
  if (!answer.ok && answer.error === 'already_generating') return;
  await readAllDrafts();
  if (!answer.ok) showSimpleToast(answer.error || 'Could not generate drafts.');
  else if (!answer.cancelled && answer.generatedCount === 0) {
    showSimpleToast(answer.obstacle || 'No matching posts found. Try again later.');
  }
}
