// Mouse and keyboard input on the surface. See surface.ts.

import type { Parts, Post } from './surface-parts.ts';

/**
 * Presses, releases and wheel turns are posted at once, while moves wait for the next frame and
 * only the newest survives.
 */
export function sendPointer({ stage, canvas, keys }: Parts, post: Post): void {
  // These bits go to the browser unchanged: Ctrl with Shift gives 2 | 8 = 10.
  const modifiersOf = (event: MouseEvent) =>
    (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);
  // While this is set, a frame is already requested.
  let lastMove: MouseEvent | null = null;

  const send = (kind: 'mousePressed' | 'mouseReleased' | 'mouseMoved', event: MouseEvent) => {
    // Measured for each event, as the canvas can move: with its left edge at 100, a clientX of 130
    // becomes 30.
    const { left, top } = canvas.getBoundingClientRect();
    post({
      type: 'mouse',
      kind,
      x: event.clientX - left,
      y: event.clientY - top,
      button: kind === 'mouseMoved' ? -1 : event.button,
      buttons: event.buttons,
      clicks: event.detail,
      modifiers: modifiersOf(event),
    });
  };
  // After a click has flushed the move, the frame that is still due finds null and posts nothing.
  const flushMove = () => {
    if (lastMove) send('mouseMoved', lastMove);
    lastMove = null;
  };

  // Keeps a drag on the canvas when the pointer leaves it, so that the release still arrives.
  canvas.addEventListener('pointerdown', (event) => canvas.setPointerCapture(event.pointerId));
  canvas.addEventListener('mousemove', (event) => {
    if (!lastMove) requestAnimationFrame(flushMove);
    lastMove = event;
  });
  canvas.addEventListener('mousedown', (event) => {
    // The default action would take the focus away from the key field again.
    event.preventDefault();
    keys.focus({ preventScroll: true });
    stage.classList.remove('by-key');
    // The page must get the last position before the press, or a drag or hover would lag behind
    // it.
    flushMove();
    send('mousePressed', event);
  });
  canvas.addEventListener('mouseup', (event) => {
    flushMove();
    send('mouseReleased', event);
  });
  canvas.addEventListener('contextmenu', (event) => event.preventDefault());
  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      const { left, top } = canvas.getBoundingClientRect();
      const { deltaX, deltaY, clientX, clientY } = event;
      post({
        type: 'wheel',
        x: clientX - left,
        y: clientY - top,
        deltaX,
        deltaY,
        modifiers: modifiersOf(event),
      });
    },
    { passive: false },
  );
}

/**
 * Reads characters from a text field, since only the browser knows the user's keyboard layout and input
 * method.
 */
export function sendKeys({ keys }: Parts, post: Post): void {
  const modifiersOf = (event: KeyboardEvent) =>
    (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);
  // Keys whose press was handled here, by physical key, so that each gets exactly one release.
  const held = new Map<string, KeyboardEvent>();
  let pressed: KeyboardEvent | null = null;

  const send = (kind: 'keyDown' | 'rawKeyDown' | 'keyUp', event: KeyboardEvent, text?: string) => {
    const { key, code, keyCode, repeat } = event;
    post({ type: 'key', kind, key: text ?? key, code, keyCode, modifiers: modifiersOf(event), text, repeat });
  };

  keys.addEventListener('keydown', (event) => {
    // Key code 229 means that an input method is handling the key; its text follows in
    // compositionend.
    if (event.isComposing || event.keyCode === 229) return;
    if (event.key === 'F6') {
      event.preventDefault();
      keys.blur();
      return;
    }
    held.set(event.code, event);
    // On a Mac, the Alt key is used to type more characters.
    const alt = event.altKey && !/^Mac/.test(navigator.platform);
    // Windows reports AltGr as Ctrl with Alt, but it types characters such as @, so it is no
    // chord.
    const chord = (event.ctrlKey || event.metaKey || alt) && !event.getModifierState('AltGraph');
    pressed = event;
    // Without preventDefault, the browser goes on to beforeinput, which delivers the real
    // character.
    if ((event.key.length === 1 && !chord) || event.key === 'Dead') return;
    event.preventDefault();
    if (event.key === 'Enter') send('keyDown', event, '\r');
    else send('rawKeyDown', event);
  });
  keys.addEventListener('keyup', (event) => {
    if (held.delete(event.code)) send('keyUp', event);
  });
  keys.addEventListener('beforeinput', (event) => {
    if (event.isComposing || event.inputType === 'insertCompositionText') return;
    event.preventDefault();
    if (!event.data) return;
    // A single character goes out as a press of its key; longer data, such as an emoji of two code
    // units, goes as plain text.
    if (pressed && event.data.length === 1) send('keyDown', pressed, event.data);
    else post({ type: 'text', text: event.data });
  });
  keys.addEventListener('compositionend', (event) => {
    // Composed text was let into the field, so it has to be cleared here.
    keys.value = '';
    if (event.data) post({ type: 'text', text: event.data });
  });
  keys.addEventListener('blur', () => {
    // Releases after the focus has gone never reach this field, and the page would believe that
    // the keys are still down.
    for (const event of held.values()) send('keyUp', event);
    held.clear();
  });
}
