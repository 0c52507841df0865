// Sends messages to single people. Runs only write drafts. The message queue decides when an approved one is
// sent, sends one at a time, and keeps the records. This interface contains what differs between sites.

import type { Page } from 'puppeteer-core';
import type { StoredMessage } from '../../outreach/outreach.ts';
import type { Agent, MessageActionType, Ms } from '../../shared/shared.ts';
import type { Outgoing } from '../../sites/sites.ts';
import type { AnyConfig, PageWork } from './work.ts';

export interface Messenger<Config = AnyConfig> {
  /** The person's name in log lines, such as "u/mila". */
  nameOf(message: StoredMessage): string;
  profileUrl(message: StoredMessage): string | undefined;

  /**
   * What the user should do about a message that was sent but never appeared on the page. Continues the
   * sentence "Sent, but …". Absent: look at the conversation.
   */
  unconfirmedText?: string;

  /**
   * Why this message must not be sent to this person, as a message for the user. Asked when it is queued,
   * when its turn comes, when the user opens it, and when they say that they have sent it. `byHand`: the user
   * sends it themselves, so the reason should tell them what they can do.
   */
  refusal?(agent: Agent, message: StoredMessage, byHand?: boolean): string | undefined;
  /**
   * True when the person takes no messages yet. If the user sends several messages together, this one is left
   * out.
   */
  waits?(agent: Agent, message: StoredMessage): boolean;
  /** What the user must do before the agent can continue with a person who takes no messages yet. */
  needs?(agent: Agent, person: Pick<StoredMessage, 'handle'>): string | undefined;
  /** Why a text cannot be sent in this form. Asked whenever the user edits a text. */
  flaw?(agent: Agent, message: StoredMessage, text: string): string | undefined;

  /** Reasons to stop for today, other than the account's daily limit. */
  limit?(agent: Agent, message: StoredMessage, sent: SentNow): SendLimit | undefined;
  /** How long to wait before the next message. Differs each time. */
  pauseAfter(message: StoredMessage): Ms;

  /**
   * Runs steps on the site that come before `send`. If the site limits the account during them, that is
   * handled as in `send`.
   */
  onSite?<T>(task: () => Promise<T>): Promise<T>;

  /**
   * Sends the text unchanged, in three steps:
   * 1. The page must show the conversation with this person, under the agent's account, with an empty editor
   *    and without an earlier message with the same text. If there is one, the outcome has `alreadySent`. Any
   *    error up to this point throws a message for the user, and nothing was sent.
   * 2. `outgoing.release()` must be called right before each key press or click that sends.
   * 3. After that, only a `SendError` with `isRefused` means that the person got nothing. After any other error
   *    the message may have arrived, and counts as sent.
   *
   * A `SendError` with the code `waiting_for_follow_back` postpones the message, since the person takes none
   * yet. With the code `rate-limited` or `other-account`, all messages on this site wait.
   */
  send(work: PageWork<Config>, message: StoredMessage, outgoing: Outgoing): Promise<SendOutcome>;

  /**
   * Opens an empty editor for a user who sends the message by hand, after the same checks as in `send`.
   * Throws a message for the user when that is not possible. The text is then on the clipboard.
   */
  openComposer(work: PageWork<Config>, message: StoredMessage): Promise<OpenComposer>;

  /**
   * Tells the agent that a message is about to be sent, was postponed, or was turned down. Called once for
   * each event; `sent` comes right before the message is sent.
   */
  note?(agent: Agent, message: StoredMessage, event: 'sent' | 'waits' | 'skipped'): void;
}

export interface OpenComposer {
  /** Tells the user what to do now. */
  hint: string;
  /**
   * Checks whether the user has sent the message; an error means that this is unknown. Absent: the user has
   * to say so.
   */
  watch?(page: Page): Promise<SendOutcome | undefined>;
  /** The way in which the message is sent, on sites with several ways. */
  mode?: Exclude<MessageActionType, 'dm_reply'>;
}

/** What the queue has sent on this site since it last started. */
export interface SentNow {
  total: number;
  invitations: number;
}

export interface SendLimit {
  /** The reason for the user. The caller adds what happens to the other messages. */
  reason: string;
  /** Only invitations are stopped; other messages of the agent can still be sent. */
  onlyInvitations?: boolean;
}

export interface SendOutcome {
  /** The text as it appears in the conversation. */
  finalText: string;
  conversationUrl: string;
  /** The message was sent, but never appeared on the page. */
  unconfirmed?: boolean;
  /** The message had already been sent by an earlier attempt. */
  alreadySent?: boolean;
}
