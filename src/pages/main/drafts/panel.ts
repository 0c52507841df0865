// Panels that replace a draft's buttons: the confirmation before rejecting, and the time for a post.

import { skipPanel } from '../queue/queue.ts';
import { schedulePanel } from '../schedule-panel.ts';
import { type Chosen, closePanel, rejectDraft, scheduleDraft } from './decisions.ts';
import { setUiState, type UiState } from './known-drafts.ts';

export function panelOf(chosen: Chosen, { panel, work }: UiState) {
  if (!panel) return undefined;
  // Called without changes, it leaves the state as it is and only draws the draft again.
  const draw = (changes: UiState = {}) => setUiState(chosen.agentId, chosen.draftId, changes);
  const cancel = () => closePanel(chosen);
  if (panel.kind === 'skip') {
    return skipPanel(panel.answer, { draw, cancel, done: (note) => rejectDraft(chosen, note) });
  }
  return schedulePanel({
    at: panel.at,
    hint: 'Pick the exact date and time. After scheduling, this moves to Schedule.',
    label: 'Schedule post',
    isBusy: work === 'scheduling',
    // The whole panel is given, with its kind, because setUiState merges only the top level and
    // would otherwise drop the rest.
    pick: (at) => draw({ panel: { kind: 'schedule', at } }),
    // The panel stays open while this runs. If scheduling fails, only the work is cleared, so the
    // picked time is still there for another try.
    done: (at) => scheduleDraft(chosen, at),
    cancel,
  });
}
