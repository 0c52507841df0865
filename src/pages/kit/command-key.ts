// The modifier key for commands: ⌘ on a Mac, Ctrl elsewhere.

const isMac = navigator.platform.startsWith('Mac');

export const COMMAND_KEY = isMac ? '⌘' : 'Ctrl';

/** True for both ⌘ and Ctrl. */
export function isCommand(event: KeyboardEvent): boolean {
  return event.metaKey || event.ctrlKey;
}
