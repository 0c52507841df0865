// Detects that a visible page's pictures have stopped, or that the last one was lost.

/** After a change, a picture must arrive within this time. */
const FREEZE_MS = 3_000;
/** Longer than the blinking interval of a text cursor. */
const QUIET_MS = 700;

export interface FreezeWatch {
  /** Call this when the page has changed and a picture should come. */
  expect(): void;
  /** Call this when a picture has arrived, of the whole page or only of a part. */
  see(picture: string, isWhole: boolean): void;
  stop(): void;
}

export interface FreezeOptions {
  onFreeze(): void;
  /**
   * Asks for another picture. A busy computer drops some, and the page's last change would stay invisible.
   */
  askAgain(): void;
}

export function watchForFreeze({ onFreeze, askAgain }: FreezeOptions): FreezeWatch {
  let frozen: NodeJS.Timeout | undefined;
  let quiet: NodeJS.Timeout | undefined;
  let last = '';
  let isInDoubt = false;
  const awaitPicture = () => {
    clearTimeout(frozen);
    frozen = setTimeout(onFreeze, FREEZE_MS).unref();
  };
  const makeSure = () => {
    // The first picture after a change may still show the page from before it, so another one has to come.
    if (isInDoubt) awaitPicture();
    isInDoubt = false;
    askAgain();
  };
  return {
    expect() {
      isInDoubt = true;
      awaitPicture();
    },
    see(picture, isWhole) {
      clearTimeout(frozen);
      clearTimeout(quiet);
      // If the same picture arrives again, nothing was lost.
      if (isInDoubt || picture !== last || !isWhole) quiet = setTimeout(makeSure, QUIET_MS).unref();
      last = picture;
    },
    stop() {
      clearTimeout(frozen);
      clearTimeout(quiet);
    },
  };
}
