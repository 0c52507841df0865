// Whom an agent judged and wrote to, and its drafts that wait for the user. Direct messages lie in one database and
// e-mails in another: the common steps know neither, and are given this.

import type { DraftInput, EarlierContact, Outreach } from '../../outreach/outreach.ts';
import type { DmKey, EmitAgentEvent, Iso } from '../../shared/shared.ts';
import type { Doubt } from './trouble.ts';

/** What a direct message brings along for the queue and for sending. */
export type MessageDetails = Omit<DraftInput, 'agentId' | 'handle' | 'draft' | 'platform' | 'accountKey'>;

/** What the agent made of somebody, and when. */
export interface Judgement {
  outcome: string;
  at: Iso;
}

export interface NewDraft<Details = MessageDetails, Id = number> {
  handle: string;
  text: string;
  score: number;
  more?: Details;
  /** Entered together with the draft, or not at all. */
  alsoEnter?(id: Id): void;
}

/** `handle` is what the agent knows people by. */
export interface People<Details = MessageDetails, Id extends string | number = number> {
  judge(handle: string, outcome: string, score?: number): void;
  judgementOf(handle: string): Judgement | null;
  /** In place of what was made of them since. */
  restore(handle: string, judgement: Judgement): void;
  /** The one before in this run, if it may not have been about them. */
  doubt?: Doubt;
  /** By this agent, or by another of the user's whose message arrived: nobody gets two first messages. */
  isWrittenTo(handle: string): boolean;
  /** Another agent's latest message to the same person, whether it was sent or not. */
  earlierContact(handle: string): EarlierContact | null;
  /** Keeps the draft and counts the person: all of it, or nothing. */
  keepDraft(draft: NewDraft<Details, Id>): Id;
  /** Tells the pages of a draft that was kept. */
  announce(emit: EmitAgentEvent, id: Id, handle: string): void;
  /** Drafts that the user can still decide about. */
  waiting(): number;
}

/** What was made of whom, however they are written to. */
export type Judgements = Pick<People, 'judge' | 'judgementOf' | 'restore' | 'doubt'>;

export function directMessages(
  outreach: Outreach,
  platform: DmKey,
  agentId: string,
  /** Where people are known to one account only, as on Instagram. */
  account?: string,
): People {
  const judge = (handle: string, outcome: string, score?: number) =>
    outreach.markEvaluated(agentId, handle, outcome, score, platform, account);
  return {
    judge,
    judgementOf: (handle) => outreach.evaluationOf(agentId, handle, platform, account),
    restore: (handle, { outcome, at }) =>
      outreach.markEvaluated(agentId, handle, outcome, null, platform, account, at),
    isWrittenTo: (handle) =>
      outreach.hasContacted(agentId, handle, platform, account) ||
      outreach.wasWrittenTo({ agent_id: agentId, handle, platform, account_key: account ?? null }),
    earlierContact: (handle) => outreach.findCrossAgentContact(handle, agentId, platform, account),
    keepDraft: ({ handle, text, score, more, alsoEnter }) =>
      outreach.getDb().transaction(() => {
        const id = outreach.insertDraft({
          ...more,
          agentId,
          handle,
          draft: text,
          platform,
          accountKey: account,
        });
        alsoEnter?.(id);
        judge(handle, 'queued', score);
        outreach.bumpDaily(agentId, { prospects: 1 });
        return id;
      }),
    announce: (emit, messageId, handle) =>
      emit('outreach-updated', { messageId, handle, status: 'pending_review' }),
    waiting: () => outreach.waitingForUser(agentId, account),
  };
}
