// Whether the user is busy with mouse and keyboard. While they are, what the application does by itself
// changes neither what they see nor where their keys go.

import { MINUTE, type Ms } from '../../shared/shared.ts';
import { openOverlays } from './overlay.ts';

/** After this time without a sign of mouse or keyboard, the user counts as away. */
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

/** A user who writes, or has a dialog open, may only be thinking. */
export function isSomebodyHere(): boolean {
  return isOccupied() || Date.now() - movedAt < AWAY_MS;
}

const isOccupied = () => openOverlays().length > 0 || document.activeElement?.matches(FIELDS) === true;

/** True when the user has pressed something else since they asked for something at `askedAt`. */
export function hasGoneOnSince(askedAt: Ms): boolean {
  return pressedAt > askedAt + SAME_PRESS_MS;
}

/** Opens a dialog that the user has not asked for, as soon as it interrupts neither typing nor a dialog. */
export function whenUnoccupied(open: () => void): void {
  if (isOccupied()) setTimeout(whenUnoccupied, LOOK_MS, open);
  else open();
}
