// What an agent learns from its own texts and from the user's corrections.

import type { Iso } from './basics.ts';

export interface AgentMemory {
  version: 1;
  entries: MemoryEntry[];
  feedback?: FeedbackEntry[];
  rules?: LearnedRule[];
  /**
   * When the user deleted everything. A run that still has older entries in memory must not save them again.
   */
  clearedAt?: Iso;
}

export interface MemoryEntry {
  id: string;
  /** A learning key, or a special key such as `reddit-post-followup`. */
  platform: string;
  type: string;
  category: 'github-update' | 'reply' | 'product-update' | 'opinion';
  content: string;
  context: string;
  at: Iso;
}

export type FeedbackAction =
  'edited' | 'approved' | 'deleted' | 'regenerated' | 'rejected-post' | 'moderator-removed';

export interface FeedbackEntry {
  id: string;
  platform: string;
  action: FeedbackAction;
  original: string;
  final?: string | null;
  context: string;
  note: string;
  postUrl?: string;
  postTitle?: string;
  author?: string;
  /** The entry says what happened, but not why, so no rule can be derived from it. */
  isUnexplained?: boolean;
  /** Kept as an example of how to write. */
  pinned?: boolean;
  /** The e-mail that was corrected. It tells for which business it was written, and to whom. */
  messageId?: string;
  at: Iso;
}

export interface LearnedRule {
  id: string;
  platform: string;
  scope: 'targeting' | 'style' | 'format';
  status: 'observed' | 'active';
  /** Default: 1. */
  hits?: number;
  muted: boolean;
  source: 'edit' | 'reject' | 'moderation';
  text: string;
  /** Ids of the corrections that led to the rule. */
  evidence: string[];
}
