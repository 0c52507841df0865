// Drafts that wait for review, approved texts that wait for their time, and how all of them are published.
// Works with every kind of agent through its module, and knows none by name.

import type { AgentBrowser } from '../browser/browser.ts';
import {
  type Activity,
  type AgentModules,
  type DraftDesk,
  type Engine,
  moduleFor,
  type RunDraftCycle,
  type TimedJob,
} from '../engine/engine.ts';
import type { Llm, WebResearch } from '../generation/generation.ts';
import { type DraftType, type Handlers, type Ms, tryOrLog } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { createAuthors } from './authors.ts';
import { createBatches } from './batch.ts';
import { createDraftCycle } from './draft-cycle.ts';
import { createDrafting } from './drafting.ts';
import { createDueItems } from './due-items.ts';
import { createItemSet } from './item-set.ts';
import { type OnLeft, pendingDrafts, scheduledItems, waitingTexts } from './lists.ts';
import { createOutbox } from './outbox.ts';
import { createPending, type PersistDraft } from './pending.ts';
import { createPublishing } from './publishing.ts';
import { ALREADY_POSTING } from './refusals.ts';
import { createRewriting } from './rewriting.ts';
import { createRunDrafts } from './run-drafts.ts';
import { createScheduled } from './scheduled.ts';
import { createSubjects } from './subjects.ts';
import { leavesToday } from './times.ts';

export { type CalendarServices, createCalendar } from './calendar/calendar.ts';
export { isTooLate, timeWithRoom } from './times.ts';

/**
 * Joins the parts that write, keep, schedule and publish texts into one object. The two lists and
 * the two sets of items are created once per backlog and handed to the parts, so all of them work
 * on the same state. New texts come from the draft cycle and the batches, which both get
 * persistDraft; approved ones wait in the second list. Sending goes through a single publishText,
 * which the outbox and publishNow share. The caller receives the timed jobs and one merged table
 * of handlers.
 */
export interface BacklogOptions {
  modules: AgentModules;
  engine: Engine;
  browser: AgentBrowser;
  activity: Pick<Activity, 'persistAgentActivity'>;
  llm: Llm;
  research: WebResearch;
  /** The user has paused automation. */
  isPaused(): boolean;
}

export interface Backlog extends DraftDesk {
  persistDraft: PersistDraft;
  runDraftCycle: RunDraftCycle;
  /** How many texts of this type the user has planned for the rest of today. */
  plannedToday(agentId: string, type: DraftType): number;
  /** Deletes the drafts and plans of a deleted agent. */
  forgetAgent(agentId: string): void;
  /** Tells a newly loaded page which drafts are being sent. */
  tellSends(): void;
  jobs: TimedJob[];
  /**
   * Merged by object spread from several parts, where a later entry silently replaces an earlier
   * one of the same name. Names therefore have to differ between the parts.
   */
  handlers: Handlers;
}

