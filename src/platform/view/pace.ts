// How soon one drawn picture follows another. A page that moves by itself would keep several processors busy
// where no graphics card helps; fewer pictures are enough while the user only looks on.

const REST_MS = 125;
/** For so long after a click or a turn of the wheel, what it set in motion is shown smoothly. */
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
      // The browser sends a few pictures ahead: each waits for its own turn, or they would come in bursts.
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
