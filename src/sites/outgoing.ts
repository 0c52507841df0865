// A text on its way out under the user's name. Composers take texts only in this form, so that every text is
// checked once more before it is sent.

export interface Outgoing {
  text: string;
  /**
   * Call this right before each key or click that sends. It fails when the text must not go out after all:
   * then nothing is pressed, and the composer is emptied. After it the text may be out, whatever happens.
   */
  release(): Promise<void>;
}

/** The error code for a person who has left the site: nothing can ever be sent to them. */
export const PERSON_GONE = 'person-gone';

/** A text that did not go out, or was not seen to go out. The message is for the user. */
export class SendError extends Error {
  /** What happened, in a word, for the log and for the code that decides what comes next. */
  readonly code: string;
  /** The site said that it refused the text: it is not out, although it was sent. */
  readonly isRefused: boolean;

  constructor(message: string, code: string, { isRefused = false } = {}) {
    super(message);
    this.name = 'SendError';
    this.code = code;
    this.isRefused = isRefused;
  }
}

/** These errors tell nothing about a post: the login is missing, or the site has trouble of its own. */
const SAYS_NOTHING = new Set(['login_required', 'site-trouble']);

/** Whether the post itself takes no answer, which will not change by the next time. */
export const isAboutPost = (error: unknown): error is SendError =>
  error instanceof SendError && !SAYS_NOTHING.has(error.code);
