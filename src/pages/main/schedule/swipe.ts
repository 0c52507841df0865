// Turns a trackpad's many small movements into pages: one swipe turns one page, however long it runs on.

/** A pause of this length ends a gesture. */
const GESTURE_MS = 200;
/** Smaller movements have no clear direction yet. */
const LEAST = 2;
const TURN_AT = 60;
/** A movement that grows like this after it has faded is a new swipe. */
const GROWTH = 1.4;
const FRESH = 12;

interface Movement {
  dx: number;
  dy: number;
  at: number;
}

export function createSwipe() {
  let last = -Infinity;
  let axis: 'sideways' | 'upright' | null = null;
  let sum = 0;
  let before = 0;
  let hasTurned = false;

  return ({ dx, dy, at }: Movement): { isSideways: boolean; turn: number } => {
    if (at - last > GESTURE_MS) {
      axis = null;
      sum = 0;
      before = 0;
      hasTurned = false;
    }
    last = at;
    const [across, up] = [Math.abs(dx), Math.abs(dy)];
    if (!axis && Math.max(across, up) >= LEAST) axis = across > up ? 'sideways' : 'upright';
    // Stopping the first event of a gesture stops all of its scrolling, so only sideways ones are stopped.
    if (axis !== 'sideways') return { isSideways: false, turn: 0 };

    const isFresh = across > GROWTH * before && across > FRESH;
    before = across;
    if (hasTurned && !isFresh) return { isSideways: true, turn: 0 };
    if (hasTurned) sum = 0;
    hasTurned = false;
    sum += dx;
    if (Math.abs(sum) < TURN_AT) return { isSideways: true, turn: 0 };
    const turn = Math.sign(sum);
    sum = 0;
    hasTurned = true;
    return { isSideways: true, turn };
  };
}
