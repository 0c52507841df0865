// The key that goes with others for a command: ⌘ on a Mac, Ctrl elsewhere.

const isMac = navigator.platform.startsWith('Mac');

export const COMMAND_KEY = isMac ? '⌘' : 'Ctrl';

/** Either of them, whichever the keyboard has. */
export function isCommand(event: KeyboardEvent): boolean {
  return event.metaKey || event.ctrlKey;
}
