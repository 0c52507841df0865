// Routes for public texts of agents: writing drafts or adding own ones, changing, approving and rejecting
// them, and moving planned texts.

import {
  type AnswerOf,
  effectiveLength,
  type FeedbackInput,
  isRecord,
  normalizePlatform,
  type PendingDraft,
  type PlatformKey,
  textLimitOf,
} from '../../shared/shared.ts';
import { findAgent, type Host, type Store } from '../../store/store.ts';
import { getAgentOr404, getEditableAgentOr409 } from '../agents-by-id.ts';
import { createNext } from '../next.ts';
import {
  EMPTY_TEXT,
  isMissing,
  type ManagementServices,
  meantIn,
  numberIn,
  type Route,
  type RouteAnswer,
  RouteError,
  refuseOthers,
  route,
  timeIn,
} from '../route.ts';
import { draftPatch } from './editing.ts';

/**
 * Moves the texts of an agent through two queues, pending and scheduled, by calls of `invoke`.
 * Generated or handed-in drafts start as pending; approving plans them, and publishing sends them
 * at once or plans them for now while the engine is busy. A request can end early in two ways: a
 * thrown RouteError, or a returned answer whose `ok` is false. No queue is kept here, so the
 * helpers read it again after a change to report the stored state.
 */
const PENDING = '/v1/agents/:id/backlog/pending';
const SCHEDULED = '/v1/agents/:id/backlog/scheduled';

/**
 * The error text in `generate` lists these platforms by name, so both have to change together.
 */
const POSTING: readonly PlatformKey[] = ['twitter-post', 'linkedin-post', 'threads-post', 'reddit-post'];
/**
 * Applied in two ways: `generate` lowers a larger count to this, while the save route refuses a
 * longer list.
 */
const MAX_DRAFTS = 5;
const USUAL_DRAFTS = 3;

type Judged = 'edited' | 'deleted' | 'approved';

