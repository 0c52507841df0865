// The automation row on an agent's card: what the agent is doing, what comes next, a button to start or pause
// it, and access to its schedule.

import { html, nothing, type TemplateResult } from 'lit-html';
import { type LiveAgent, platformFacts } from '../../../shared/shared.ts';
import { appLogo, icon, type MenuItem, menuButton, workButton } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { CONDITIONS, condition, isOneTimeOnly, keepsSchedule, recurringRule } from '../agent-state.ts';
import { setRun, state } from '../state.ts';
import { openEditor } from './editor.ts';
import { outlook } from './outlook.ts';
import { attempt, changeSchedule, sayRefusal, valueOrThrow } from './requests.ts';

let more: ((agent: LiveAgent) => MenuItem)[] = [];

/** Sets the menu items that other parts of the page add to the row. */
export function setAutomationMenu(items: typeof more): void {
  more = items;
}

export function automationRow(agent: LiveAgent): TemplateResult {
  const { id, personaName } = agent;
  const now = condition(agent);
  const { word, look } = CONDITIONS[now];
  const edit = () => openEditor(agent);
  return html`<div class="well automation">
    <button class="edit" data-auto-manage=${id} aria-label="Schedule automation of ${personaName || 'this agent'}" data-tip="Schedule automation" @click=${edit}></button>
    <p class="state ${look}" role="status">${now === 'working' ? appLogo(14) : nothing}<span id="auto-state-${id}">${word}</span><span class="unseen"> ${agentName(agent)}</span></p>
    <p class="outlook">${outlook(id)}</p>
    <span class="joined">
      ${workButton({
        id: `btn-sched-${id}`,
        label: press(agent).label,
        look: 'small',
        disabled: now === 'stopping',
        run: () => attempt(id, press(agent).run()),
      })}
      <span id="auto-menu-${id}">${menuButton(`automation-${id}`, {
        content: icon('chev'),
        label: 'Automation options',
        look: 'icon-button small',
        items: () => [
          { label: 'Schedule automation…', icon: 'cal', run: edit },
          ...more.map((item) => item(agent)),
          { label: 'Run once now', icon: 'zap', run: () => sayRefusal(valueOrThrow(tarvo.runNow(id))) },
        ],
      })}</span>
    </span>
  </div>`;
}

/** The label and action of the row's button. */
function press(agent: LiveAgent): { label: string; run(): Promise<unknown> } {
  const { id } = agent;
  const rule = recurringRule(agent);
  const windows = state.windows.get(id) ?? [];
  const isAtWork = state.runs.get(id) === 'running';
  const pause = async () => {
    // Pausing an agent also stops its current run.
    if (isAtWork) setRun(id, 'stopping');
    await valueOrThrow(tarvo.stopScheduler(id)).catch((error) => {
      if (state.runs.has(id)) setRun(id, 'running');
      throw error;
    });
  };
  const change = (all: typeof windows, action: 'pause' | 'resume') => async () => {
    for (const window of all) await changeSchedule(id, window, action);
  };

  if (keepsSchedule(agent)) return { label: 'Pause', run: pause };
  // For an agent without a schedule, the button stops the current run. Agents that write to people have a
  // separate "Stop" button for that.
  if (isAtWork && platformFacts(agent.platform)?.purpose !== 'message') return { label: 'Stop', run: pause };
  if (isOneTimeOnly(agent, windows)) {
    const active = windows.filter(({ enabled }) => enabled);
    return active.length > 0
      ? { label: 'Pause', run: change(active, 'pause') }
      : { label: 'Resume', run: change(windows, 'resume') };
  }
  if (!rule) return { label: 'Start', run: () => valueOrThrow(tarvo.startAutomationNow(id)) };
  return {
    label: 'Resume',
    run: () => (rule.enabled ? valueOrThrow(tarvo.startScheduler(id)) : changeSchedule(id, rule, 'resume')),
  };
}
