// Actions for all e-mails in the current view. Before anything that cannot be undone, a question shows their
// number.

import { answerTo, several, WEEK } from '../../../shared/shared.ts';
import { chooseDialog, confirmDialog, isDone, orWaits, showSimpleToast } from '../../kit/kit.ts';
import { readMailboxes } from '../mailboxes/mailboxes.ts';
import { storeEdit } from './edits.ts';
import { book, emailActionError, emailsInView, queueCounts } from './known-emails.ts';
import { refreshEmails } from './refresh.ts';
import { sendingMailbox } from './sending-mailbox.ts';
import { dayAndDot } from './times.ts';
import { view } from './view.ts';

const scope = () => ({ agentId: book.agentId ?? '', campaignId: book.campaignId ?? undefined });

/** Saves unsaved edits, so that e-mails are sent as the page shows them. False when one was refused. */
async function storeEdits(ids: string[]): Promise<boolean> {
  for (const id of ids) if (!(await storeEdit(id))) return false;
  return true;
}

/** New drafts that the list does not show yet. They must not be approved together with the others. */
export const unseenDrafts = (): string[] =>
  view.heldBack.filter((id) => book.emails.get(id)?.status === 'pending_review');

export async function approveAll(): Promise<void> {
  const { agentId } = scope();
  const found = await answerTo(tarvo.getEmailIdsToReview(scope()));
  if (!found.ok) return emailActionError(found);
  // The latest come last, and the page may not have heard of them yet.
  const known = found.ids.slice(0, found.ids.findLastIndex((id) => book.emails.has(id)) + 1);
  // Asked now, since drafts may have arrived while the ids were read.
  const unseen = new Set(unseenDrafts());
  const ids = known.filter((id) => !unseen.has(id));
  if (ids.length === 0) return;
  const question = `Approve ${several(ids.length, 'draft')}? Nothing is sent until you choose to send.`;
  if (!(await confirmDialog(question, { yes: 'Approve' })) || !(await storeEdits(ids))) return;
  const answer = await answerTo(tarvo.approveEmail({ agentId, messageIds: ids }));
  if (!answer.ok) return emailActionError(answer);
  const { length } = answer.approved;
  showSimpleToast(`${several(length, 'draft')} ready to send.`);
  await refreshEmails();
}

export async function sendApproved(): Promise<void> {
  const { approved } = queueCounts();
  if (!book.agentId) return;
  if (approved === 0) return showSimpleToast('Approve the drafts you want to send first.');
  await readMailboxes();
  const mailbox = sendingMailbox();
  const room = mailbox?.unplannedToday ?? approved;
  const why =
    room < (mailbox?.remainingToday ?? 0)
      ? 'the rest of its limit is kept for emails planned for today. What has to leave today, send one by one.'
      : 'the mailbox may send no more.';
  const today =
    room < approved
      ? ` ${room === 0 ? 'None' : room} of them today: ${why} ${room === 0 ? 'They' : 'The others'} wait here until you send them again.`
      : '';
  const how =
    room > 0
      ? ' They go out one by one with natural pauses from your connected account. Scheduled emails keep their own times.'
      : '';
  const question = `Send ${several(approved, 'approved email')}?${today}${how}`;
  const way = await chooseDialog(question, {
    planned: 'At a good hour for each',
    now: `Send ${several(approved, 'email')}`,
  });
  if (!way) return;
  const ready = emailsInView().filter(({ status }) => status === 'approved');
  if (!(await storeEdits(ready.map(({ id }) => id)))) return;
  if (way === 'planned') {
    const answer = await answerTo(tarvo.scheduleAllEmails(scope()));
    if (!answer.ok) return emailActionError(answer);
    const { scheduled, lastAt, heldBack } = answer;
    const until = lastAt ? ` The last one goes out ${dayAndDot(lastAt)}` : '';
    const isLong = mailbox && lastAt && lastAt - Date.now() > WEEK;
    const limit = isLong ? ` ${mailbox.from_email} sends ${mailbox.daily_cap} a day at most.` : '';
    showSimpleToast(`${several(scheduled, 'email')} planned.${until}${limit}${orWaits(heldBack)}`);
  } else await isDone(tarvo.sendEmailAll(scope()));
  await refreshEmails();
}

export async function findProspects(): Promise<void> {
  if (!book.agentId) return;
  const answer = await answerTo(tarvo.findEmailProspectsNow({ ...scope(), count: 2 }));
  if (!answer.ok) return emailActionError(answer);
  showSimpleToast("Finding prospects — new drafts appear here as they're researched.");
}

/** Removed e-mails stay in the database, so that nobody gets a first e-mail twice. */
export async function clearFailed(): Promise<void> {
  const { failed } = queueCounts();
  if (!book.agentId || failed === 0) return;
  const question = `Clear ${several(failed, 'failed email')} from this list? Nobody gets another first email for it.`;
  if (!(await confirmDialog(question, { yes: 'Clear' }))) return;
  if (!(await isDone(tarvo.clearEmailQueue(scope())))) return;
  await refreshEmails();
}
