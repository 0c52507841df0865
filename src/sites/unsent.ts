// What happened to the text in the composer after a failed attempt. Sites keep unsent text, and show it again
// to the next agent.

/** The error of a failed publication, with a note about the text in the composer. */
export interface PublishingError extends Error {
  /** Absent if no text was left in the composer. */
  draftDiscard?: {
    /** What happened to the text, for the log. */
    told: string;
    /** The text may still be in the composer. */
    isLeft: boolean;
  };
}
