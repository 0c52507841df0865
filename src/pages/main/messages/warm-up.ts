// Which limit stops a LinkedIn agent today, and why it is low. LinkedIn closes new accounts that write to
// many strangers, so the limits increase from day to day.

import { html, nothing } from 'lit-html';
import type { LinkedInCaps, OutreachStats } from '../../../shared/shared.ts';

/** The limits for all agents on an account together, used if the status contains none. */
const INVITATIONS = 12;
const PAGES = 20;

export function linkedinNote({ linkedinSafety, candidatePool }: OutreachStats, resume: unknown) {
  if (!linkedinSafety) return undefined;
  const { caps, pausedReason, pausedUntil, heldBack } = linkedinSafety;
  const { pagesInWindow = 0, pageCap = PAGES, invitationsToday = 0 } = linkedinSafety;
  const { accountInvitationsToday = 0 } = linkedinSafety;
  const parts = [
    ...(heldBack && !pausedReason ? [heldBack] : []),
    ...capsText(caps),
    `${candidatePool?.usable ?? 0} saved candidates`,
    `${pagesInWindow}/${pageCap} account pages`,
    `${invitationsToday}/${caps.invitations ?? 0} agent invites`,
    `${accountInvitationsToday}/${caps.inviteCeiling ?? INVITATIONS} across Tarvo agents`,
  ];
  const until = pausedUntil && untilTime(pausedUntil);
  return html`${parts.join(' · ')} <span class="badge">Beta</span>${
    pausedReason
      ? html`<span class="paused">Paused: ${pausedReason}${until ? ` · resumes on its own ${until}` : ''} ${resume}</span>`
      : nothing
  }`;
}

/** If two limits apply, the lower one is shown. */
export function capsText(caps: Partial<LinkedInCaps>): string[] {
  const { day = 1, ramping = false, rampDays, nextStepDay } = caps;
  const { invitations = Infinity, total = Infinity } = caps;
  const isByInvitations = invitations < total;
  const now = isByInvitations ? invitations : total;
  const next = (isByInvitations ? caps.nextInvitations : caps.nextTotal) ?? 0;
  const rise =
    next > now ? `rises to ${next} on day ${nextStepDay}` : `your full number from day ${nextStepDay}`;
  return [
    ramping ? `Safety day ${day} of ${rampDays}` : `Safety day ${day}`,
    `${now}/day stops sends${isByInvitations ? ' (invites)' : ''}`,
    ...(ramping && nextStepDay ? [rise] : []),
  ];
}

/** A rough time is enough, since a pause lasts hours and ends with the next run. */
export function untilTime(time: string, now = Date.now()): string {
  const ahead = Date.parse(time) - now;
  if (Number.isNaN(ahead)) return '';
  if (ahead <= 60_000) return 'in a moment';
  const minutes = Math.round(ahead / 60_000);
  if (minutes < 60) return `in ${minutes}m`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `in ${hours}h` : `in ${Math.round(hours / 24)}d`;
}
