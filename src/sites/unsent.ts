// What is left of a text that did not go out: sites keep it and offer it back, also to the next agent.

/** The error of a publication, with what became of the text in the composer. */
export interface PublishingError extends Error {
  /** A sentence for the log; null when nothing was left. */
  draftDiscard?: string | null;
}

/**
 * Sends, and clears the composer when that fails and the draft still stands there. An empty composer can
 * mean that the message has left, and other texts are not ours to delete. The error of `send` is thrown as
 * it came, marked with `draftCleared` when the composer was cleared.
 */
export async function withDraftCleanup<T>(
  send: () => Promise<T>,
  options: {
    draft: string;
    readText(): Promise<string | null | undefined>;
    clear(): Promise<unknown>;
    /** How much of the draft a text holds, from 0 to 1. */
    overlap(draft: string, text: string): number;
    threshold?: number;
  },
): Promise<T> {
  const { draft, readText, clear, overlap, threshold = 0.5 } = options;
  try {
    return await send();
  } catch (error) {
    try {
      if (overlap(draft, (await readText()) ?? '') >= threshold) {
        await clear();
        (error as { draftCleared?: boolean }).draftCleared = true;
      }
    } catch {
      // What went wrong with the message matters more.
    }
    throw error;
  }
}
