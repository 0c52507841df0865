// Keeps track of the e-mails that are being sent, as reported by the main process.

import { region } from '../../kit/kit.ts';

export const emailSendState = {
  /** The e-mail that is currently being sent. */
  current: null as string | null,
  queued: new Set<string>(),
  /** The recipient of each e-mail, including those that are not loaded on the page. */
  addresses: new Map<string, string>(),
  isActive: false,
  /** When sending began, by the page's clock. */
  activeSince: 0,
  /** The next e-mail, during the pause before it. */
  waiting: null as string | null,
  waitUntil: 0,
  /** The number of e-mails sent since sending began. */
  sent: 0,
  /** The number of e-mails in the queue after the current one. */
  remaining: 0,
  /** The user has stopped sending. An e-mail that was already sent to the server still arrives. */
  isStopping: false,
};

/** Seconds until the next e-mail is sent. */
export const secondsLeft = region(() =>
  Math.max(0, Math.ceil((emailSendState.waitUntil - Date.now()) / 1000)),
);

export function isOnItsWay(id: string): boolean {
  return emailSendState.current === id || emailSendState.queued.has(id);
}
