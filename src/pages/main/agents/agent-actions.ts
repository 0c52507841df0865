// The actions on an agent's card that every agent has.

import { html } from 'lit-html';
import { answerTo, type LiveAgent, platformFacts, runMode } from '../../../shared/shared.ts';
import { alertDialog, confirmDialog, isDone, type MenuItem, showSimpleToast } from '../../kit/kit.ts';
import { agentChanged, readAgent, readAgents, setRun, state } from '../state.ts';
import { showAgentCard } from './view.ts';

/** Agents that write to people finish the current person before they stop. */
export function stopButton({ id, platform }: LiveAgent) {
  const run = state.runs.get(id);
  const isLive = run === 'running' || run === 'stopping';
  // A run that is still waiting or held gets no button, since only 'running' and 'stopping' count
  // as live here. While the run is stopping, the button stays but is disabled, so that a second
  // click cannot send the request again.
  if (!isLive || platformFacts(platform)?.purpose !== 'message') return undefined;
  return html`<button class="button danger" ?disabled=${run === 'stopping'} @click=${() => stop(id)}>${
    run === 'stopping' ? 'Stopping…' : 'Stop'
  }</button>`;
}

export async function deleteAgent({ id, personaName }: LiveAgent): Promise<void> {
  const question = `Delete ${personaName?.trim() || 'this agent'}? This cannot be undone.`;
  if (!(await confirmDialog(question, { yes: 'Delete', danger: true }))) return;
  const answer = await answerTo(tarvo.deleteAgent(id));
  if (!answer.ok) return alertDialog(answer.error || 'Could not delete agent.');
  // The map changes only after the deletion has succeeded, and before the listeners are told,
  // because they draw from it. They get null instead of an id since the agent is gone; without an
  // id, the Agents tab draws its whole list.
  state.agentsMap.delete(id);
  agentChanged(null);
}

/** Opens the set-up in this window, with every setting of the agent. */
export function editItem({ id }: LiveAgent): MenuItem {
  return { label: 'Edit manually', icon: 'sliders', run: () => tarvo.openOnboarding(id) };
}

/** Undefined for agents whose texts always have to be reviewed. */
export function modeItem(agent: LiveAgent): MenuItem | undefined {
  const { id, platform } = agent;
  if (platformFacts(platform)?.reviewOnly) return undefined;
  // Only the step to automatic publishing asks for confirmation. The step back to review is
  // applied at once.
  return runMode(agent) === 'review'
    ? { label: 'Switch to auto-publish', icon: 'swap', run: () => publishUnread(agent) }
    : { label: 'Switch to review', icon: 'swap', run: () => changeMode(id, 'manual') };
}

async function publishUnread({ id, personaName }: LiveAgent): Promise<void> {
  const who = personaName?.trim() || 'this agent';
  const question = `Let ${who} publish by itself? From its next run on, you no longer read its texts first.`;
  if (await confirmDialog(question, { yes: 'Publish automatically', careful: true })) {
    await changeMode(id, 'auto');
  }
}

export function duplicateItem({ id }: LiveAgent): MenuItem {
  return { label: 'Duplicate', icon: 'copy', run: () => duplicate(id) };
}

export function deleteItem(agent: LiveAgent): MenuItem {
  return { label: 'Delete', icon: 'trash', danger: true, run: () => deleteAgent(agent) };
}

async function changeMode(agentId: string, approvalMode: 'auto' | 'manual'): Promise<void> {
  const answer = await answerTo(tarvo.applyAgentPatch({ agentId, patch: { approvalMode } }));
  if (!answer.ok) return alertDialog(answer.error || 'Could not change mode.');
  showSimpleToast(
    approvalMode === 'manual'
      ? 'Now saving drafts for review. Same schedule, nothing posts until you approve it.'
      : 'Now posting automatically. Same schedule.',
  );
  // The mode in `state` is not edited here. It is read again, and only after the change was
  // accepted.
  await readAgent(agentId);
}

async function duplicate(agentId: string): Promise<void> {
  const answer = await answerTo(tarvo.duplicateAgent(agentId));
  if (!answer.ok) return alertDialog(answer.error || 'Could not duplicate agent.');
  showSimpleToast("Duplicated — set to manual approval so it won't post in parallel.");
  // The copy has to be in `state` before its card can be shown, so these two calls must stay in
  // this order.
  await readAgents();
  showAgentCard(answer.agentId);
}

async function stop(agentId: string): Promise<void> {
  // Set before the request is sent, so that the button can show "Stopping…" while the answer is on
  // its way.
  setRun(agentId, 'stopping');
  if (await isDone(tarvo.stopAgentRun({ agentId }), 'Could not stop this run.')) {
    showSimpleToast('Stopping after the current person…');
  } else if (state.runs.has(agentId)) {
    // The request failed, so the button becomes usable again. If the run has ended in the
    // meantime, its entry is gone from `state.runs`, and setting it here would show a finished run
    // as running.
    setRun(agentId, 'running');
  }
}
