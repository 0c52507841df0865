// The user's decisions about single messages. Each one uses the current version of the message, and does
// nothing if it no longer exists. It always applies to the agent that wrote the message, even if another one
// is shown.

import { answerTo, type OutreachMessage } from '../../../shared/shared.ts';
import { confirmDialog, isDone, showSimpleToast } from '../../kit/kit.ts';
import { hasJustDecided } from '../just-decided.ts';
import { type saveDraftFeedback, saveDraftFeedback as saveFeedback } from '../learnings/learnings.ts';
import { decided } from '../queue/queue.ts';
import { state } from '../state.ts';
import { drawMessage, findMessage, keepPlace, keyOf, sending } from './known-messages.ts';
import { addressOf } from './people.ts';
import { refreshMessages } from './refresh.ts';

/** Reports to the agent what the user did, with the person's name. */
export function teach(
  message: OutreachMessage,
  entry: Omit<Parameters<typeof saveDraftFeedback>[1], 'platform' | 'context'>,
): void {
  const { agentId } = message;
  const platform = state.agentsMap.get(agentId)?.platform ?? message.platform;
  saveFeedback(agentId, { ...entry, platform, context: addressOf(message) });
}

const requestOf = ({ agentId, id: messageId }: OutreachMessage) => ({ agentId, messageId });

/** Approves the message without sending it. */
export async function approve(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  decided(keyOf(id));
  await isDone(tarvo.approveOutreach(requestOf(message)), 'Could not approve this draft.');
  await refreshMessages();
}

export async function unapprove(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  await isDone(tarvo.unapproveOutreach(requestOf(message)), 'Could not unapprove this draft.');
  await refreshMessages();
}

/** Without a reason, the agent does not learn from it. A double key press skips only one message. */
export async function skip(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message || hasJustDecided()) return;
  decided(keyOf(id));
  const isSkipped = await isDone(tarvo.skipOutreachMessage(requestOf(message)), 'Could not skip this draft.');
  if (isSkipped) teach(message, { action: 'deleted', original: message.draft, teach: false });
  await refreshMessages();
}

/** Adds the message to the queue, which sends one at a time. */
export async function sendNow(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message || sending.queued.has(id) || sending.current === id) return;
  // Added before the answer arrives, since events about the message may come earlier.
  sending.queued.add(id);
  drawMessage(id);
  decided(keyOf(id));
  const answer = await answerTo(tarvo.sendOutreachNow(requestOf(message)));
  if (!answer.ok) {
    sending.queued.delete(id);
    drawMessage(id);
    return showSimpleToast(answer.error || 'Could not queue the send.');
  }
  // If the message was approved earlier, the agent has already learned from it.
  const { status, draft } = message;
  if (status !== 'approved')
    teach(message, { action: 'approved', original: draft, final: draft, teach: true });
}

export async function markSent(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  const question = `Mark this DM to ${addressOf(message)} as sent? Use this only if you already sent it outside Tarvo.`;
  if (!(await confirmDialog(question, { yes: 'Mark as sent', careful: true }))) return;
  if (!(await isDone(tarvo.markOutreachSent(requestOf(message)), 'Could not mark this DM as sent.'))) return;
  keepPlace(id);
  decided(keyOf(id));
  await refreshMessages();
}

export async function copyDraft(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  await navigator.clipboard.writeText(message.draft);
  showSimpleToast('Copied to clipboard');
}

export async function pauseRelationship(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  const paused = !message.relationship?.paused;
  await isDone(
    tarvo.pauseXRelationship({ ...requestOf(message), paused }),
    'Could not change this relationship.',
  );
  await refreshMessages();
}

export async function openProfile(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  tarvo.trackEvent({ event: 'dm_open_profile_clicked', properties: { agent_id: message.agentId } });
  await isDone(
    tarvo.openProspectInBrowser({ ...requestOf(message), target: 'profile' }),
    'Could not open this profile.',
  );
}

/** Opens the conversation in the live browser, where the user can send the message. */
export async function openDm(id: number): Promise<void> {
  const message = findMessage(id);
  if (!message) return;
  const answer = await answerTo(tarvo.openProspectInBrowser({ ...requestOf(message), target: 'dm' }));
  const platform = state.agentsMap.get(message.agentId)?.platform;
  showSimpleToast(answer.ok ? opened(platform, answer.mode) : answer.error || 'Could not open the DM.', 7000);
  await refreshMessages();
}

function opened(platform: string | undefined, mode: string | undefined): string {
  if (mode === 'connection_request') {
    return 'Blank connection note opened. Draft copied; paste only when ready.';
  }
  if (platform === 'linkedin-outreach') {
    return 'Blank LinkedIn message opened. Draft copied; paste only when ready.';
  }
  return platform === 'reddit-dm'
    ? 'Draft copied — paste it in the message box and send. Then choose "Mark as sent" here.'
    : "Draft copied — paste it in the message box and send. I'll mark it Sent.";
}
