// What the controls on a person's profile allow, and what the site's reactions say about an invitation. Page
// functions only return what the page shows; it is interpreted here.

import { type Label, says } from '../labels.ts';
import { siteUrl } from './addresses.ts';

/** A control's visible text, and its name for screen readers. */
export interface ControlLabel {
  text?: string;
  ariaLabel?: string;
}

const means = ({ text = '', ariaLabel = '' }: ControlLabel, label: Label) =>
  says(
    [text, ariaLabel].map((name) => name.replace(/\s+/g, ' ')),
    label,
    '',
  ) === 'yes';

export interface ActionState {
  connectAvailable: boolean;
  pendingInvitation: boolean;
  messageAvailable: boolean;
}

export function deriveActionState(labels: ControlLabel[]): ActionState {
  const has = (label: Label) => labels.some((control) => means(control, label));
  return {
    connectAvailable: has('linkedin.connect'),
    pendingInvitation: has('linkedin.pending'),
    messageAvailable: has('linkedin.message'),
  };
}

/** Whether the site says that it has sent an invitation. Error messages begin with the same words. */
export const isInviteSentNotice = (text: string): boolean =>
  /invitation (was )?sent|your invitation|invite sent/i.test(text.replace(/\s+/g, ' ')) &&
  !/\b(not|unable|failed)\b|n['’]t\b/i.test(text);

/** Whether a control links to the site itself. Other links are not followed. */
export function isLinkedInNavTarget(href: string): boolean {
  const url = URL.parse(href.trim());
  const host = new URL(siteUrl).hostname.replace(/^www\./, '');
  return (
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    (url.hostname === host || url.hostname.endsWith(`.${host}`))
  );
}

/** Whether this is the special page for an invitation, which stays empty once it is sent. */
export const isInviteShellUrl = (url: string): boolean =>
  URL.parse(url)?.pathname.toLowerCase().startsWith('/preload/') === true;

/** What was observed after the click that sends an invitation. */
export interface InviteSignals {
  /** After the click, the button disappeared or was disabled. */
  clickTookEffect?: boolean;
  toastSeen?: boolean;
  pendingSeen?: boolean;
  dialogGone?: boolean;
  /** The state of the profile after reloading it. */
  reloadedState?: Pick<ActionState, 'pendingInvitation' | 'connectAvailable'> | null;
}

export interface InviteVerdict {
  verdict: 'confirmed' | 'sent-unconfirmed' | 'unsent';
  by: 'toast' | 'pending' | 'dialog-closed' | 'reload' | 'click' | null;
}

/** The strongest evidence decides. A closed dialog proves nothing unless the click had an effect. */
export function classifyInviteConfirmation(signals: InviteSignals): InviteVerdict {
  const { clickTookEffect, toastSeen, pendingSeen, dialogGone, reloadedState } = signals;
  const confirmed = (by: InviteVerdict['by']) => ({ verdict: 'confirmed' as const, by });
  if (toastSeen) return confirmed('toast');
  if (pendingSeen) return confirmed('pending');
  if (dialogGone && clickTookEffect) return confirmed('dialog-closed');
  if (reloadedState?.pendingInvitation || reloadedState?.connectAvailable === false) {
    return confirmed('reload');
  }
  return clickTookEffect ? { verdict: 'sent-unconfirmed', by: 'click' } : { verdict: 'unsent', by: null };
}
