// Messages to one person at a time. Runs only draft them; the queue of messages decides when an approved one is
// sent, never sends two at once, and keeps the record. What differs from site to site is here.

import type { Page } from 'puppeteer-core';
import type { StoredMessage } from '../outreach/outreach.ts';
import type { Agent, Ms } from '../shared/shared.ts';
import type { Outgoing } from '../sites/sites.ts';
import type { PageWork } from './work.ts';

export interface Messenger<Config> {
  /** What the person is called in lines for the user: "u/mila". */
  nameOf(handle: string): string;

  /** Why this message may not go to this person now, as a sentence; asked when it is queued and at its turn. */
  refusal?(agent: Agent, message: StoredMessage): string | undefined;
  /** Why a text may not be sent as it stands, for one that the user edited. */
  flaw?(agent: Agent, message: StoredMessage, text: string): string | undefined;
  /** Why no more may be sent today; absent: the agent's own messages count, up to its daily number. */
  limit?(agent: Agent, message: StoredMessage, sent: SentNow): SendLimit | undefined;

  /**
   * Sends the text as it stands. Whatever fails before `outgoing.release()` throws a sentence for the user, and
   * nothing is on its way; after that it never fails, because a second try would reach the person twice.
   */
  send(work: PageWork<Config>, message: StoredMessage, outgoing: Outgoing): Promise<SendOutcome>;
  /** How long to wait after this message before the next one: another time for each. */
  pauseAfter(message: StoredMessage): Ms;
  /** What the agent notes of a message that went out, also by the user's own hand. Never fails. */
  noteSent?(agent: Agent, message: StoredMessage): void;

  /**
   * Opens an empty composer for a user who sends by hand, after the same checks as before sending. Throws a
   * sentence for the user when there is none.
   */
  openComposer(work: PageWork<Config>, message: StoredMessage): Promise<void>;
  /** Looks whether the user has sent it by now. Absent: he says so himself. */
  findSent?(page: Page, message: StoredMessage): Promise<SendOutcome | undefined>;
}

/** What the queue has sent since it began to work. */
export interface SentNow {
  total: number;
  invitations: number;
}

export interface SendLimit {
  /** A sentence for the user. */
  reason: string;
  /** Other messages of the agent may still go out. */
  onlyInvitations?: boolean;
}

export interface SendOutcome {
  /** As it stands in the conversation. */
  finalText: string;
  conversationUrl: string;
  /** It left, but the page never showed it. */
  unconfirmed?: boolean;
  /** An earlier attempt had reached the person. */
  alreadySent?: boolean;
}
