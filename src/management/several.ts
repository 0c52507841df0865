// For requests about several texts: each is handled separately, and the answer contains the result of each.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf } from '../shared/shared.ts';
import { type Input, plainIn, type RouteAnswer } from './route.ts';

type Id = unknown;
type Outcome = { ok?: boolean; error?: string; reason?: string } | undefined;
interface Failure {
  messageId: Id;
  error: string;
}

/** The ids in a body: the list if there is one, even an empty one, and otherwise the single id. */
export function idList({ messageIds, messageId }: Input): Id[] {
  const named = Array.isArray(messageIds) ? messageIds : [messageId];
  return named.filter((id) => plainIn(id) !== '');
}

export async function bulkEdit(
  { edits, agentId }: Input,
  edit: (edit: Input) => unknown,
): Promise<RouteAnswer> {
  if (!Array.isArray(edits) || edits.length === 0) {
    return { ok: false, error: 'edits[] required: [{ messageId, ... }]' };
  }
  if (!agentId) return NO_AGENT;
  const { done, failed } = await oneByOne(
    edits.map((item): Input => (item && typeof item === 'object' ? item : {})),
    (item) => item.messageId ?? null,
    async (item) => {
      // Gives other work a turn, since there can be thousands of texts, and the window must stay usable.
      await nextTurn();
      return (item.messageId ?? null) === null ? { ok: false, error: 'messageId required' } : edit(item);
    },
  );
  return done.length === 0 ? none('No drafts updated', failed) : { ok: true, updated: done, failed };
}

/**
 * Sends only the messages named in the request. `next` tells the program what will happen to those that are
 * waiting.
 */
export async function sendEach(
  body: Input,
  send: (messageId: Id) => unknown,
  next: string,
): Promise<RouteAnswer> {
  const ids = idList(body);
  if (ids.length === 0) {
    return { ok: false, error: 'messageIds[] required. Name the drafts to send.' };
  }
  if (!body.agentId) return NO_AGENT;
  const { done, failed } = await oneByOne(ids, (id) => id, send);
  return done.length === 0
    ? none('Nothing queued to send', failed)
    : { ok: true, queued: done, failed, next };
}

const NO_AGENT = { ok: false, error: 'agentId required' };

async function oneByOne<T>(items: T[], idOf: (item: T) => Id, work: (item: T) => unknown) {
  const done: Id[] = [];
  const failed: Failure[] = [];
  for (const item of items) {
    const messageId = idOf(item);
    try {
      const outcome = (await work(item)) as Outcome;
      if (outcome?.ok === false) failed.push({ messageId, error: outcome.error || outcome.reason || '' });
      else done.push(messageId);
    } catch (error) {
      failed.push({ messageId, error: messageOf(error) });
    }
  }
  return { done, failed };
}

const none = (what: string, failed: Failure[]) => ({
  ok: false,
  error: `${what}: ${failed.map(({ error }) => error).join('; ')}`,
  failed,
});
