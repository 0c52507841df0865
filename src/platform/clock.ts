// The computer's clock. When its battery is empty, it starts decades away from the present.

import { isClockPossible } from '../shared/shared.ts';

/**
 * Resolves once the clock can be right. While it is decades ahead, everything planned seems to be too late,
 * everything remembered too old, and the browser deletes the logins of the sites that it opens.
 */
export async function clockIsSet(): Promise<void> {
  while (!isClockPossible()) await new Promise((resolve) => setTimeout(resolve, 1_000).unref());
}
