// Decides whether a signal of the user, such as an edit or a rejection, is stored.

import {
  type FeedbackEntry,
  type FeedbackInput,
  type LearningMode,
  messageOf,
  type NotRecorded,
  normalizePlatform,
} from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { changeLearned, newId } from '../memory/memory.ts';
import type { Distiller } from './distiller.ts';
import type { RecordFeedback } from './learning.ts';
import { learningModeOf } from './mode.ts';

/**
 * Decides by the agent's learning mode whether a signal counts, and stores it in the agent's
 * memory, which keeps at most 50 entries. A stored signal goes on to the distiller, which works in
 * the background while the caller already has its answer. Storing must come first, because the
 * distiller drops its lesson if the entry is no longer there. Errors become an answer with ok set
 * to false.
 */
const KEPT_FEEDBACK = 50;

export function createGate({ store, emit }: Host, distiller: Distiller): RecordFeedback {
  return (agentId, entry) => {
    if (!agentId || !entry) return { ok: false, recorded: false, reason: 'no_entry' };
    try {
      const mode = learningModeOf(store, agentId);
      const reason = reasonToIgnore(mode, entry);
      // Ignoring a signal is a normal outcome, so ok stays true.
      if (reason) return { ok: true, recorded: false, mode, reason };

      const platform = normalizePlatform(findAgent(store, agentId)?.platform ?? entry.platform);
      const feedback = asStored(entry, platform);
      changeLearned(store.getMemoryFile(agentId), (learned) => {
        learned.feedback = latest([...learned.feedback, feedback]);
      });
      // Not awaited: distill catches its own failures.
      distiller.distill(agentId, feedback);
      emit('learning-recorded', { agentId, feedbackId: feedback.id, action: feedback.action, mode });
      return { ok: true, recorded: true, mode, feedbackId: feedback.id };
    } catch (error) {
      return { ok: false, recorded: false, error: messageOf(error) };
    }
  };
}

/**
 * Removes the oldest entries, plain approvals first: a hundred approvals at once must not push out earlier
 * corrections. A text that the user chose as an example is only removed when it is the oldest entry.
 */
function latest(feedback: FeedbackEntry[]): FeedbackEntry[] {
  const kept = [...feedback];
  while (kept.length > KEPT_FEEDBACK) {
    // With corrections at 0 to 6 and a plain approval at 7, entry 7 goes. Without any plain
    // approval, findIndex gives -1 and the oldest entry goes.
    const agreed = kept[0].pinned ? 0 : kept.findIndex(isPlainApproval);
    kept.splice(Math.max(0, agreed), 1);
  }
  return kept;
}

const isPlainApproval = ({ action, pinned }: FeedbackEntry) => action === 'approved' && !pinned;

/**
 * The order decides which wish wins: "off" ignores even a teach of true, and "cautious" needs it.
 * In "adaptive" mode, a rejection needs a note or a teach of true.
 */
function reasonToIgnore(mode: LearningMode, { action, note, teach }: FeedbackInput): NotRecorded | undefined {
  if (mode === 'off') return 'mode_off';
  if (mode === 'cautious' && teach !== true) return 'not_opted_in';
  if (teach === false) return 'opted_out';
  const rejected = action === 'deleted' || action === 'rejected-post';
  return rejected && !note?.trim() && teach !== true ? 'no_reason_given' : undefined;
}

function asStored(entry: FeedbackInput, platform: string): FeedbackEntry {
  // The wish applies to this one signal and is not stored. The fields after the spread replace
  // those of the entry.
  const { teach: _wish, ...kept } = entry;
  return {
    ...kept,
    id: newId(),
    platform,
    original: String(entry.original ?? ''),
    final: entry.final == null ? null : String(entry.final),
    context: String(entry.context ?? ''),
    note: String(entry.note ?? ''),
    at: entry.at ?? new Date().toISOString(),
  };
}
