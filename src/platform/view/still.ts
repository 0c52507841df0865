// Notices when the pictures of a shown page have stopped: the user would look at the page before.

const STILL_MS = 3_000;

export interface StillWatch {
  /** The page shows something new: a picture of it must come. */
  expect(): void;
  /** One has come, or none will. */
  stop(): void;
}

export function watchForStill(onStill: () => void): StillWatch {
  let timer: NodeJS.Timeout | undefined;
  return {
    expect() {
      clearTimeout(timer);
      timer = setTimeout(onStill, STILL_MS).unref();
    },
    stop: () => clearTimeout(timer),
  };
}
