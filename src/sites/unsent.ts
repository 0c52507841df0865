// What happened to the text in the composer after a failed attempt. Sites keep unsent text, and show it again
// to the next agent.

/** The error of a failed publication, with a note about the text in the composer. */
export interface PublishingError extends Error {
  /** A sentence for the log; null when the composer was empty. */
  draftDiscard?: string | null;
}
