// Sends the user's input on the surface to the view's page, in the right order and without waiting for
// answers.

import type { CDPSession, Protocol } from 'puppeteer-core';
import type { SurfaceMessage } from './surface-parts.ts';

export type InputMessage = Extract<SurfaceMessage, { type: 'mouse' | 'wheel' | 'key' | 'text' }>;

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
/** The value of each button in a set of pressed buttons. */
const BUTTON_BITS = [1, 4, 2, 8, 16];
/** On a Mac, the system turns key combinations into editing commands before a page sees them. */
const MAC_COMMANDS: Record<string, string> = {
  a: 'selectAll',
  c: 'copy',
  v: 'paste',
  x: 'cut',
  z: 'undo',
};

/** Whether the input writes text: letters and pasted text do, keys that only move the cursor do not. */
export function isWriting(message: InputMessage): boolean {
  if (message.type !== 'key') return message.type === 'text';
  const isPasting = message.key.toLowerCase() === 'v' && (message.modifiers & 6) !== 0;
  return message.text !== undefined || (isPasting && message.kind !== 'keyUp');
}

/** `factor` converts the surface's pixels to those of the page. */
export function sendInput(client: CDPSession, message: InputMessage, factor: number): void {
  const sent =
    message.type === 'text'
      ? client.send('Input.insertText', { text: message.text })
      : message.type === 'key'
        ? client.send('Input.dispatchKeyEvent', keyEvent(message))
        : client.send('Input.dispatchMouseEvent', mouseEvent(message, factor));
  sent.catch(() => {}); // the page was closed
}

function mouseEvent(
  message: Extract<InputMessage, { type: 'mouse' | 'wheel' }>,
  factor: number,
): Protocol.Input.DispatchMouseEventRequest {
  const { modifiers } = message;
  const place = { x: message.x * factor, y: message.y * factor, modifiers };
  if (message.type === 'wheel') {
    const { deltaX, deltaY } = message;
    return { ...place, type: 'mouseWheel', deltaX, deltaY };
  }
  const { kind, buttons, clicks } = message;
  const held = BUTTONS.find((_name, index) => buttons & BUTTON_BITS[index]);
  const button = (kind === 'mouseMoved' ? held : BUTTONS[message.button]) ?? 'none';
  return { ...place, type: kind, button, buttons, clickCount: clicks };
}

function keyEvent(message: Extract<InputMessage, { type: 'key' }>): Protocol.Input.DispatchKeyEventRequest {
  const { kind, key, code, keyCode, modifiers, text, repeat } = message;
  const command = process.platform === 'darwin' && modifiers === 4 && MAC_COMMANDS[key];
  return {
    type: kind,
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers,
    autoRepeat: repeat,
    ...(text !== undefined && { text, unmodifiedText: text }),
    ...(command && kind !== 'keyUp' && { commands: [command] }),
  };
}
