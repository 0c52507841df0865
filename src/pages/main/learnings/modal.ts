// The modal with the rules that agents have learned, and the setting for how much they learn.

import { html } from 'lit-html';
import { type AgentLearnings, answerTo, type LearningMode } from '../../../shared/shared.ts';
import {
  confirmDialog,
  emptyState,
  failedState,
  isDone,
  loadingState,
  type Overlay,
  openModal,
  tabs,
} from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { state } from '../state.ts';
import { learningModeOf, modes, primeLearningMode, readLearningMode } from './modes.ts';
import { agentRules } from './rules.ts';
import './learnings.css';

const MODES: Record<LearningMode, { label: string; text: string; nothing: string }> = {
  adaptive: {
    label: 'Adaptive',
    text: 'Learns from your edits and approvals. Skipping a draft without giving a reason teaches nothing. A rule applies after two examples.',
    nothing:
      'Edit a draft before approving it, or skip a pick and tell Tarvo why. After the same lesson shows up twice, Tarvo starts applying it.',
  },
  cautious: {
    label: 'Only when I say so',
    text: 'Learns only when you ask it to: tick the box when you save an edit, or give a reason when you skip. A rule applies after three examples.',
    nothing:
      'This agent only learns when you tick the box on an edit or give a reason when you skip a draft.',
  },
  off: {
    label: 'Off',
    text: 'Records nothing. Rules already learned still apply until you delete them.',
    nothing:
      'Learning is off for this agent, so nothing is being recorded. Switch it to Adaptive above to start.',
  },
};

let shown: { modal: Overlay; read(): Promise<void> } | undefined;

/** Loads the list again if the modal is open. */
export function redrawLearnings(): void {
  shown?.read();
}

/** Without an agent, shows the rules of all agents. */
export function openLearningsModal(agentId = ''): void {
  let filter = agentId;
  let inherited = false;
  let learnings: AgentLearnings[] | 'failed' | undefined;
  let choices: AgentLearnings[] = [];
  let reading = 0;

  const currentMode = () => (filter ? learningModeOf(filter) : modes.standard);

  async function read(): Promise<void> {
    const number = ++reading;
    const [chosen, all] = await Promise.all([
      answerTo(tarvo.getLearnings({ agentId: filter || undefined })),
      answerTo(tarvo.getLearnings({})),
    ]);
    // The number of examples that a rule still needs depends on the agent's mode.
    if (chosen.ok) await Promise.all(chosen.agents.map(({ agentId }) => primeLearningMode(agentId)));
    if (number !== reading) return; // another agent was selected in the meantime
    learnings = chosen.ok ? chosen.agents : 'failed';
    choices = all.agents ?? [];
    modal.draw();
  }

  async function readMode(): Promise<void> {
    const asked = filter;
    const answer = await readLearningMode(asked || undefined);
    if (asked) modes.own.set(asked, answer.mode);
    else modes.standard = answer.mode;
    if ('defaultMode' in answer && answer.defaultMode) modes.standard = answer.defaultMode;
    if (asked !== filter) return;
    inherited = asked !== '' && 'inherited' in answer && answer.inherited === true;
    modal.draw();
  }

  function choose(agent: string): void {
    filter = agent;
    inherited = false;
    learnings = undefined;
    modal.draw();
    readMode();
    read();
  }

  async function setMode(mode: LearningMode): Promise<void> {
    const isStored = await isDone(tarvo.setLearningMode({ agentId: filter || undefined, mode }));
    // Agents without a mode of their own use the new one.
    if (isStored && !filter) modes.own.clear();
    await readMode();
    await read();
  }

  async function clearAll(): Promise<void> {
    const scope = filter ? 'this agent' : 'every agent';
    const question = `Delete all learned rules and the corrections behind them for ${scope}? This cannot be undone.`;
    if (!(await confirmDialog(question, { yes: 'Delete', danger: true }))) return;
    await isDone(tarvo.clearLearnings({ agentId: filter || undefined, scope: 'all' }));
    await read();
  }

  const modal = openModal({
    id: 'learnings-modal',
    title: 'What your agents have learned',
    size: 'wide',
    onClose() {
      shown = undefined;
    },
    body: () => html`<div class="learnings">
      <p class="dim">When you edit a draft or reject a pick with a reason, Tarvo turns it into one short rule. A rule is applied once you've shown it twice. Delete anything you disagree with.</p>
      <div class="learnings-bar">
        <label for="learnings-agent-filter">Agent:</label>${picker()}
        <button class="button danger" @click=${clearAll}>Clear all learning</button>
      </div>
      ${modeBox()}
      <div id="learnings-list">${list()}</div>
    </div>`,
  });
  shown = { modal, read };
  readMode();
  read();

  function picker() {
    // Normally only agents that have learned something can be selected. The current one is always included.
    const isMissing = filter && !choices.some((one) => one.agentId === filter);
    const own = { agentId: filter, agentName: agentName(state.agentsMap.get(filter)) };
    const options = isMissing ? [own, ...choices] : choices;
    return html`<select
      id="learnings-agent-filter"
      class="select"
      @change=${(event: Event) => choose((event.target as HTMLSelectElement).value)}
    >
      <option value="" ?selected=${!filter}>All agents</option>
      ${options.map((one) => html`<option value=${one.agentId} ?selected=${one.agentId === filter}>${one.agentName}</option>`)}
    </select>`;
  }

  function modeBox() {
    const mode = currentMode();
    return html`<section class="well learning-mode">
      <h3>${filter ? 'How much this agent learns' : 'How much new agents learn by default'}</h3>
      ${tabs<LearningMode>({
        label: 'How much is learned',
        look: 'segments',
        selected: mode,
        select: setMode,
        tabs: (Object.keys(MODES) as LearningMode[]).map((key) => ({ key, label: MODES[key].label })),
      })}
      <p class="dim">${MODES[mode].text}${inherited ? ' Inherited from your default.' : ''}</p>
    </section>`;
  }

  function list() {
    if (!learnings) return loadingState();
    if (learnings === 'failed') return failedState('What was learned could not be read.', read);
    if (learnings.length === 0) {
      return emptyState({ title: 'Nothing learned yet.', text: MODES[currentMode()].nothing });
    }
    return learnings.map((agent) => agentRules(agent, read));
  }
}
