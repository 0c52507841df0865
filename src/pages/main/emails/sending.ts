// Shows the progress while e-mails are being sent, one at a time for all agents, with a pause after each.

import { html, nothing } from 'lit-html';
import { answerTo, type EmailSendProgress } from '../../../shared/shared.ts';
import { region, showSimpleToast } from '../../kit/kit.ts';
import { readMailboxes } from '../mailboxes/mailboxes.ts';
import { book, changeEmail, emailActionError, emailsChanged } from './known-emails.ts';
import { refreshSoon } from './refresh.ts';
import { holding } from './rows.ts';
import {
  isAlone,
  isSendingHere,
  isShownHere,
  leftHere,
  emailSendState as now,
  secondsLeft,
} from './send-state.ts';

export function startSending(): void {
  tarvo.onOutreachEmailProgress((progress) => {
    const wasActive = now.isActive;
    const wasHere = isSendingHere();
    if (undrawn.size === 0) requestAnimationFrame(drawProgress);
    for (const id of follow(progress)) undrawn.add(id);
    if (wasHere !== isSendingHere()) now.shownSince = performance.now();
    // The mailboxes contain the number of e-mails that can still be sent today.
    if (wasActive && !now.isActive) void readMailboxes();
    if (!progress.agentId || progress.agentId === book.agentId) refreshSoon();
  });
}

/** Drawn together, since thousands of e-mails can be refused at once. */
const undrawn = new Set<string>();

function drawProgress(): void {
  const ids = [...undrawn];
  undrawn.clear();
  emailsChanged(ids);
  emailsChanged(null); // the buttons above the list depend on it, too
  holding(() => sendingLine.draw());
}

/** Returns the ids of the e-mails that have to be drawn again. */
function follow(progress: EmailSendProgress): Set<string> {
  const { phase, messageId: id = '', campaignId, error, email, remaining } = progress;
  const concerned = new Set([id, now.current ?? '', now.waiting ?? '']);
  if (email) now.addresses.set(id, email);
  if (campaignId) now.campaigns.set(id, campaignId);
  if (phase === 'idle') {
    for (const one of now.queued) concerned.add(one);
    for (const known of [now.queued, now.addresses, now.campaigns, now.sent]) known.clear();
    Object.assign(now, { isActive: false, isStopping: false, current: null, waiting: null });
    Object.assign(now, { waitUntil: 0, remaining: 0 });
    return concerned;
  }
  now.remaining = remaining ?? now.remaining;
  const isToCome = phase === 'queued' || phase === 'waiting';
  if (isToCome) now.queued.add(id);
  else now.queued.delete(id);
  if (isToCome || phase === 'sending') now.isActive = true;
  if (phase === 'sending') now.current = id;
  else if (phase === 'waiting' || now.current === id) now.current = null;
  if (phase === 'waiting') wait(id, progress);
  else if (now.waiting === id) now.waiting = null;
  if (phase === 'sent') {
    now.sent.add(id);
    changeEmail(id, { status: 'sent', sentAt: new Date().toISOString() });
  }
  if (phase === 'failed' && error) showSimpleToast(`${email || 'Send failed'}: ${error}`);
  if (phase === 'blocked') showSimpleToast(error || 'Email sending is unavailable.');
  return concerned;
}

let ticking: ReturnType<typeof setInterval> | undefined;

/** The page counts the seconds itself, without any requests. */
function wait(id: string, { resumeAt, waitMs = 0 }: EmailSendProgress): void {
  Object.assign(now, { waiting: id, waitUntil: resumeAt ?? Date.now() + waitMs });
  ticking ??= setInterval(() => {
    secondsLeft.draw();
    if (Date.now() < now.waitUntil) return;
    clearInterval(ticking);
    ticking = undefined;
    refreshSoon();
  }, 1000);
}

/**
 * A click within this time was meant for the previous button, since nobody can read a new one that quickly.
 */
const READ_MS = 500;

async function stopSending(): Promise<void> {
  if (performance.now() - now.shownSince < READ_MS || now.isStopping) return;
  now.isStopping = true;
  sendingLine.draw();
  const answer = await answerTo(tarvo.cancelEmailSends());
  if (answer.ok) {
    const dropped = [...now.queued];
    now.queued.clear();
    Object.assign(now, { waiting: null, remaining: 0 });
    emailsChanged(dropped);
    showSimpleToast('Stopping — remaining drafts are kept for later.');
  } else {
    now.isStopping = false;
    emailActionError(answer);
  }
  sendingLine.draw();
}

/** The progress of sending, and the next e-mail. */
export const sendingLine = region(() => {
  if (!isSendingHere()) return nothing;
  const { isStopping } = now;
  const sent = [...now.sent].filter(isShownHere).length;
  const total = sent + leftHere();
  return html`<div class="card sending-line">
    <i class="dot good live"></i>
    <p role="status"><b>Sent ${sent} of ${total}</b> ${next()}</p>
    <progress class="progress" aria-hidden="true" max=${total || 1} value=${sent}></progress>
    <button class="button small" ?disabled=${isStopping} aria-busy=${isStopping} @click=${stopSending}>${isAlone() ? 'Stop sending' : 'Stop all campaigns'}</button>
  </div>`;
});

function next() {
  const nameOf = (id: string) => {
    const { to } = book.emails.get(id) ?? {};
    return to?.name || to?.email || now.addresses.get(id) || 'the next person';
  };
  const seconds = html`<span aria-hidden="true">${secondsLeft()} s</span>`;
  const next = now.current ?? now.waiting;
  if (next && !isShownHere(next) && !now.isStopping) return 'after the emails of another campaign';
  if (now.current) return `sending to ${nameOf(now.current)}…`;
  // After "Stop", the current pause still has to end. E-mails that are added before that are stopped too.
  if (now.isStopping)
    return now.waitUntil > Date.now() ? html`stopped, ready again in ${seconds}` : 'stopping…';
  return now.waiting ? html`next to ${nameOf(now.waiting)} in ${seconds}` : nothing;
}