export function draftRoutes({ store }: Pick<Host, 'store'>, services: ManagementServices): Route[] {
  const { invoke, recordFeedback, engine } = services;
  const next = createNext(store, services);

  // Loads the whole pending queue on each call and gives undefined for an unknown id. Callers that
  // cannot go on without the draft use `pendingDraft` instead.
  const find = async (agentId: string, itemId: string) =>
    (await invoke('get-pending-backlog', agentId)).find(({ id }) => id === itemId);

  async function pendingDraft(agentId: string, itemId: string): Promise<PendingDraft> {
    const draft = await find(agentId, itemId);
    if (!draft) throw new RouteError(400, 'Pending item not found');
    return draft;
  }

  /** Reports what a program did with a draft. The agent does not learn from it. */
  function recordDraftFeedback(
    agentId: string,
    { content, context }: Pick<PendingDraft, 'content' | 'context'>,
    action: Judged,
    final = content,
  ): void {
    // `final` falls back to the original text, so just an edit reports two different texts. The
    // context is the first of topic, hashtag and author that is not empty.
    const entry: FeedbackInput = {
      platform: normalizePlatform(findAgent(store, agentId)?.platform),
      action,
      original: content,
      final,
      context: context.topic || context.hashtag || context.author || '',
      teach: false,
    };
    recordFeedback(agentId, entry);
  }

  /** Throws when the text is too long, like the editor in the window. */
  function checkLength(agentId: string, text: unknown): void {
    // A missing text passes, since a change may concern other fields alone.
    if (typeof text !== 'string') return;
    const agent = findAgent(store, agentId);
    // Without a limit the excess is -Infinity, so any length passes. With a limit of 280, an
    // effective length of 290 gives 10, which the message asks to trim.
    const excess = effectiveLength(text, agent) - (textLimitOf(agent) ?? Infinity);
    if (excess > 0) throw new RouteError(400, `Trim ${excess} characters to save.`);
  }

  async function generate(agentId: string, count: unknown): Promise<RouteAnswer> {
    if (!POSTING.includes(getEditableAgentOr409(store, agentId).platform)) {
      throw new RouteError(
        400,
        'Post drafting supports Twitter Post, LinkedIn Post, Threads Post, and Reddit Post agents.',
      );
    }
    // A missing count and 0 both lead to 3 drafts. Other numbers are rounded and then held between
    // 1 and 5: 9 becomes 5, -2 becomes 1, and 0.4 rounds to 0 and becomes 1.
    const wanted = Math.round(numberIn(count) || USUAL_DRAFTS);
    const requestedCount = Math.min(Math.max(wanted, 1), MAX_DRAFTS);
    const drafts = await newDrafts(store, services, agentId, () =>
      invoke('generate-backlog', { agentId, count: requestedCount }),
    );
    return drafts.ok ? { requestedCount, ...drafts } : drafts;
  }

  /** Without a time, the draft gets the next free one. */
  async function approveAndScheduleItem(agentId: string, itemId: string, at?: number): Promise<RouteAnswer> {
    // The stored text is checked again before planning, so a draft that is too long is stopped
    // here however it got into the queue.
    const { type, content } = await pendingDraft(agentId, itemId);
    checkLength(agentId, content);
    const login = await invoke('check-agent-login', agentId);
    if (!login.ok) return login;
    // A platform that needs no login passes, whatever `loggedIn` says.
    if (login.required && !login.loggedIn) {
      const error = `Not logged in to ${login.platform}. Log in inside Tarvo AI before approving this draft.`;
      return { ok: false, code: 'login_required', loginStatus: login, error };
    }
    // A given time skips the search for a slot; `publish` relies on this when it passes the
    // current time.
    const scheduledAt = at ?? (await nextSlot(agentId, type));
    const answer = await invoke('schedule-pending-item', { agentId, itemId, scheduledAt });
    if (!answer.ok) return answer;
    // Reported after the scheduling has succeeded, so a refused approval leaves no feedback.
    recordDraftFeedback(agentId, answer.item, 'approved');
    return {
      ok: true,
      scheduledAt,
      next: next.atItsTime(agentId, answer.item, await invoke('get-scheduled-items', agentId)),
      item: named(answer.item),
    };
  }

  // Throws instead of returning a refusal, so the caller can use the result as a time straight
  // away.
  async function nextSlot(agentId: string, type: PendingDraft['type']): Promise<number> {
    const slot = await invoke('get-backlog-slot', { agentId, type });
    if (slot.ok) return slot.scheduledAt;
    throw new RouteError(400, slot.error || 'Could not compute a schedule slot');
  }

  /** Moves a planned text to another time, and tells what will happen then. */
  async function planned(
    agentId: string,
    itemId: string,
    plan: () => Promise<AnswerOf<'retry-scheduled-item'>>,
  ): Promise<RouteAnswer> {
    // The change has to run before the list is read; otherwise the answer would carry the old
    // time. If the change fails, or the item is no longer in the list, the answer of the change is
    // returned as it is.
    const answer = await plan();
    const items = await invoke('get-scheduled-items', agentId);
    const item = items.find(({ id }) => id === itemId);
    if (!answer.ok || !item) return answer;
    return { ok: true, scheduledAt: item.scheduledAt, next: next.atItsTime(agentId, item, items) };
  }

  async function publish(agentId: string, itemId: string): Promise<RouteAnswer> {
    // Checked for both paths below, because `approveAndScheduleItem` does not do it itself.
    getEditableAgentOr409(store, agentId);
    const item = await pendingDraft(agentId, itemId);
    // The browser may be busy for many minutes. The text is planned for now instead, so that the program does
    // not have to wait.
    if (!engine.isIdle()) {
      const planned = await approveAndScheduleItem(agentId, itemId, Date.now());
      // `planned` may also be a refusal, such as a missing login. Its `ok` and error are kept, and
      // `published` is false either way.
      return { ...planned, published: false };
    }
    const answer = await invoke('execute-backlog-item', { agentId, item });
    if (!answer.ok) return answer;
    // Comes after the publishing, so a failed attempt leaves the draft pending and it can be tried
    // again.
    const removed = await invoke('approve-pending-item', { agentId, itemId });
    // The post has already been handled at this point, so the error tells the program to look at
    // the queue before it repeats the request.
    if (!removed.ok) return { ok: false, error: STILL_PENDING };
    // The call can succeed without a post going out; then `published` is false and `skipped` is
    // passed on.
    const { skipped } = answer;
    return { ok: true, published: !skipped, skipped, agentId, item: named(item) };
  }

  return [
    route('POST', '/v1/agents/:id/post-drafts', ({ segments: [agentId], body }) =>
      generate(agentId, body.count),
    ),
    route('POST', '/v1/agents/:id/post-drafts/save', async ({ segments: [agentId], body: { drafts } }) => {
      getEditableAgentOr409(store, agentId);
      if (Array.isArray(drafts) && drafts.length > MAX_DRAFTS) {
        throw new RouteError(400, `Hand in ${MAX_DRAFTS} drafts at most.`);
      }
      // All drafts are checked before the call that saves them, so one text that is too long stops
      // the whole list. The `?.` lets null entries through to that call.
      for (const draft of Array.isArray(drafts) ? drafts : []) checkLength(agentId, draft?.content);
      const answer = await invoke('save-post-drafts', { agentId, drafts: handedIn(drafts) });
      return answer.ok ? { ...answer, safety: `Drafts were saved ${ONLY_DRAFTS}` } : answer;
    }),

    route('GET', PENDING, async ({ segments: [agentId] }) => ({
      ok: true,
      items: await invoke('get-pending-backlog', agentId),
    })),
    route('PATCH', `${PENDING}/:itemId`, async ({ segments: [agentId, itemId], body }) => {
      // This copy is read before the patch and so still holds the old text, which the feedback
      // below needs as the original.
      const draft = await pendingDraft(agentId, itemId);
      checkLength(agentId, body.content);
      const patch = draftPatch(draft, meantIn(body), () => getAgentOr404(store, agentId));
      refuseOthers(body, 'content', 'title', 'flairName');
      // A change of title or flair alone leaves `content` undefined and is not reported.
      if (patch.content !== undefined) recordDraftFeedback(agentId, draft, 'edited', patch.content);
      const answer = await invoke('patch-pending-item', { agentId, itemId, patch });
      if (!answer.ok) return answer;
      // Read again so that the program sees the draft as stored, not the patch it sent.
      const item = await find(agentId, itemId);
      if (!item) return { ok: false, error: 'Draft was not found after saving.' };
      return { ok: true, persisted: true, item };
    }),
    route('DELETE', `${PENDING}/:itemId`, async ({ segments: [agentId, itemId] }) => {
      // The text must be read before the deletion, since the feedback contains it. An unknown id
      // is not refused here; the delete call decides on the answer.
      const draft = await find(agentId, itemId);
      if (draft) recordDraftFeedback(agentId, draft, 'deleted');
      return invoke('delete-pending-item', { agentId, itemId });
    }),
    route('POST', `${PENDING}/:itemId/approve`, ({ segments: [agentId, itemId], body }) => {
      refuseOthers(body, 'scheduledAt');
      // Undefined makes `approveAndScheduleItem` look for a free slot, whereas a time that is
      // present has to get through `timeIn`.
      const at = isMissing(body.scheduledAt) ? undefined : timeIn(body, 'scheduledAt');
      return approveAndScheduleItem(agentId, itemId, at);
    }),
    route('POST', `${PENDING}/:itemId/publish`, ({ segments: [agentId, itemId] }) =>
      publish(agentId, itemId),
    ),

    route('GET', SCHEDULED, async ({ segments: [agentId] }) => ({
      ok: true,
      items: await invoke('get-scheduled-items', agentId),
    })),
    route('PATCH', `${SCHEDULED}/:itemId`, ({ segments: [agentId, id], body }) => {
      const { content } = body;
      checkLength(agentId, content);
      // A text of nothing but spaces counts as empty too.
      if (typeof content === 'string' && !content.trim()) {
        throw new RouteError(400, EMPTY_TEXT);
      }
      refuseOthers(body, 'content');
      return invoke('update-scheduled-item', { agentId, id, content });
    }),
    route('POST', `${SCHEDULED}/:itemId/reschedule`, ({ segments: [agentId, id], body }) => {
      const scheduledAt = timeIn(body, 'scheduledAt');
      refuseOthers(body, 'scheduledAt');
      // Handed over as a function, so that `planned` decides when it runs and reads the list
      // afterwards.
      return planned(agentId, id, () => invoke('reschedule-scheduled-item', { agentId, id, scheduledAt }));
    }),
    route('POST', `${SCHEDULED}/:itemId/retry`, ({ segments: [agentId, itemId] }) =>
      planned(agentId, itemId, () => invoke('retry-scheduled-item', { agentId, itemId })),
    ),
    route('DELETE', `${SCHEDULED}/:itemId`, ({ segments: [agentId, itemId] }) =>
      invoke('cancel-scheduled-item', { agentId, itemId }),
    ),
  ];
}

