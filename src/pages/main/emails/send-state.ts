// What of the e-mails goes out right now, as the main process tells it.

import { region } from '../../kit/kit.ts';

export const emailSendState = {
  /** Goes out right now. */
  current: null as string | null,
  queued: new Set<string>(),
  /** Where they go, also those that the page has not read. */
  addresses: new Map<string, string>(),
  isActive: false,
  /** When that began, on the page's clock. */
  activeSince: 0,
  /** The next one, and when its turn comes. */
  waiting: null as string | null,
  waitUntil: 0,
  /** Since it began. */
  sent: 0,
  /** Behind the one that goes out. */
  remaining: 0,
  /** Told to stop; what is on its way still arrives. */
  isStopping: false,
};

/** Until the next one goes out. */
export const secondsLeft = region(() =>
  Math.max(0, Math.ceil((emailSendState.waitUntil - Date.now()) / 1000)),
);

export function isOnItsWay(id: string): boolean {
  return emailSendState.current === id || emailSendState.queued.has(id);
}
