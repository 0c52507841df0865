// Stores a finished draft in the user's queue, and tells all other parts about it.

import { llmStatsForEntry } from '../../generation/generation.ts';
import type { PlatformKey, StateLogEntry } from '../../shared/shared.ts';
import { addToMemory, say } from '../common/common.ts';
import type { MessageDetails, NewDraft, People } from './people.ts';
import type { Prospecting, ProspectingKind, ProspectingState } from './work.ts';

/** Another agent's message to the same person, shown with the draft so that the user can decide. */
export function earlierContact(
  work: Pick<Prospecting, 'emit' | 'people' | 'kind'> & {
    config: { agentNames: Record<string, string> };
  },
  handle: string,
): object | null {
  const { people, kind, config } = work;
  const earlier = people.earlierContact(handle);
  if (!earlier) return null;
  const { agent_id: other, draft, final_sent_text, status, sent_at, created_at } = earlier;
  // An agent without a name in the config, or with an empty one, appears under its id.
  const agentName = config.agentNames[other] || other;
  // This only warns. `approach` goes on to write the message and passes the returned object along
  // with the draft.
  say(work, `Heads up: ${agentName} already contacted ${kind.nameOf(handle)}.`, 'warn');
  // Prefers what was really sent, and when; without that, the draft and its creation time are
  // shown.
  return { agentId: other, agentName, text: final_sent_text || draft, status, sentAt: sent_at || created_at };
}

export interface NewMessage<Details = MessageDetails, Id = number> extends NewDraft<Details, Id> {
  reasoning: string;
  /** Further fields for the activity log. */
  entry?: Partial<StateLogEntry>;
}

/** Returns the message's id. */
export function fileDraft<Details = MessageDetails, Id extends string | number = number>(
  work: Pick<Prospecting, 'stateFile' | 'memoryFile' | 'emit' | 'config'> & {
    kind: ProspectingKind<ProspectingState, PlatformKey>;
    people: People<Details, Id>;
  },
  message: NewMessage<Details, Id>,
): Id {
  const { people, kind, stateFile, emit, config } = work;
  const { handle, text, score, reasoning } = message;
  // Comes first because the log entry and the announcement need the id. If it throws, nothing is
  // logged or announced.
  const messageId = people.keepDraft(message);
  // A finished draft ends the row of failures: the next one counts as the first again, and
  // `retryRecentFailures` no longer puts the earlier people back for another try.
  people.lastFailure = undefined;
  const at = new Date().toISOString();
  // The order of the spreads matters: `message.entry` may replace the fields above it, even
  // `type`, and the model's statistics replace both.
  const entry: StateLogEntry = {
    type: 'dm-draft',
    handle,
    score,
    reasoning,
    draft: text,
    messageId,
    at,
    ...message.entry,
    ...llmStatsForEntry(config),
  };
  // The stored log and the `action` event get the same entry, so both show the same time.
  kind.changeState(stateFile, (state) => {
    state.lastActionAt = at;
    state.log.push(entry);
  });
  emit('action', entry);
  people.announce(emit, messageId, handle);
  // Kinds with `hasOwnTexts` add nothing to the memory.
  if (!kind.hasOwnTexts) {
    addToMemory(work, {
      platform: kind.platform,
      type: entry.type,
      content: text,
      context: kind.nameOf(handle),
    });
  }
  return messageId;
}