export function createBacklog(host: Host, options: BacklogOptions): Backlog {
  const { modules, engine, browser, activity, llm, research, isPaused } = options;
  const { store, emit } = host;
  /**
   * An approved draft leaves one list and enters the other. Waiting until both are done shows which drafts
   * are really gone.
   */
  const onLeft: OnLeft = (agentId, ids) =>
    queueMicrotask(() => {
      // Asks both lists after the move is over. If drafts a and b leave and only b was approved, b
      // is found among the scheduled items and lost is [a], so b keeps its reservation.
      const lost = ids.filter((id) => !hasDraft(agentId, id));
      if (lost.length > 0)
        tryOrLog('what lost drafts would have answered', () => engine.dropReservations(lost));
    });
  const drafts = pendingDrafts(store, onLeft);
  const items = scheduledItems(store, onLeft);
  // Covers both lists, so an approved draft still counts as present. The callback above uses this
  // constant before its declaration, which works because its microtask runs only after
  // createBacklog has returned.
  const hasDraft = (agentId: string, id: string) =>
    [drafts, items].some((list) => list.find(agentId, id) !== undefined);
  // Shared by everything here that sends or reschedules, so that one part can see what another is
  // sending.
  const inProgress = createItemSet();
  const published = createItemSet();

  const pending = createPending(host, { drafts, published, engine });
  const { persistDraft } = pending;

  // The engine serves as the desk: it supplies the work and the page for each author.
  const authors = createAuthors({ modules, desk: engine, browser });
  const subjects = createSubjects(host, { research, browser, drafts, items });
  const writersFor = createDrafting({ subjects, rememberTarget: engine.rememberTarget });
  const cycle = createDraftCycle({ authors, writersFor, drafts, items, persistDraft, browser });

  const publishText = createPublishing(host, {
    modules,
    engine,
    browser,
    persistAgentActivity: activity.persistAgentActivity,
  });
  const outbox = createOutbox(host, { engine, drafts, items, inProgress, published, publishText });

  return {
    persistDraft,
    runDraftCycle: cycle.runDraftCycle,
    // Knows only two kinds: posts, and everything else. Asked about a reply, it counts every
    // scheduled item that is not a post. Drafts without approval are not counted.
    plannedToday: (agentId, type) =>
      items
        .of(agentId)
        .filter((item) => (item.type === 'post') === (type === 'post') && leavesToday(item, Date.now()))
        .length,
    forgetAgent(agentId) {
      drafts.forget(agentId);
      items.forget(agentId);
    },
    // The browser and isAsked come after the caller's options, so a caller cannot override them.
    async publishNow(agent, item, options) {
      // Adding fails when the item is already being sent. This returns before the try block,
      // because the finally below would otherwise remove the mark that belongs to the other
      // sending.
      if (!inProgress.add(agent.id, item.id)) return ALREADY_POSTING;
      try {
        // Runs are stopped while automation is paused, so this text was asked for by the user.
        return await publishText(agent, item, { ...options, browser, isAsked: isPaused() });
      } finally {
        // Runs after a failure too, or the item would be refused from then on. The await above
        // matters: without it the mark would go while the text is still being sent.
        inProgress.delete(agent.id, item.id);
      }
    },
    // The caller need not know which list holds the item, so both are tried. Each list reports
    // only its own removal, and an unknown id changes nothing and sends no event.
    cancelDraft(agentId, itemId) {
      if (drafts.remove(agentId, itemId)) {
        emit('pending-backlog-updated', { agentId, itemId, action: 'deleted', source: 'app' });
      }
      if (items.remove(agentId, itemId)) host.broadcastCalendarUpdate({ agentId });
    },
    dailyCapFor: engine.dailyCapFor,
    draftsOf: drafts.of,
    hasDraft,
    // Counts replies in both lists, whether they wait for review or for their time.
    pendingReplyCount: (agentId) =>
      waitingTexts({ drafts, items }, agentId).filter(({ type }) => type === 'reply').length,

    tellSends: outbox.tellSends,
    jobs: [createDueItems(host, { items, outbox, inProgress, engine, isPaused })],
    handlers: {
      ...pending.handlers,
      ...createScheduled(host, {
        items,
        drafts,
        inProgress,
        approve: pending.approve,
        lastActionOf: (agentId) => lastActionOf(host, engine, agentId),
        blockReasonAt: engine.blockReasonAt,
        dailyCapFor: engine.dailyCapFor,
        writtenAnew: engine.writtenAnew,
        // Undefined for anything but a post, for an agent that no longer exists, and for a module
        // without studied posts.
        studyBehind(agentId, { type }) {
          const agent = type === 'post' ? findAgent(store, agentId) : undefined;
          return agent && moduleFor(modules, agent.platform)?.studiedPosts;
        },
      }).handlers,
      ...outbox.handlers,
      ...createBatches(host, { modules, engine, authors, writersFor, drafts, items, persistDraft }),
      ...createRewriting(host, { authors, subjects, llm }),
      ...createRunDrafts(host, {
        engine,
        browser,
        items,
        generateOneItem: cycle.generateOneItem,
        take: pending.take,
      }),
    },
  };
}

/**
 * Gives 0 when the agent is gone, has not acted yet, or has a time that cannot be parsed, since
 * NaN is falsy as well. Callers can thus compare the result as a plain number, with 0 lying before
 * any real action.
 */
function lastActionOf({ store }: Host, engine: Pick<Engine, 'loadAgentState'>, agentId: string): Ms {
  const agent = findAgent(store, agentId);
  const at = agent && engine.loadAgentState(agent).lastActionAt;
  return (at && Date.parse(at)) || 0;
}
