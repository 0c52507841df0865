// The key that goes with others for a command: ⌘ on a Mac, Ctrl elsewhere.

const isMac = navigator.platform.startsWith('Mac');

export const COMMAND_KEY = isMac ? '⌘' : 'Ctrl';

/** True for ⌘ and for Ctrl, whichever the keyboard has. */
export function isCommand(event: KeyboardEvent): boolean {
  return event.metaKey || event.ctrlKey;
}
