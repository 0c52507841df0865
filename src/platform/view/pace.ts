// Limits the rate of pictures. A page with an animation would otherwise keep several processors busy if there
// is no graphics card. While the user is only watching, fewer pictures are enough.

const REST_MS = 125;
/**
 * After a click or a turn of the mouse wheel, pictures come at the full rate for this long, so that
 * animations are smooth.
 */
const LIVELY_MS = 1_500;

export interface Pace {
  /** Resolves when the browser may send the next picture. */
  next(): Promise<void>;
  /** Call this when the user does something: pictures then come as fast as possible. */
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
      // The browser sends a few pictures in advance. Each waits for its own turn; otherwise they would come
      // in bursts.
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
