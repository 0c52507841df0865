// What the user reads when a draft could not be written.

const TAB_CLOSED = /detached frame|target closed|session closed|connection closed/i;

export function friendlyBacklogError(message: unknown): string {
  const text = String(message ?? '');
  return TAB_CLOSED.test(text)
    ? 'The browser tab was closed before generation finished. Click Generate to try again.'
    : text;
}
