// Actions for all messages in the current view. Before anything that cannot be undone, a question shows their
// number.

import { answerTo, type OutreachMessage, several } from '../../../shared/shared.ts';
import { confirmDialog, showSimpleToast } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { moveTo, view } from '../queue/queue.ts';
import { state } from '../state.ts';
import { emptySendQueue, messagesOf, sending } from './known-messages.ts';
import { isResolved, isSendable } from './order.ts';
import { alsoWritten } from './people.ts';
import { refreshMessages } from './refresh.ts';
import { roomToday } from './room.ts';
import { readStanding, standingOf } from './standing.ts';

/**
 * Approves, sends, stops or clears many messages at once. Approving and sending start from the
 * messages in view, ask with the counts worked out here, and then make one request per agent, one
 * after the other. Agents whose request fails don't keep the remaining ones from being asked.
 * Approving, sending and clearing finish by loading the messages again, while stopping only
 * empties the page's own send queue.
 */
export async function approveAll(): Promise<void> {
  const pending = messagesOf().filter(({ status }) => status === 'pending_review');
  if (pending.length === 0) return;
  // Messages without a warning add nothing, so this holds one entry per warned message. With 5
  // drafts, 3 of them warned and 1 of those matched by alsoWritten, the question says that 2 were
  // contacted and that 1 has another agent's message.
  const known = pending.flatMap(({ crossAgentWarning }) => crossAgentWarning ?? []);
  const drafted = known.filter((earlier) => alsoWritten(earlier)).length;
  const contacted = known.length - drafted;
  // A count of 0 is falsy and is filtered out with its sentence. Each sentence starts with its own
  // space, so they can be joined without a separator.
  const warning = [
    contacted &&
      ` ${contacted} of them ${contacted === 1 ? 'was' : 'were'} already contacted by another agent.`,
    drafted && ` For ${drafted} of them another agent has a message too.`,
  ]
    .filter(Boolean)
    .join('');
  const question = `Approve ${several(pending.length, 'DM draft')}?${warning} Nothing is sent until you choose to send.`;
  if (!(await confirmDialog(question, { yes: 'Approve' }))) return;

  let approved = 0;
  for (const [agentId, messages] of byAgent(pending)) {
    const messageIds = messages.map(({ id }) => id);
    const answer = await answerTo(tarvo.approveOutreach({ agentId, messageIds }));
    // Counts what the answers report as approved, not what was asked for. An answer without a list
    // adds 0.
    approved += answer.approved?.length ?? 0;
  }
  showSimpleToast(`${several(approved, 'draft')} ready to send.`);
  await refreshMessages();
}

export async function sendApproved(): Promise<void> {
  // Messages already in the queue are left out, so they are neither counted nor offered a second
  // time.
  const ready = messagesOf().filter((one) => isSendable(one) && !sending.queued.has(one.id));
  if (ready.length === 0) return showSimpleToast('Approve the drafts you want to send first.');
  const what = several(ready.length, 'approved DM');
  const room = await roomFor(ready);
  // With 12 messages and room for 5, the question says "5 of them today" and that the others wait.
  // With no room it says "None" and "They". When everything fits, nothing is added.
  const today =
    room < ready.length
      ? ` ${room === 0 ? 'None' : room} of them today: a limit allows no more. ${room === 0 ? 'They' : 'The others'} wait here until you send them again.`
      : '';
  const question = `Send ${what}?${today} The agent sends them one by one with natural pauses. You can keep editing queued drafts, and your edits are what go out.`;
  if (!(await confirmDialog(question, { yes: `Send ${several(ready.length, 'DM')}`, careful: true }))) return;
  // The focused button has become "Stop", so the focus is moved away from it.
  moveTo(view.current);

  let queued = 0;
  const failed: string[] = [];
  // Only the agents matter here. Unlike in approveAll, no message ids are passed along.
  for (const [agentId] of byAgent(ready)) {
    const answer = await answerTo(tarvo.sendOutreachAll({ agentId }));
    if (answer.ok) queued += answer.queued;
    else failed.push(agentName(state.agentsMap.get(agentId)));
  }
  if (failed.length > 0) {
    const others = `${several(queued, 'DM')} from other agents queued.`;
    showSimpleToast(`Could not start sending for ${failed.join(', ')}. ${others}`);
  }
  await refreshMessages();
}

async function roomFor(ready: OutreachMessage[]): Promise<number> {
  const agents = byAgent(ready);
  // The standings are read afresh, all at the same time, before standingOf is used below, so the
  // room is not worked out from older numbers.
  await Promise.all([...agents.keys()].map(readStanding));
  const senders = [...agents].flatMap(([agentId, messages]) => {
    const agent = state.agentsMap.get(agentId);
    // Invitations are counted within the messages, not beside them: 4 messages with 3 connection
    // requests give 4 and 3. An agent that is no longer known is left out.
    const invitations = messages.filter(({ actionType }) => actionType === 'connection_request').length;
    return agent ? { agent, standing: standingOf(agentId), messages: messages.length, invitations } : [];
  });
  return roomToday(senders);
}

/** Stops sending. A message that was already sent still arrives; the others stay approved. */
export async function stopSending(): Promise<void> {
  const answer = await answerTo(tarvo.cancelOutreachSends());
  // The page's queue stays as it is when the request fails, since the sending may still be going
  // on.
  if (!answer.ok) return showSimpleToast(answer.error || 'The sending could not be stopped.');
  emptySendQueue();
  showSimpleToast(`Stopping — ${several(answer.dropped, 'draft')} kept for later.`);
}

/** Removed messages stay in the database, so that nobody gets a first message twice. */
export async function clearResolved(): Promise<void> {
  // Taken before the question, so changing the view while it is open doesn't change whose messages
  // are cleared.
  const { filter } = view;
  const { length } = messagesOf().filter(isResolved);
  if (length === 0) return;
  const question = `Clear ${several(length, 'sent/skipped draft')} from this list? They're archived (kept so the agent won't re-message the same people), just hidden here.`;
  if (!(await confirmDialog(question, { yes: 'Clear' }))) return;
  // Without an agent, this also includes messages of deleted agents, which no tab shows.
  const answer = await answerTo(tarvo.clearOutreachQueue(filter === 'all' ? {} : { agentId: filter }));
  if (!answer.ok) return showSimpleToast(answer.error || 'Could not clear the queue.');
  await refreshMessages();
  showSimpleToast(`Cleared ${several(answer.cleared, 'draft')}.`);
}

/** The messages of each agent. The agent with the newest message comes first. */
function byAgent(messages: OutreachMessage[]): Map<string, OutreachMessage[]> {
  return Map.groupBy(messages, ({ agentId }) => agentId);
}
