// The people whom an agent has judged and written to, and its drafts that wait for the user. Direct messages
// and e-mails are stored in two databases; this interface hides which one is used.

import type { DraftInput, EarlierContact, Outreach } from '../../outreach/outreach.ts';
import type { DmKey, EmitAgentEvent, Iso } from '../../shared/shared.ts';
import type { PersonFailure } from './failures.ts';

/** What else is stored with a direct message, for the queue and for sending. */
export type MessageDetails = Omit<DraftInput, 'agentId' | 'handle' | 'draft' | 'platform' | 'accountKey'>;

/** What the agent decided about a person, and when. */
export interface Judgement {
  outcome: string;
  at: Iso;
}

export interface NewDraft<Details = MessageDetails, Id = number> {
  handle: string;
  text: string;
  score: number;
  more?: Details;
  /** Stores more in the same transaction as the draft. */
  alsoRecord?(id: Id): void;
}

/** `handle` is the name or address by which the agent knows a person. */
export interface People<Details = MessageDetails, Id extends string | number = number> {
  judge(handle: string, outcome: string, score?: number): void;
  judgementOf(handle: string): Judgement | null;
  /** Replaces the latest decision by an earlier one. */
  restore(handle: string, judgement: Judgement): void;
  /**
   * The last person in this run for whom something failed, as long as we do not know whether it has to do
   * with them or with the site or model.
   */
  lastFailure?: PersonFailure;
  /**
   * True when this agent wrote to the person, or another agent's message reached them: nobody gets two first
   * messages.
   */
  isWrittenTo(handle: string): boolean;
  /** Another agent's latest message to the same person, sent or not. */
  earlierContact(handle: string): EarlierContact | null;
  /** Stores the draft and counts the person, in one transaction. */
  keepDraft(draft: NewDraft<Details, Id>): Id;
  /** Tells the application's pages that a draft was stored. */
  announce(emit: EmitAgentEvent, id: Id, handle: string): void;
  /** Whether the agent has written a first message to anybody since then. */
  hasDraftedSince(at: Iso): boolean;
  /** Drafts that the user can still decide about. */
  waiting(): number;
}

/** The part for decisions about people, which is the same for direct messages and e-mails. */
export type Judgements = Pick<
  People,
  'judge' | 'judgementOf' | 'restore' | 'lastFailure' | 'hasDraftedSince'
>;

export function directMessages(
  outreach: Outreach,
  platform: DmKey,
  agentId: string,
  /** Only for sites such as Instagram, where what is known about people is valid for one account. */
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
    keepDraft: ({ handle, text, score, more, alsoRecord }) =>
      outreach.getDb().transaction(() => {
        const id = outreach.insertDraft({
          ...more,
          agentId,
          handle,
          draft: text,
          platform,
          accountKey: account,
        });
        alsoRecord?.(id);
        judge(handle, 'queued', score);
        outreach.bumpDaily(agentId, { prospects: 1 });
        return id;
      }),
    announce: (emit, messageId, handle) =>
      emit('outreach-updated', { messageId, handle, status: 'pending_review' }),
    hasDraftedSince: (at) => outreach.hasDraftedSince(agentId, at),
    waiting: () => outreach.waitingForUser(agentId, account),
  };
}
