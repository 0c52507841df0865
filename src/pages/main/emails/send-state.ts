// Keeps track of the e-mails that are being sent, as reported by the main process.

import { region } from '../../kit/kit.ts';
import { book } from './known-emails.ts';

export const emailSendState = {
  /** The e-mail that is currently being sent. */
  current: null as string | null,
  queued: new Set<string>(),
  /** The recipient of each e-mail, including those that are not loaded on the page. */
  addresses: new Map<string, string>(),
  /** The campaign of each e-mail that was reported since sending began. */
  campaigns: new Map<string, string>(),
  isActive: false,
  /** When the progress of sending was last put on the page, by the page's clock. */
  shownSince: 0,
  /** The next e-mail, during the pause before it. */
  waiting: null as string | null,
  waitUntil: 0,
  /** The e-mails sent since sending began. */
  sent: new Set<string>(),
  /** The number of e-mails in the queue after the current one. */
  remaining: 0,
  /** The user has stopped sending. An e-mail that was already sent to the server still arrives. */
  isStopping: false,
};

/** Seconds until the next e-mail is sent. */
export const secondsLeft = region(() =>
  Math.max(0, Math.ceil((emailSendState.waitUntil - Date.now()) / 1000)),
);

/** Whether the e-mail belongs to the open campaign. The tab's start page shows the e-mails of all campaigns. */
export const isShownHere = (id: string): boolean =>
  !book.campaignId || emailSendState.campaigns.get(id) === book.campaignId;

/** Whether no other campaign has sent anything since sending began. */
export const isAlone = (): boolean => [...emailSendState.campaigns.keys()].every(isShownHere);

/** The number of e-mails of the open campaign that are sent now or later. */
export function leftHere(): number {
  const { current, queued, remaining } = emailSendState;
  const known = [...queued].filter(isShownHere).length;
  // Planned e-mails join the queue without an event: only their number is known, not their campaign.
  return (current && isShownHere(current) ? 1 : 0) + (isAlone() ? Math.max(remaining, known) : known);
}

/**
 * Whether e-mails of the open campaign are being sent. After "Stop", no campaign can send until the current
 * pause has ended.
 */
export function isSendingHere(): boolean {
  const { isActive, isStopping } = emailSendState;
  return isActive && (isStopping || leftHere() > 0);
}

export function isOnItsWay(id: string): boolean {
  return emailSendState.current === id || emailSendState.queued.has(id);
}
