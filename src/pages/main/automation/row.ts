// The automation row of an agent's card: whether and when the agent runs, a button to start and pause it,
// and the way to its schedule.

import { html, nothing, type TemplateResult } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { icon, menuButton, workButton } from '../../kit/kit.ts';
import { nextRun } from '../next-run.ts';
import { openEditor } from './editor.ts';
import { attempt, changeSchedule, granted, sayRefusal } from './requests.ts';
import { isOn, isOneTimeOnly, recurringRule, rowState } from './row-state.ts';
import { summaryParts } from './summary.ts';
import { windowsAhead } from './windows.ts';

export function automationRow(agent: LiveAgent): TemplateResult {
  const { id, personaName } = agent;
  const { word, isLit, needsSchedule, summary, oneTime, action } = rowState(agent, windowsAhead(id));
  const edit = () => openEditor(agent);
  return html`<div class="well automation ${word === 'Paused' ? 'paused' : ''}">
    <button class="edit" data-auto-manage=${id} aria-label="Schedule automation of ${personaName || 'this agent'}" data-tip="Schedule automation" @click=${edit}></button>
    <p class="state">
      <i class="dot ${isLit ? 'good' : ''}"></i>
      <span id="auto-state-${id}">${word}</span>
      ${needsSchedule ? html`<span id="auto-needs-${id}" class="badge waiting">No schedule set</span>` : nothing}
    </p>
    <p id="auto-summary-${id}">${summaryParts(summary)}</p>
    <p class="next">${nextRun(id, oneTime)}</p>
    <span class="joined">
      ${workButton({ id: `btn-sched-${id}`, label: action, look: 'small', run: () => attempt(id, press(agent)) })}
      <span id="auto-menu-${id}">${menuButton(`automation-${id}`, {
        content: icon('chev'),
        label: 'Automation options',
        look: 'icon-button small',
        items: () => [
          { label: 'Schedule automation…', icon: 'cal', run: edit },
          { label: 'Run once now', icon: 'zap', run: () => sayRefusal(granted(tarvo.runNow(id))) },
        ],
      })}</span>
    </span>
  </div>`;
}

/** Start, Pause or Resume, as the button reads. */
async function press(agent: LiveAgent): Promise<void> {
  const { id } = agent;
  const rule = recurringRule(agent);
  const windows = windowsAhead(id);
  if (isOneTimeOnly(agent, windows)) {
    const active = windows.filter(({ enabled }) => enabled);
    if (active.length > 0) for (const window of active) await changeSchedule(id, window, 'pause');
    else for (const window of windows) await changeSchedule(id, window, 'resume');
  } else if (isOn(agent)) await granted(tarvo.stopScheduler(id));
  else if (rule && !rule.enabled) await changeSchedule(id, rule, 'resume');
  else if (rule) await granted(tarvo.startScheduler(id));
  else await granted(tarvo.startAutomationNow(id));
}
