// Routes for messages to people: reading the queue, rewriting, approving, rejecting and sending them. A
// program must name each message that it sends, and a rewritten one has to be approved again.

import type { StoredMessage } from '../outreach/outreach.ts';
import { type Agent, type FeedbackInput, isDmKey, normalizePlatform } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { dailyRoom, summarizeDmQueue } from './dm-queue.ts';
import { createNext, withNext } from './next.ts';
import {
  EMPTY_TEXT,
  type Input,
  type ManagementServices,
  numberIn,
  type Route,
  type RouteAnswer,
  RouteError,
  refuseOthers,
  route,
} from './route.ts';
import { bulkEdit, idList, sendEach } from './several.ts';

/**
 * Handlers pass the work on to `invoke` and add what a program needs around it. Requests about
 * several messages go through `bulkEdit` or `sendEach`, which call the function for a single
 * message once per entry, so one failure does not stop the rest. Both that edit and that send
 * first look at the stored message: the edit to keep the old text for feedback, the send to check
 * owner and approval.
 */
const MESSAGES = '/v1/outreach/dm';

export function messageRoutes({ store }: Pick<Host, 'store'>, services: ManagementServices): Route[] {
  const { invoke, recordFeedback, outreach } = services;
  const next = createNext(store, services);

  async function dmQueue(agentId?: string): Promise<RouteAnswer> {
    const queue = await invoke('get-outreach-queue', { agentId });
    if (!queue.ok) return queue;
    const agentIds = agentId ? [agentId] : writers();
    const rooms = await Promise.all(agentIds.map(async (id) => [id, await roomOf(id)] as const));
    // Agents whose numbers could not be read are left out instead of showing up without a value.
    const dailyByAgent = Object.fromEntries(rooms.filter(([, room]) => room));
    return { ok: true, ...summarizeDmQueue(queue.messages), dailyByAgent };
  }

  const writers = () =>
    store
      .loadAgents()
      .filter(({ platform, isDraft }) => isDmKey(platform) && !isDraft)
      .map(({ id }) => id);

  // A rejected request becomes undefined, so that one agent's failed statistics do not cost the
  // program the whole queue.
  const roomOf = (agentId: string) => invoke('outreach-stats', { agentId }).then(dailyRoom, () => undefined);

  async function editDmDraft(agentId: unknown, given: unknown, edit: Input): Promise<RouteAnswer> {
    const messageId = idIn(given);
    const { draft } = edit;
    refuseOthers(edit, 'draft');
    // This stops only blank text. A draft that is missing or not a text goes on to the channel,
    // which answers for it.
    if (typeof draft === 'string' && !draft.trim()) throw new RouteError(400, EMPTY_TEXT);
    // Has to be read before the update, since the feedback compares the old text with the new one.
    // If no message is found, the edit still goes to the channel, but no feedback is recorded.
    const before = outreach.getMessage(messageId);
    const answer = await invoke('outreach-update-draft', { agentId, messageId, draft });
    if (!answer.ok) return answer;
    const feedback = before && buildDmEditFeedback(findAgent(store, before.agent_id), before, String(draft));
    if (feedback) recordFeedback(before.agent_id, feedback);
    const { status } = answer;
    return { ok: true, messageId, status, requiresApproval: status !== 'approved' };
  }

  // A refusal is returned and a bad id throws; `sendEach` lists both as failures of this message
  // alone.
  function sendApprovedDmEach(agentId: unknown, given: unknown) {
    const messageId = idIn(given);
    const error = approvedDmSendError(outreach.getMessage(messageId), agentId);
    return error
      ? { ok: false, error }
      : invoke('outreach-send-now', { agentId, messageId, requireApproval: true });
  }

  // The text "12" becomes 12. A text such as "abc" becomes undefined but keeps its place in the
  // list.
  const named = (body: Input) => ({ agentId: body.agentId, messageIds: idList(body).map(numberIn) });

  return [
    route('GET', MESSAGES, ({ query }) => dmQueue(query.agentId || undefined)),
    route('PATCH', MESSAGES, ({ body }) =>
      bulkEdit(body, (edit) => editDmDraft(body.agentId, edit.messageId, edit)),
    ),
    route('POST', `${MESSAGES}/approve`, ({ body }) =>
      withNext(invoke('outreach-approve', named(body)), () => next.afterApproval(MESSAGES)),
    ),
    route('POST', `${MESSAGES}/unapprove`, ({ body }) => invoke('outreach-unapprove', named(body))),
    route('POST', `${MESSAGES}/send`, ({ body }) =>
      sendEach(
        body,
        (messageId) => sendApprovedDmEach(body.agentId, messageId),
        next.afterSend(MESSAGES, { waits: 'isQueued', reason: 'lastError' }),
      ),
    ),
    route('PATCH', `${MESSAGES}/:messageId`, ({ segments: [messageId], body }) =>
      editDmDraft(body.agentId, messageId, body),
    ),
    route('POST', `${MESSAGES}/:messageId/skip`, ({ segments: [messageId], body: { agentId } }) =>
      invoke('outreach-skip', { agentId, messageId: idIn(messageId) }),
    ),
  ];
}

/**
 * Compares with undefined because 0 is a number too and is let through.
 */
function idIn(value: unknown): number {
  const id = numberIn(value);
  if (id === undefined) throw new RouteError(400, 'A numeric messageId is required');
  return id;
}

/**
 * The owner is compared strictly, so an `agentId` of another type than the stored one does not
 * match.
 */
function approvedDmSendError(message: StoredMessage | null, agentId: unknown): string | undefined {
  if (!message) return 'Draft not found';
  if (message.agent_id !== agentId) return 'Draft does not belong to this agent';
  return message.status === 'approved' ? undefined : 'Draft must be approved before MCP can send it';
}

/** Feedback about a program's edit. The agent does not learn from it. */
function buildDmEditFeedback(
  agent: Agent | undefined,
  { draft: original, handle, platform }: StoredMessage,
  final: string,
): FeedbackInput | undefined {
  if (final === original) return undefined;
  // If the agent no longer exists, the platform stored with the message is used.
  return {
    platform: normalizePlatform(agent?.platform ?? platform),
    action: 'edited',
    original,
    final,
    context: `@${handle}`,
    teach: false,
  };
}
