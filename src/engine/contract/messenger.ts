// Messages to one person at a time. Runs only draft them; the queue of messages decides when an approved one
// is sent, never sends two at once, and keeps the record. What differs from site to site is here.

import type { Page } from 'puppeteer-core';
import type { StoredMessage } from '../../outreach/outreach.ts';
import type { Agent, MessageActionType, Ms } from '../../shared/shared.ts';
import type { Outgoing } from '../../sites/sites.ts';
import type { AnyConfig, PageWork } from './work.ts';

export interface Messenger<Config = AnyConfig> {
  /** What the person is called in lines for the user: "u/mila". */
  nameOf(message: StoredMessage): string;
  profileUrl(message: StoredMessage): string | undefined;

  /** Follows "Sent, but" for a message that was never seen to arrive; absent: to look at the conversation. */
  doubt?: string;

  /**
   * Why this message may not go to this person, as a sentence; asked when it is queued, at its turn, when the
   * user opens it, and when they say that they have sent it. `byHand`: the user sends it themselves, and is
   * told what they can do.
   */
  refusal?(agent: Agent, message: StoredMessage, byHand?: boolean): string | undefined;
  /** The person takes no messages yet: those that are sent together go without this one. */
  waits?(agent: Agent, message: StoredMessage): boolean;
  /**
   * What the user must do before the agent goes on with a person who takes no messages yet, as a sentence.
   */
  needs?(agent: Agent, person: Pick<StoredMessage, 'handle'>): string | undefined;
  /** Why a text may not be sent as it stands, as a sentence; asked of every text that the user edits. */
  flaw?(agent: Agent, message: StoredMessage, text: string): string | undefined;

  /** Other reasons to stop for today than the number that the account has sent. */
  limit?(agent: Agent, message: StoredMessage, sent: SentNow): SendLimit | undefined;
  /** How long to wait after this message before the next one: another time for each. */
  pauseAfter(message: StoredMessage): Ms;

  /** Does what comes before `send` on the site, and heeds what the site says against it as `send` does. */
  onSite?<T>(task: () => Promise<T>): Promise<T>;

  /**
   * Sends the text as it stands, in three steps. First the page must show the person's own conversation,
   * under the agent's account, with an empty editor and without an earlier message of these words: if there
   * is one, the outcome has `alreadySent`. Whatever fails until then throws a sentence for the user, and
   * nothing was sent. Then comes `outgoing.release()`, right before each key or click that sends. After that
   * only a `SendError` with `isRefused` means that the person got nothing; after any other failure the
   * message may have arrived, and counts as sent.
   *
   * A `SendError` with the code `waiting_for_follow_back` puts the message off: the person takes none yet.
   * With the code `rate-limited` or `other-account` all messages of this site wait as well.
   */
  send(work: PageWork<Config>, message: StoredMessage, outgoing: Outgoing): Promise<SendOutcome>;

  /**
   * Opens an empty editor for a user who sends by hand, after the same checks as before sending. Throws a
   * sentence for the user when there is none. The text lies on the clipboard afterwards.
   */
  openComposer(work: PageWork<Config>, message: StoredMessage): Promise<OpenComposer>;

  /**
   * Lets the agent note that a message is about to leave, was put off, or was turned down. Called once for
   * each, with `sent` right before the message leaves.
   */
  note?(agent: Agent, message: StoredMessage, event: 'sent' | 'waits' | 'skipped'): void;
}

export interface OpenComposer {
  /** Tells the user what to do now. */
  hint: string;
  /** Looks whether the user has sent it; a failure is no answer. Absent: the user says so themselves. */
  watch?(page: Page): Promise<SendOutcome | undefined>;
  /** How the message is sent, on sites with several ways. */
  mode?: Exclude<MessageActionType, 'dm_reply'>;
}

/** What the queue has sent on this site since it began to work. */
export interface SentNow {
  total: number;
  invitations: number;
}

export interface SendLimit {
  /** Why, for the user, without what becomes of the other messages. */
  reason: string;
  /** Only invitations are stopped: other messages of the agent may still go out. */
  onlyInvitations?: boolean;
}

export interface SendOutcome {
  /** The text as the conversation shows it. */
  finalText: string;
  conversationUrl: string;
  /** The message left, but the page never showed it. */
  unconfirmed?: boolean;
  /** An earlier attempt had reached the person. */
  alreadySent?: boolean;
}
