// The left side of a message: why this person, what they wrote, and the relation between the two accounts.

import { html, nothing } from 'lit-html';
import type { OutreachMessage, XRelationship } from '../../../shared/shared.ts';
import { pauseRelationship } from './decisions.ts';

/** The site refuses longer notes. */
export const NOTE_CHARS = 200;

/**
 * Called by `messageRow` on each draw. The fit line needs a score or a reasoning, and the dot
 * between them appears only when both exist. Relationship facts are limited to the current
 * message, so the other rows stay short.
 */
export function person(message: OutreachMessage, isCurrent: boolean) {
  const { score, reasoning, relationship } = message;
  // Only null and undefined count as missing. A score of 0 is a real result and shows as "Fit 0",
  // which a plain truthiness test would hide.
  const fit = score === null || score === undefined ? nothing : html`<b>Fit ${score}</b>`;
  return html`${kind(message)}
    ${fit !== nothing || reasoning ? html`<p class="fit">${fit}${fit !== nothing && reasoning ? ' · ' : ''}${reasoning}</p>` : nothing}
    ${relationship && isCurrent ? relationshipFacts(message.id, relationship) : nothing}`;
}

/** The kind of a message; empty for a first message on sites that have no other kind. */
function kind({ platform, actionType, sourceContext, draft, relationshipSnapshot }: OutreachMessage) {
  // Checked before the platform, so a reply on any site gets this badge and never reaches the
  // LinkedIn labels below.
  if (actionType === 'dm_reply') {
    const inbound = relationshipSnapshot?.latestInboundText;
    return html`<p class="kind"><span class="badge accent">Reply to inbound DM</span> Send now only</p>
      ${inbound ? html`<p class="target"><span aria-hidden="true">↳</span> ${inbound}</p>` : nothing}`;
  }
  if (platform !== 'linkedin-outreach') return nothing;
  // Only a connection request shows its length: a draft of 180 characters gives "180/200". The
  // filter drops an empty part, so no stray dot appears when the source or the count is missing.
  const isNote = actionType === 'connection_request';
  return html`<div class="kind">
    <span class="badge ${isNote ? 'waiting' : 'accent'}">${isNote ? 'Connection note' : 'Direct message'}</span>
    ${[sourceContext, isNote ? `${draft.length}/${NOTE_CHARS}` : ''].filter(Boolean).join(' · ')}
  </div>`;
}

/**
 * A stopped relationship gets no button, since the choice between pausing and resuming applies
 * only to the other states.
 */
function relationshipFacts(messageId: number, { state, paused, reason, reply, facts }: XRelationship) {
  // False, null and undefined all read "not confirmed", so an unknown answer is not presented as a
  // no.
  const confirmed = (fact: boolean | null | undefined) => (fact === true ? 'confirmed' : 'not confirmed');
  return html`<div class="relationship">
    <p>${replyText(reply)}</p>
    <p>Following ${confirmed(facts.following)} · Follow-back ${confirmed(facts.followsUs)}</p>
    ${reason ? html`<p>${reason}</p>` : nothing}
    ${
      state === 'stopped'
        ? nothing
        : html`<button class="link" @click=${() => pauseRelationship(messageId)}>${paused ? 'Resume relationship' : 'Pause relationship'}</button>`
    }
  </div>`;
}

/**
 * A queued reply wins over everything else. A confirmed one without a date falls through to "No
 * confirmed reply".
 */
function replyText(reply: XRelationship['reply']): string {
  if (reply?.status === 'queued') return 'Reply draft awaiting review';
  return reply?.status === 'confirmed' && reply.confirmedAt
    ? `Last confirmed reply: ${new Date(reply.confirmedAt).toLocaleString()}`
    : 'No confirmed reply';
}
