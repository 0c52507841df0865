// The setting for how many drafts may wait for review before an agent stops writing new ones.

import { html } from 'lit-html';
import { answerTo, draftsCap } from '../../../shared/shared.ts';
import { icon, showSimpleToast } from '../../kit/kit.ts';
import { isHumanInLoop } from '../agent-groups.ts';
import { drawQueueBar } from '../queue/queue.ts';
import { isLiveAgent, patchAgent, state } from '../state.ts';

/**
 * Limits only the input and its plus button. The number that is saved comes from `draftsCap`.
 */
const MAX_DRAFTS = 50;

/** The number that the user is typing, and its agent. */
let typed: { agentId: string; text: string } | undefined;

/** Undefined for an agent that publishes automatically. */
export function capRow(agentId: string) {
  const agent = state.agentsMap.get(agentId);
  // An agent that is unknown or not live has no row either.
  if (!agent || !isLiveAgent(agent) || !isHumanInLoop(agent)) return undefined;
  const text = typed?.agentId === agentId ? typed.text : String(draftsCap(agent));
  // Used only to disable the buttons. Both comparisons there are negated because NaN fails each of
  // them, so text that is no number disables both. An emptied field counts as 0: minus is
  // disabled, plus is not.
  const value = Math.round(Number(text));
  // The typed text becomes a valid cap before the step is added, and the sum goes through `toCap`
  // again, so a step starts from what would be saved and not from the raw text.
  const step = (by: number) => save(agentId, toCap(String(toCap(text) + by)));
  const type = (event: Event) => {
    typed = { agentId, text: (event.target as HTMLInputElement).value };
    drawQueueBar();
  };
  return html`<div class="cap-row" role="group" aria-label="Review draft cap">
    <span>Pause after</span>
    <button class="icon-button quiet small" aria-label="Fewer drafts" data-tip="Fewer drafts" ?disabled=${!(value > 1)} @click=${() => step(-1)}>${icon('minus')}</button>
    <input
      class="input"
      type="number"
      min="1"
      max=${MAX_DRAFTS}
      step="1"
      aria-label="Drafts that may wait"
      .value=${text}
      @input=${type}
      @change=${() => save(agentId, toCap(text))}
      @blur=${() => (typed = undefined)}
    />
    <button class="icon-button quiet small" aria-label="More drafts" data-tip="More drafts" ?disabled=${!(value < MAX_DRAFTS)} @click=${() => step(1)}>${icon('plus')}</button>
    <span>drafts</span>
  </div>`;
}

/**
 * Lets `draftsCap` treat the typed text like the setting of an agent, so typed and stored numbers
 * follow the same rule. The cast only satisfies the type; a string is passed.
 */
function toCap(text: string): number {
  return draftsCap({ reviewDraftCap: text as unknown as number });
}

async function save(agentId: string, reviewDraftCap: number): Promise<void> {
  // A new object for each save, compared by identity below. Even if the same number is entered
  // again meanwhile, the older save does not clear the newer entry.
  const entered = { agentId, text: String(reviewDraftCap) };
  typed = entered;
  drawQueueBar();
  const answer = await answerTo(tarvo.applyAgentPatch({ agentId, patch: { reviewDraftCap } }));
  // The user may have changed the number again in the meantime.
  if (typed === entered) typed = undefined;
  if (answer.ok) return patchAgent(agentId, { reviewDraftCap });
  // The agent was not patched, so once `typed` is cleared the row shows the previous cap again.
  drawQueueBar();
  showSimpleToast(answer.error || 'Could not save this limit.');
}
