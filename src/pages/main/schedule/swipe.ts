// Turns the many small movements of a trackpad into pages: one swipe changes one page, however long its
// momentum continues.

/** After a pause of this length, a new gesture begins. */
const GESTURE_MS = 200;
/** Smaller movements have no clear direction yet. */
const MIN_MOVE = 2;
const TURN_AT = 60;
/** If a movement has slowed down and then increases by this factor, it is a new swipe. */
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
    if (!axis && Math.max(across, up) >= MIN_MOVE) axis = across > up ? 'sideways' : 'upright';
    // If the first event of a gesture is cancelled, its scrolling stops completely, so only horizontal ones
    // are cancelled.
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
