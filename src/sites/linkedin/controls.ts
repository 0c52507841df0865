// The names of the controls on a person's profile, and what the site's signs say about an invitation. Pages
// only hand over what they show; what it means is decided here.

import { siteUrl } from './addresses.ts';

/** A control's text, and its name for screen readers. */
export interface ControlLabel {
  text?: string;
  ariaLabel?: string;
}

/** A control's name as sources of patterns, because page functions look for it, too. */
export interface ControlName {
  text: string;
  ariaLabel: string;
}

const SEND = '^(send|send invitation|send now|send without a note)$';

export const SEND_INVITE: ControlName = { text: SEND, ariaLabel: SEND };
export const PENDING: ControlName = { text: '^pending$', ariaLabel: '^pending\\b' };
export const CONNECT: ControlName = { text: '^connect$', ariaLabel: 'invite .+ to connect|connect with' };
export const MORE_ACTIONS: ControlName = { text: '^more$', ariaLabel: '^more( actions| profile actions)?$' };
export const MESSAGE: ControlName = { text: '^message$', ariaLabel: '^message ' };
export const ADD_NOTE: ControlName = { text: 'add a note', ariaLabel: 'add a note' };

export function isCalled(control: ControlLabel | undefined, { text, ariaLabel }: ControlName): boolean {
  return fits(text, control?.text) || fits(ariaLabel, control?.ariaLabel);
}

const fits = (pattern: string, written = '') =>
  new RegExp(pattern, 'i').test(written.replace(/\s+/g, ' ').trim());

export interface ActionState {
  connectAvailable: boolean;
  pendingInvitation: boolean;
  messageAvailable: boolean;
}

export function deriveActionState(labels: ControlLabel[]): ActionState {
  const has = (name: ControlName) => labels.some((label) => isCalled(label, name));
  return { connectAvailable: has(CONNECT), pendingInvitation: has(PENDING), messageAvailable: has(MESSAGE) };
}

/** Whether the site says that it sent an invitation. Notices of a failure begin with the same words. */
export const isInviteSentNotice = (text: string): boolean =>
  /invitation (was )?sent|your invitation|invite sent/i.test(text.replace(/\s+/g, ' ')) &&
  !/\b(not|unable|failed)\b|n['’]t\b/i.test(text);

/** Whether a control's address leads to the site itself: no other one is followed. */
export function isLinkedInNavTarget(href: string): boolean {
  const url = URL.parse(href.trim());
  const host = new URL(siteUrl).hostname.replace(/^www\./, '');
  return (
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    (url.hostname === host || url.hostname.endsWith(`.${host}`))
  );
}

/** Whether the page shows nothing but an invitation, and stays empty afterwards. */
export const isInviteShellUrl = (url: string): boolean =>
  URL.parse(url)?.pathname.toLowerCase().startsWith('/preload/') === true;

/** What was seen after the click that sends an invitation. */
export interface InviteSignals {
  /** The click made the button disappear or disabled it. */
  clickTookEffect?: boolean;
  toastSeen?: boolean;
  pendingSeen?: boolean;
  dialogGone?: boolean;
  /** The state of the profile after loading it again. */
  reloadedState?: Pick<ActionState, 'pendingInvitation' | 'connectAvailable'> | null;
}

export interface InviteVerdict {
  verdict: 'confirmed' | 'sent-unconfirmed' | 'unsent';
  by: 'toast' | 'pending' | 'dialog-closed' | 'reload' | 'click' | null;
}

/** The strongest sign decides. A dialog that closes proves nothing unless the click did something. */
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
