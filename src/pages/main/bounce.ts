// Two presses at once are one decision: nobody has read the next draft that quickly.

const BOUNCE_MS = 300;

let decidedAt = Number.NEGATIVE_INFINITY;

export function hasDecided(): void {
  decidedAt = performance.now();
}

export function isBounce(): boolean {
  return performance.now() - decidedAt < BOUNCE_MS;
}
