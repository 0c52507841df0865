// Whether somebody has their hands on mouse and keyboard. What the application does by itself then changes neither what
// they see nor where their keys go.

import { MINUTE, type Ms } from '../../shared/shared.ts';
import { openOverlays } from './overlay.ts';

/** So long after the last sign of a hand nobody is taken to be there. */
const AWAY_MS = MINUTE;
/** The second click of a double click belongs to the first. */
const SAME_PRESS_MS = 1000;
const LOOK_MS = 1000;
const FIELDS = 'input, textarea, select, [contenteditable]';

let movedAt: Ms = 0;
let pressedAt: Ms = 0;

export function startPresence(): void {
  const moved = () => {
    movedAt = Date.now();
  };
  const pressed = () => {
    movedAt = pressedAt = Date.now();
  };
  for (const sign of ['pointermove', 'wheel'])
    document.addEventListener(sign, moved, { capture: true, passive: true });
  for (const sign of ['pointerdown', 'keydown']) document.addEventListener(sign, pressed, { capture: true });
}

/** Who writes, or has a dialog open, may only be thinking. */
export function isSomebodyHere(): boolean {
  return isOccupied() || Date.now() - movedAt < AWAY_MS;
}

const isOccupied = () => openOverlays().length > 0 || document.activeElement?.matches(FIELDS) === true;

/** Whoever asked for something then has gone on to something else. */
export function hasGoneOnSince(askedAt: Ms): boolean {
  return pressedAt > askedAt + SAME_PRESS_MS;
}

/** A dialog that nobody has asked for waits until it takes the keyboard from no field and covers no other dialog. */
export function whenUnoccupied(open: () => void): void {
  if (isOccupied()) setTimeout(whenUnoccupied, LOOK_MS, open);
  else open();
}
