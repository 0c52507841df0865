// A finished draft goes into the user's queue, and everything that must know of it hears so at once.

import { llmStatsForEntry } from '../../generation/generation.ts';
import type { DraftInput } from '../../outreach/outreach.ts';
import type { StateLogEntry } from '../../shared/shared.ts';
import { addToMemory, say } from '../common/common.ts';
import { judge } from './known.ts';
import type { Prospecting } from './work.ts';

/** Another agent's message to the same person that waits for review too: the user decides between them. */
export function earlierContact(
  work: Pick<Prospecting, 'agentId' | 'emit' | 'outreach' | 'kind' | 'account'> & {
    config: { agentNames: Record<string, string> };
  },
  handle: string,
): object | null {
  const { agentId, outreach, kind, account, config } = work;
  const earlier = outreach.findCrossAgentContact(handle, agentId, kind.platform, account);
  if (!earlier) return null;
  const { agent_id: other, draft, final_sent_text, status, sent_at, created_at } = earlier;
  const agentName = config.agentNames[other] || other;
  say(work, `Heads up: ${agentName} already contacted ${kind.nameOf(handle)}.`, 'warn');
  return { agentId: other, agentName, text: final_sent_text || draft, status, sentAt: sent_at || created_at };
}

export interface NewMessage {
  handle: string;
  text: string;
  score: number;
  reasoning: string;
  /** What the queue shows besides, and what sending needs. */
  more?: Omit<DraftInput, 'agentId' | 'handle' | 'draft' | 'platform' | 'accountKey'>;
  /** What the activity log shows besides. */
  entry?: Partial<StateLogEntry>;
  /** Entered together with the draft, or not at all. */
  alsoEnter?(messageId: number): void;
}

/** Gives the message's id. */
export function fileDraft(work: Prospecting, message: NewMessage): number {
  const { agentId, outreach, kind, account, stateFile, emit, config } = work;
  const { handle, text, score, reasoning, more, alsoEnter } = message;
  const messageId = outreach.getDb().transaction(() => {
    const id = outreach.insertDraft({
      ...more,
      agentId,
      handle,
      draft: text,
      platform: kind.platform,
      accountKey: account,
    });
    alsoEnter?.(id);
    judge(work, handle, 'queued', score);
    outreach.bumpDaily(agentId, { prospects: 1 });
    return id;
  });
  const at = new Date().toISOString();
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
  kind.changeState(stateFile, (state) => {
    state.lastActionAt = at;
    state.log.push(entry);
  });
  emit('action', entry);
  emit('outreach-updated', { messageId, handle, status: 'pending_review' });
  addToMemory(work, {
    platform: kind.platform,
    type: 'dm-draft',
    content: text,
    context: kind.nameOf(handle),
  });
  return messageId;
}
