// The user's decisions about single e-mails. Each one uses the current version of the e-mail, and does
// nothing if it no longer exists. Unsaved text is saved first.

import { answerTo, type EmailQueueItem, type IpcResult, several } from '../../../shared/shared.ts';
import { confirmDialog, isDone, showSimpleToast } from '../../kit/kit.ts';
import { hasJustDecided } from '../just-decided.ts';
import {
  type saveDraftFeedback,
  saveDraftFeedback as saveFeedback,
  teachesByDefault,
} from '../learnings/learnings.ts';
import { isEdited, setUiState, storeEdit, textOf, uiStateOf, working } from './edits.ts';
import { book, emailActionError } from './known-emails.ts';
import { refreshEmails } from './refresh.ts';
import { emailSendState } from './send-state.ts';
import { decided } from './view.ts';

const requestOf = ({ agentId, id: messageId }: EmailQueueItem) => ({ agentId, messageId });

function teach(
  { agentId, id: messageId, to }: EmailQueueItem,
  entry: Omit<Parameters<typeof saveDraftFeedback>[1], 'platform'>,
): void {
  saveFeedback(agentId, { context: to.email ?? '', ...entry, messageId, platform: 'email-outreach' });
}

interface Decision {
  request(email: EmailQueueItem): Promise<IpcResult>;
  /** Shown after the action has succeeded. */
  toast?: string;
  /** The user has finished with this e-mail, so the next one becomes current. */
  isFinal?: boolean;
  storesEdit?: boolean;
}

function decide(
  id: string,
  { request, toast, isFinal = false, storesEdit = false }: Decision,
): Promise<void> {
  return working(id, 'deciding', async () => {
    const email = book.emails.get(id);
    if (!email || (storesEdit && !(await storeEdit(id)))) return;
    if (!(await isDone(request(email)))) return;
    if (toast) showSimpleToast(toast);
    if (isFinal) decided(id);
    await refreshEmails();
  });
}

/** Approves the e-mail without sending it. */
export async function approve(id: string): Promise<void> {
  if (hasJustDecided()) return;
  await decide(id, {
    storesEdit: true,
    isFinal: true,
    request: (email) => tarvo.approveEmail(requestOf(email)),
  });
}

export function unapprove(id: string): Promise<void> {
  return decide(id, { request: (email) => tarvo.unapproveEmail(requestOf(email)) });
}

export function cancelSchedule(id: string): Promise<void> {
  return decide(id, {
    request: (email) => tarvo.cancelEmailSchedule(requestOf(email)),
    toast: 'Schedule cancelled — the draft is back in your review pile.',
  });
}

/** A double key press skips only one e-mail. */
export async function skip(id: string): Promise<void> {
  if (hasJustDecided()) return;
  await decide(id, {
    isFinal: true,
    async request(email) {
      const answer = await tarvo.skipEmailMessage(requestOf(email));
      if (answer.ok) teach(email, { action: 'deleted', original: email.bodyText, teach: false });
      return answer;
    },
  });
}

export async function saveEdit(id: string): Promise<void> {
  await working(id, 'saving', async () => {
    const email = book.emails.get(id);
    if (!email || !isEdited(email)) return;
    const { bodyText: original } = email;
    const { bodyText: final } = textOf(email);
    const { teach: teaches = teachesByDefault(email.agentId) } = uiStateOf(id);
    if (!(await storeEdit(id))) return;
    if (final.trim() && final.trim() !== original.trim()) {
      teach(email, { action: 'edited', original, final, teach: teaches });
    }
    setUiState(id, { teach: undefined });
    showSimpleToast('Draft saved');
    await refreshEmails();
  });
}

/** Asks the user to look first if the recipient may have answered where no inbox is read. */
export async function requestSending(one: { agentId: string; messageId: string }) {
  const answer = await answerTo(tarvo.sendEmailNow(one));
  if (answer.ok || answer.code !== 'look-first') return answer;
  if (!(await confirmDialog(answer.error ?? '', { yes: 'I have looked, send it' }))) return NOT_SENT;
  return answerTo(tarvo.sendEmailNow({ ...one, hasLooked: true }));
}

const NOT_SENT = { ok: false, error: 'The email was not sent.' } as const;

/** Adds the e-mail to the queue, which sends one at a time. */
export async function sendNow(id: string): Promise<void> {
  if (hasJustDecided()) return;
  await working(id, 'deciding', async () => {
    const email = book.emails.get(id);
    const { queued, current } = emailSendState;
    if (!email || queued.has(id) || current === id || !(await storeEdit(id))) return;
    // Added before the answer arrives, since events about the e-mail may come earlier. The row is not drawn yet: it
    // would become smaller, and after a refusal the mouse pointer would be on the next one.
    queued.add(id);
    const answer = await requestSending(requestOf(email));
    if (answer.ok) return decided(id);
    queued.delete(id);
    emailActionError(answer);
  });
}

export async function markReplied(id: string, wantsNoMore = false): Promise<void> {
  await working(id, 'deciding', async () => {
    const email = book.emails.get(id);
    if (!email) return;
    await endSequence({
      ...requestOf(email),
      prospectId: email.prospectId,
      email: email.to.email,
      ...(wantsNoMore && { wantsNoMore }),
    });
  });
}

interface Answered {
  agentId: string;
  messageId: string;
  prospectId: string;
  email: string | null;
  wantsNoMore?: boolean;
}

/** For an answer that the user has seen but the inbox has not. */
export async function endSequence({ email, ...whose }: Answered): Promise<void> {
  const question = `Put ${email} on the suppression list? No campaign will write there any more.`;
  if (whose.wantsNoMore && !(await confirmDialog(question, { yes: 'No more email' }))) return;
  const answer = await answerTo(tarvo.markEmailReplied(whose));
  if (!answer.ok) return emailActionError(answer);
  const { skippedDrafts: count } = answer;
  const also = count > 0 ? ` — ${several(count, 'pending follow-up')} skipped` : '';
  showSimpleToast(`Sequence ended for ${email}${also}`);
  await refreshEmails();
}

/** `isNoReply`: a mail was mistaken for an answer. */
export async function releaseHold(id: string, isNoReply = false): Promise<void> {
  const question =
    'Have you reviewed this message in your inbox? Resume follow-ups under the existing schedule and approval rules?';
  if (!(await confirmDialog(question, { yes: 'Resume' }))) return;
  await working(id, 'deciding', async () => {
    if (
      !(await isDone(
        tarvo.releaseEmailReplyHold({ messageId: id, ...(isNoReply && { isNoReply }) }),
        'This hold could not be released.',
      ))
    )
      return;
    await refreshEmails();
  });
}

/** The agent imitates the two newest examples. */
export function useAsReference(id: string): void {
  const email = book.emails.get(id);
  if (!email || uiStateOf(id).isReference) return;
  const { subject, bodyText } = textOf(email);
  const original = bodyText.trim() || email.bodyText;
  if (!original) return;
  setUiState(id, { isReference: true });
  teach(email, {
    action: 'approved',
    pinned: true,
    teach: true,
    original,
    context: subject,
    note: 'user-pinned reference example',
  });
  showSimpleToast("Saved — new drafts will imitate this email's voice (2 newest references are used)");
}
