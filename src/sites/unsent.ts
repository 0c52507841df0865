// What is left of a text that did not go out: sites keep it and offer it back, also to the next agent.

/** The error of a publication, with what became of the text in the composer. */
export interface PublishingError extends Error {
  /** A sentence for the log; null when nothing was left. */
  draftDiscard?: string | null;
}
