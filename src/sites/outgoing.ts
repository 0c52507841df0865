// A text that is about to be sent in the user's name. Composers accept only this type, so that every text is
// checked once more before it is sent.

export interface Outgoing {
  text: string;
  /**
   * Call this right before each key or click that sends. It rejects when the text must not be sent after all:
   * then nothing is pressed, and the composer is emptied. Once it has resolved, assume that the text may have
   * been sent, whatever happens next.
   */
  release(): Promise<void>;
}

/** The error code for a person who has left the site. Nothing can ever be sent to them. */
export const PERSON_GONE = 'person-gone';

/** The error code for a site in a language in which the agent does not find its way. */
export const OTHER_LANGUAGE = 'other-language';

/** A text that was not sent, or whose arrival could not be confirmed. The message is for the user. */
export class SendError extends Error {
  /** A short code for the log and for the code that decides what to do next. */
  readonly code: string;
  /** The site refused the text, so it was certainly not published. */
  readonly isRefused: boolean;

  constructor(message: string, code: string, { isRefused = false } = {}) {
    super(message);
    this.name = 'SendError';
    this.code = code;
    this.isRefused = isRefused;
  }
}

export const personGone = (person: string, site: string): SendError =>
  new SendError(`${person} is gone from ${site}.`, PERSON_GONE);

/**
 * Errors that say nothing about the post itself: the user is not logged in, or not with the agent's account, or
 * the site has a problem or speaks another language.
 */
const SAYS_NOTHING = new Set(['login_required', 'other-account', 'site-trouble', OTHER_LANGUAGE]);

/** Whether the post itself cannot be answered, which will not change until the next attempt. */
export const isAboutPost = (error: unknown): error is SendError =>
  error instanceof SendError && !SAYS_NOTHING.has(error.code);

/** Whether the user has to change something on the site first: its language, or the account that is logged in. */
export const isForUser = (error: unknown): error is SendError =>
  error instanceof SendError && [OTHER_LANGUAGE, 'other-account'].includes(error.code);
