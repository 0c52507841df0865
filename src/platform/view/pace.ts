// How soon a drawn picture is followed by the next. A page that moves by itself would keep several
// processors busy where no graphics card helps; while the user only looks on, fewer pictures do.

const REST_MS = 125;
/** What a click or a turn of the wheel sets in motion is still seen smoothly. */
const LIVELY_MS = 1_500;

export interface Pace {
  /** Settles when the browser may send another picture. */
  next(): Promise<void>;
  /** The user does something: pictures come as fast as they can. */
  hurry(): void;
}

export function createPace(): Pace {
  const waiting = new Set<() => void>();
  let livelyUntil = 0;
  let lastTurn = 0;
  return {
    next() {
      const now = performance.now();
      if (now < livelyUntil) return Promise.resolve();
      // The browser sends a few ahead: each waits for its own turn, or they would come in bursts.
      lastTurn = Math.max(now, lastTurn + REST_MS);
      if (lastTurn === now) return Promise.resolve();
      return new Promise((resolve) => {
        const go = () => {
          clearTimeout(timer);
          waiting.delete(go);
          resolve();
        };
        const timer = setTimeout(go, lastTurn - now).unref();
        waiting.add(go);
      });
    },
    hurry() {
      livelyUntil = performance.now() + LIVELY_MS;
      lastTurn = 0;
      for (const go of waiting) go();
    },
  };
}
