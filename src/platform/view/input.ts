// Sends the user's input on the surface to the view's page, in the right order.

import { setTimeout as pause } from 'node:timers/promises';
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

/**
 * The last click on each page, until the page has it. The browser first looks for the frame under the mouse;
 * letters that are typed meanwhile would overtake the click, and miss the field that it selects.
 */
const clicks = new WeakMap<CDPSession, Promise<unknown>>();
/** A page that hangs, or that asks something, does not confirm a click. */
const CLICK_MS = 1_000;

/** `factor` converts the surface's pixels to those of the page. */
export async function sendInput(client: CDPSession, message: InputMessage, factor: number): Promise<void> {
  const unlessClosed = (sent: Promise<void>) => sent.catch(() => {});
  if (message.type === 'mouse' || message.type === 'wheel') {
    const sent = unlessClosed(client.send('Input.dispatchMouseEvent', mouseEvent(message, factor)));
    const isClick = message.type === 'mouse' && message.kind !== 'mouseMoved';
    if (isClick) clicks.set(client, Promise.race([sent, pause(CLICK_MS, undefined, { ref: false })]));
    return;
  }
  await clicks.get(client);
  if (message.type === 'text') await unlessClosed(client.send('Input.insertText', { text: message.text }));
  else await unlessClosed(client.send('Input.dispatchKeyEvent', keyEvent(message)));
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
