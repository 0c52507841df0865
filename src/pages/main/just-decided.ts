// Two key presses within a short time count as one decision, since nobody can read the next draft that
// quickly. Some people double-click slowly.

const BOUNCE_MS = 1000;

let decidedAt = Number.NEGATIVE_INFINITY;

export function recordDecision(): void {
  decidedAt = performance.now();
}

export function hasJustDecided(): boolean {
  return performance.now() - decidedAt < BOUNCE_MS;
}
