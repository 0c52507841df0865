// Whether the user is active with mouse or keyboard. During that time, the application must not change what
// they see or move the focus by itself.

import { MINUTE, type Ms } from '../../shared/shared.ts';
import { openOverlays } from './overlay.ts';

/** After this time without any input, the user counts as away. */
const AWAY_MS = MINUTE;
/** Within this time, a click may be the second one of a double click, and does not count as something new. */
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

/** Also true while a field has the focus or a dialog is open, since the user may just be thinking. */
export function isUserActive(): boolean {
  return isUserBusy() || Date.now() - movedAt < AWAY_MS;
}

const isUserBusy = () => openOverlays().length > 0 || document.activeElement?.matches(FIELDS) === true;

/**
 * True when the user has clicked or pressed something else since `askedAt`, when they asked for something.
 */
export function hasUserMovedOnSince(askedAt: Ms): boolean {
  return pressedAt > askedAt + SAME_PRESS_MS;
}

/**
 * Opens a dialog that the user did not ask for. Waits until they are neither typing nor using another dialog.
 */
export function whenUserIdle(open: () => void): void {
  if (isUserBusy()) setTimeout(whenUserIdle, LOOK_MS, open);
  else open();
}
