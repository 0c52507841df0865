// Notices what a shown page's pictures do not tell: that they have stopped, or that the last one was lost.

/** A page that has changed gives a picture by then. */
const STILL_MS = 3_000;
/** Longer than a text cursor takes to blink. */
const QUIET_MS = 700;

export interface StillWatch {
  /** The page has changed, so a picture should come. */
  expect(): void;
  /** A picture has come. */
  see(picture: string): void;
  stop(): void;
}

export interface StillOptions {
  onStill(): void;
  /** Asks for one more picture: a busy computer drops some, and the page's last change would stay unseen. */
  askAgain(): void;
}

export function watchForStill({ onStill, askAgain }: StillOptions): StillWatch {
  let still: NodeJS.Timeout | undefined;
  let quiet: NodeJS.Timeout | undefined;
  let last = '';
  return {
    expect() {
      clearTimeout(still);
      still = setTimeout(onStill, STILL_MS).unref();
    },
    see(picture) {
      clearTimeout(still);
      clearTimeout(quiet);
      // The same picture once more means that nothing was lost.
      if (picture !== last) quiet = setTimeout(askAgain, QUIET_MS).unref();
      last = picture;
    },
    stop() {
      clearTimeout(still);
      clearTimeout(quiet);
    },
  };
}
