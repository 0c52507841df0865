// What programs can do with messages to people: read the queue, rewrite drafts, decide them, and send approved ones.
// There is no way to send everything, and whatever was rewritten needs another approval.

import { normalizePlatform } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { DM_PLATFORMS, dailyRoom, summarizeDmQueue } from './dm-queue.ts';
import {
  type Input,
  type ManagementServices,
  numberIn,
  type Route,
  type RouteAnswer,
  RouteError,
  route,
} from './route.ts';
import { bulkEdit, idList, sendEach } from './several.ts';

const MESSAGES = '/v1/outreach/dm';

export function messageRoutes({ store }: Pick<Host, 'store'>, services: ManagementServices): Route[] {
  const { invoke, recordFeedback, outreach } = services;

  async function dmQueue(agentId?: string): Promise<RouteAnswer> {
    const queue = await invoke('get-outreach-queue', { agentId });
    if (!queue.ok) return queue;
    const agentIds = agentId ? [agentId] : writers();
    const rooms = await Promise.all(agentIds.map(async (id) => [id, await roomOf(id)] as const));
    const dailyByAgent = Object.fromEntries(rooms.filter(([, room]) => room));
    return { ok: true, ...summarizeDmQueue(queue.messages), dailyByAgent };
  }

  const writers = () =>
    store
      .loadAgents()
      .filter(({ platform, isDraft }) => DM_PLATFORMS.includes(platform) && !isDraft)
      .map(({ id }) => id);

  const roomOf = (agentId: string) => invoke('outreach-stats', { agentId }).then(dailyRoom, () => undefined);

  async function editDmDraft(agentId: unknown, given: unknown, draft: unknown): Promise<RouteAnswer> {
    const messageId = idIn(given);
    const before = outreach.getMessage(messageId);
    const answer = await invoke('outreach-update-draft', { agentId, messageId, draft });
    if (!answer.ok) return answer;
    if (before && before.draft !== draft) {
      recordFeedback(before.agent_id, {
        platform: normalizePlatform(findAgent(store, before.agent_id)?.platform ?? before.platform),
        action: 'edited',
        original: before.draft,
        final: String(draft),
        context: `@${before.handle}`,
        teach: false,
      });
    }
    const { status } = answer;
    return { ok: true, messageId, status, requiresApproval: status !== 'approved' };
  }

  function sendApproved(agentId: unknown, given: unknown) {
    const messageId = idIn(given);
    const message = outreach.getMessage(messageId);
    if (message?.agent_id === agentId && message?.status !== 'approved') {
      return { ok: false, error: 'Draft must be approved before MCP can send it' };
    }
    return invoke('outreach-send-now', { agentId, messageId, requireApproval: true });
  }

  const named = (body: Input) => ({ agentId: body.agentId, messageIds: idList(body).map(numberIn) });

  return [
    route('GET', MESSAGES, ({ query }) => dmQueue(query.agentId || undefined)),
    route('PATCH', MESSAGES, ({ body }) =>
      bulkEdit(body, ({ messageId, draft }) => editDmDraft(body.agentId, messageId, draft)),
    ),
    route('POST', `${MESSAGES}/approve`, ({ body }) => invoke('outreach-approve', named(body))),
    route('POST', `${MESSAGES}/unapprove`, ({ body }) => invoke('outreach-unapprove', named(body))),
    route('POST', `${MESSAGES}/send`, ({ body }) =>
      sendEach(body, (messageId) => sendApproved(body.agentId, messageId)),
    ),
    route('PATCH', `${MESSAGES}/:messageId`, ({ segments: [messageId], body: { agentId, draft } }) =>
      editDmDraft(agentId, messageId, draft),
    ),
    route('POST', `${MESSAGES}/:messageId/skip`, ({ segments: [messageId], body: { agentId } }) =>
      invoke('outreach-skip', { agentId, messageId: idIn(messageId) }),
    ),
  ];
}

function idIn(value: unknown): number {
  const id = numberIn(value);
  if (id === undefined) throw new RouteError(400, 'A numeric messageId is required');
  return id;
}
