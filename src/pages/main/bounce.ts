// Two presses in short order are one decision: nobody has read the next draft that quickly. Some people click twice, and
// slowly.

const BOUNCE_MS = 1000;

let decidedAt = Number.NEGATIVE_INFINITY;

export function hasDecided(): void {
  decidedAt = performance.now();
}

export function isBounce(): boolean {
  return performance.now() - decidedAt < BOUNCE_MS;
}
