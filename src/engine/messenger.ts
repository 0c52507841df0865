// Messages to one person at a time. Runs only draft them; the queue of messages decides when an approved one is
// sent, never sends two at once, and keeps the record. What differs from site to site is here.

import type { Page } from 'puppeteer-core';
import type { StoredMessage } from '../outreach/outreach.ts';
import type { Agent, Ms } from '../shared/shared.ts';
import type { Outgoing } from '../sites/sites.ts';
import type { PageWork } from './work.ts';

export interface Messenger<Config> {
  /** What the person is called in lines for the user: "u/mila". */
  nameOf(message: StoredMessage): string;
  profileUrl(message: StoredMessage): string | undefined;

  /** Why this message may not go to this person now, as a sentence; asked when it is queued and at its turn. */
  refusal?(agent: Agent, message: StoredMessage): string | undefined;
  /** Why a text may not be sent as it stands, as a sentence; asked of every text that the user edits. */
  flaw?(agent: Agent, message: StoredMessage, text: string): string | undefined;

  /** Messages of today that count towards the agent's daily number; absent: its own. */
  sentToday?(agent: Agent): number;
  /** Other reasons to stop for today, in place of that number. */
  limit?(agent: Agent, message: StoredMessage, sent: SentNow): SendLimit | undefined;
  /** How long to wait after this message before the next one: another time for each. */
  pauseAfter(message: StoredMessage): Ms;

  /**
   * Sends the text as it stands. Whatever fails before `outgoing.release()` throws a sentence for the user, and
   * nothing is on its way; after that it never fails, because a second try would reach the person twice.
   * A `SendError` with the code `waiting_for_follow_back` puts the message off: the person takes none yet.
   */
  send(work: PageWork<Config>, message: StoredMessage, outgoing: Outgoing): Promise<SendOutcome>;

  /**
   * Opens an empty composer for a user who sends by hand, after the same checks as before sending. Throws a
   * sentence for the user when there is none.
   */
  openComposer(work: PageWork<Config>, message: StoredMessage): Promise<void>;
  /**
   * Gives what looks, again and again, whether the user has sent it by now. It throws once that cannot be told
   * any more. Absent: the user says so himself.
   */
  watch?(agent: Agent, message: StoredMessage): (page: Page) => Promise<SendOutcome | undefined>;

  /** What the agent itself notes of a message that went out, was put off, or was turned down. Never fails. */
  note?(agent: Agent, message: StoredMessage, event: 'sent' | 'waits' | 'skipped'): void;
}

/** What the queue has sent since it began to work. */
export interface SentNow {
  total: number;
  invitations: number;
}

export interface SendLimit {
  /** For the user, without what becomes of the other messages. */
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
