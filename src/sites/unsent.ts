// What is left of a text that did not go out: sites keep it, and offer it to the next agent as well.

/** The error of a failed publication, with what became of the text in the composer. */
export interface PublishingError extends Error {
  /** A sentence for the log; null when nothing was left. */
  draftDiscard?: string | null;
}
