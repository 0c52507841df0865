// A text on its way out under the user's name. Composers take texts in no other form, so that none is sent
// without having been asked about.

export interface Outgoing {
  text: string;
  /**
   * To be called right before each key or click that sends. Fails when the text must not go out after all:
   * then nothing is pressed, and the composer is emptied. From here on it may be out, whatever happens.
   */
  release(): Promise<void>;
}

/** The code for somebody who is no longer on the site: nothing can ever be sent to them. */
export const PERSON_GONE = 'person-gone';

/** A text that did not go out, or was not seen to. The message is for the user. */
export class SendError extends Error {
  /** What happened, in a word, for whoever reads the log or decides what comes next. */
  readonly code: string;
  /** The site said that it did not take the text: it is not out, although it was sent. */
  readonly isRefused: boolean;

  constructor(message: string, code: string, { isRefused = false } = {}) {
    super(message);
    this.name = 'SendError';
    this.code = code;
    this.isRefused = isRefused;
  }
}

/** Without a login, and while the site has trouble of its own, nothing is known of a post. */
const SAYS_NOTHING = new Set(['login_required', 'site-trouble']);

/** A post that was looked at takes no answer, and would not do so the next time either. */
export const isAboutPost = (error: unknown): error is SendError =>
  error instanceof SendError && !SAYS_NOTHING.has(error.code);
