// Notices what pictures of a shown page do not tell: that they have stopped, and that the last one was lost.

/** A page that shows something new gives a picture of it by then. */
const STILL_MS = 3_000;
/** Longer than a text cursor takes to blink. */
const QUIET_MS = 700;

export interface StillWatch {
  /** The page shows something new. */
  expect(): void;
  /** A picture has come. */
  see(picture: string): void;
  stop(): void;
}

export interface StillOptions {
  onStill(): void;
  /** Asks for one more picture: on a busy computer the browser drops some, and nobody would see the page's last change. */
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
      // The same once more: nothing was lost.
      if (picture !== last) quiet = setTimeout(askAgain, QUIET_MS).unref();
      last = picture;
    },
    stop() {
      clearTimeout(still);
      clearTimeout(quiet);
    },
  };
}
