// What the user reads when a draft could not be written, or a run ended too early.

const TAB_CLOSED = /detached frame|frame was detached|target closed|session closed|connection closed/i;

export function friendlyBacklogError(message: unknown): string {
  const text = String(message ?? '');
  return TAB_CLOSED.test(text)
    ? 'The browser tab was closed before generation finished. Click Generate to try again.'
    : text;
}

/** What kept a message from going out. */
export function friendlySendError(message: string): string {
  return TAB_CLOSED.test(message) ? 'The browser lost its page before the message went out' : message;
}

/** A run loses its page when the computer sleeps, and when it hangs. */
export function friendlyRunError(message: string): string {
  return TAB_CLOSED.test(message)
    ? 'The run was cut off from its browser page. The agent starts afresh at its next run.'
    : message;
}
