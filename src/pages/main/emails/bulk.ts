// What the user decides about all e-mails in view at once. Whatever cannot be taken back is asked first, and the
// question says how many.

import { answerTo, several } from '../../../shared/shared.ts';
import { confirmDialog, isDone, showSimpleToast } from '../../kit/kit.ts';
import { storeEdit } from './edits.ts';
import { book, emailActionError, emailsInView } from './known-emails.ts';
import { expectDrafts } from './last-search.ts';
import { bulkCounts } from './order.ts';
import { refreshEmails } from './refresh.ts';

const scope = () => ({ agentId: book.agentId ?? '', campaignId: book.campaignId ?? undefined });

/** What goes out is what stands on the page. False when one of the texts was refused. */
async function storeEdits(ids: string[]): Promise<boolean> {
  for (const id of ids) if (!(await storeEdit(id))) return false;
  return true;
}

export async function approveAll(): Promise<void> {
  const { agentId } = scope();
  const ids = bulkCounts(emailsInView()).pending.map(({ id }) => id);
  if (!agentId || ids.length === 0) return;
  const question = `Approve ${several(ids.length, 'draft')}? Nothing is sent until you choose to send.`;
  if (!(await confirmDialog(question, { yes: 'Approve' })) || !(await storeEdits(ids))) return;
  const answer = await answerTo(tarvo.approveEmail({ agentId, messageIds: ids }));
  if (!answer.ok) return emailActionError(answer);
  const { length } = answer.approved;
  showSimpleToast(`${several(length, 'draft')} ready to send.`);
  await refreshEmails();
}

export async function sendApproved(): Promise<void> {
  const ids = bulkCounts(emailsInView()).approved.map(({ id }) => id);
  if (!book.agentId) return;
  if (ids.length === 0) return showSimpleToast('Approve the drafts you want to send first.');
  const question = `Send ${several(ids.length, 'approved email')}? They go out one by one with natural pauses from your connected account. Scheduled emails keep their own times.`;
  const yes = `Send ${several(ids.length, 'email')}`;
  if (!(await confirmDialog(question, { yes, careful: true })) || !(await storeEdits(ids))) return;
  if (!(await isDone(tarvo.sendEmailAll(scope())))) return;
  await refreshEmails();
}

export async function findProspects(): Promise<void> {
  if (!book.agentId) return;
  const forget = expectDrafts(book.agentId, book.campaignId);
  const answer = await answerTo(tarvo.findEmailProspectsNow({ ...scope(), count: 2 }));
  if (!answer.ok) {
    forget();
    return emailActionError(answer);
  }
  showSimpleToast("Finding prospects — new drafts appear here as they're researched.");
}

/** They stay on record, so that nobody gets a first e-mail twice. */
export async function clearDone(): Promise<void> {
  const { length } = bulkCounts(emailsInView()).finished;
  if (!book.agentId || length === 0) return;
  const question = `Clear ${several(length, 'finished draft')} from this list? Sent history is kept so the agent won't re-email the same people.`;
  if (!(await confirmDialog(question, { yes: 'Clear' }))) return;
  if (!(await isDone(tarvo.clearEmailQueue(scope())))) return;
  await refreshEmails();
}
