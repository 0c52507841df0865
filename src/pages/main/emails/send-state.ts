// Which e-mails are being sent, as the main process reports it.

import { region } from '../../kit/kit.ts';

export const emailSendState = {
  /** The e-mail that is being sent right now. */
  current: null as string | null,
  queued: new Set<string>(),
  /** Recipients by e-mail, also of e-mails that the page has not read. */
  addresses: new Map<string, string>(),
  isActive: false,
  /** When the sending began, on the page's clock. */
  activeSince: 0,
  /** The next e-mail, during the pause before it. */
  waiting: null as string | null,
  waitUntil: 0,
  /** E-mails sent since the sending began. */
  sent: 0,
  /** E-mails in the queue after the present one. */
  remaining: 0,
  /** The user has stopped the sending; an e-mail that is on its way still arrives. */
  isStopping: false,
};

/** Seconds until the next e-mail is sent. */
export const secondsLeft = region(() =>
  Math.max(0, Math.ceil((emailSendState.waitUntil - Date.now()) / 1000)),
);

export function isOnItsWay(id: string): boolean {
  return emailSendState.current === id || emailSendState.queued.has(id);
}
