// The rules that one agent has learned, with their buttons.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { type AgentLearnings, type LearnedRule, missingExamples, several } from '../../../shared/shared.ts';
import { confirmDialog, isDone, showSimpleToast } from '../../kit/kit.ts';
import { learningModeOf } from './modes.ts';

/**
 * Draws an agent's learned rules as a section of rows, whose buttons change a rule through
 * `tarvo`. Nothing is changed locally: after a request has ended, `read` fetches and draws the
 * rules again, so what is shown comes from the stored data. Rules that are not yet applied also
 * depend on the agent's learning mode, which `chip` takes from `modes.ts`.
 */
const SCOPES: Record<string, { label: string; hint: string }> = {
  targeting: { label: 'What to reply to', hint: 'Applied when picking posts' },
  style: { label: 'Voice', hint: 'Applied when writing' },
  format: { label: 'Format', hint: 'Applied when writing' },
};

/** `read` loads and draws all rules again. */
export function agentRules(
  { agentId, agentName, feedbackCount, rules }: AgentLearnings,
  read: () => Promise<void>,
) {
  const clear = async () => {
    const question = 'Delete every learned rule for this agent?';
    if (!(await confirmDialog(question, { yes: 'Delete', danger: true }))) return;
    await isDone(tarvo.clearLearnings({ agentId, scope: 'rules' }));
    await read();
  };
  // Sorts a copy, since `sort` would reorder the caller's array. Active rules come first, then
  // those seen more often, and missing hits count as 1. So an active rule with 1 hit stands above
  // an observed one with 5.
  const sorted = [...rules].sort(
    (a, b) => Number(b.status === 'active') - Number(a.status === 'active') || (b.hits ?? 1) - (a.hits ?? 1),
  );
  return html`<section class="learned">
    <header><h3 class="cut" data-tip=${agentName}>${agentName}</h3>
      <button class="button quiet small" @click=${clear}>Clear this agent</button>
    </header>
    ${
      rules.length === 0
        ? html`<p class="dim">${several(feedbackCount, 'correction')} recorded, no rule yet.</p>`
        : html`<ul>${repeat(
            sorted,
            ({ id }) => id,
            (rule) => ruleRow(agentId, rule, read),
          )}</ul>`
    }
  </section>`;
}

function ruleRow(agentId: string, rule: LearnedRule, read: () => Promise<void>) {
  const { id: ruleId, status, muted, text, source, hits = 1 } = rule;
  // A scope without an entry in `SCOPES` gets the label and hint of `style`.
  const { label, hint } = SCOPES[rule.scope] ?? SCOPES.style;
  // Muting leaves the status alone, so an active rule can be muted and is then not applied. "Apply
  // now" is offered only to rules that are neither active nor muted.
  const isApplied = status === 'active' && !muted;
  const seen = hits <= 1 ? 'Seen once' : `Seen ${hits} times`;
  const from = source === 'reject' ? 'your rejections' : 'your edits';

  const apply = async () => {
    if (await isDone(tarvo.updateLearning({ agentId, ruleId, status: 'active' }))) {
      showSimpleToast('Applied. The next draft this agent writes will follow it.');
    }
    // Runs after a failure too, unlike the toast, so that the row shows the stored state.
    await read();
  };
  const mute = async () => {
    await isDone(tarvo.updateLearning({ agentId, ruleId, muted: !muted }));
    await read();
  };
  const remove = async () => {
    await isDone(tarvo.deleteLearning({ agentId, ruleId }));
    await read();
  };
  return html`<li class="learned-rule ${muted ? 'muted' : ''}">
    <div>
      <p class="marks"><span>${label}</span>${chip(rule, agentId)}</p>
      <p class="text">${text}</p>
      <p class="faint">${seen} · from ${from} · ${hint}</p>
    </div>
    <span class="buttons">
      ${isApplied || muted ? nothing : html`<button class="button small" @click=${apply}>Apply now</button>`}
      <button class="button small" @click=${mute}>${muted ? 'Unmute' : 'Mute'}</button>
      <button class="button small danger" @click=${remove}>Delete</button>
    </span>
  </li>`;
}

/**
 * The order of the checks matters: a muted rule counts as muted even if its status is active. With
 * the mode `off` no number of missing examples is given, and `missingExamples` is not called.
 */
function chip(rule: LearnedRule, agentId: string) {
  const { muted, status } = rule;
  if (muted) return html`<span class="badge">Muted</span>`;
  if (status === 'active') return html`<span class="badge good">Applied</span>`;
  const mode = learningModeOf(agentId);
  if (mode === 'off') return html`<span class="badge">Watching</span>`;
  const missing = missingExamples(rule, mode);
  return html`<span class="badge waiting">Watching · ${several(missing, 'more example')} needed</span>`;
}