/** Null counts as missing, since many programs send it for empty fields. */
const handedIn = (drafts: unknown): unknown =>
  Array.isArray(drafts)
    ? drafts.map((draft) =>
        isRecord(draft)
          ? { ...draft, topic: draft.topic ?? undefined, sourceRef: draft.sourceRef ?? undefined }
          : draft,
      )
    : drafts;

/**
 * Ends two sentences, "Drafts were saved" and "Drafts were created", so the wording must fit after
 * both.
 */
const ONLY_DRAFTS = 'for review only. Nothing was approved, scheduled, or published.';
const STILL_PENDING =
  'The post was published, but the pending draft could not be removed. Check the queue before retrying.';

const NOTHING = 'The agent has written nothing that could be kept.';

/** Runs `write`, and returns the drafts that it has added. */
export async function newDrafts(
  store: Pick<Store, 'loadAgents'>,
  { invoke, engine }: Pick<ManagementServices, 'invoke' | 'engine'>,
  agentId: string,
  write: () => Promise<AnswerOf<'run-now' | 'generate-backlog'>>,
) {
  // Must be taken before `write` runs, because new drafts are recognised by their ids alone. With
  // a and b before and a, b and c afterwards, c is the created one.
  const before = new Set((await invoke('get-pending-backlog', agentId)).map(({ id }) => id));
  const answer = await write();
  if (!answer.ok) return answer;
  const pending = await invoke('get-pending-backlog', agentId);
  const createdItems = pending.filter(({ id }) => !before.has(id));
  // An answer with `generatedCount` brings its own obstacle, if there was one. For the other kind,
  // the explanation is the note in the run state of the agent.
  const reason =
    'generatedCount' in answer
      ? (answer.obstacle ?? NOTHING)
      : engine.runStateOf(getAgentOr404(store, agentId)).note;
  // `reason` appears just when nothing was created. The constant `ok` lets callers such as
  // `generate` tell this result from a refusal by its type.
  return {
    ok: true as const,
    createdItems,
    ...(createdItems.length === 0 && { reason }),
    pendingCount: pending.length,
    safety: `Drafts were created ${ONLY_DRAFTS}`,
  };
}

/**
 * Keeps answers short: the other fields of a draft, such as its context, are left out.
 */
const named = ({ id, type, content }: Pick<PendingDraft, 'id' | 'type' | 'content'>) => ({
  id,
  type,
  content,
});
