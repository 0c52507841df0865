// Writes the text of a planned run before its time, so that the user can read it first.

import type { AgentBrowser } from '../browser/browser.ts';
import { type Engine, follow, type NewDraft } from '../engine/engine.ts';
import {
  type Agent,
  type AnswerOf,
  friendlyBacklogError,
  type Handlers,
  MINUTE,
  type Ms,
  messageOf,
  platformFacts,
  type ScheduledItem,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { GenerateOne } from './draft-cycle.ts';
import type { ScheduledItems } from './lists.ts';
import { AGENT_NOT_FOUND, refused } from './refusals.ts';

const LONGEST_SEARCH_MS = 10 * MINUTE;

export interface RunDraftServices {
  engine: Pick<Engine, 'enqueueBrowserJob' | 'holdPlannedRun' | 'modelAdvice' | 'tell'>;
  browser: Pick<AgentBrowser, 'setTaskVisible'>;
  items: ScheduledItems;
  generateOneItem: GenerateOne;
  /** False if another agent of the account has reserved the post in the meantime. */
  take(agent: Agent, draft: NewDraft): boolean;
}

type Answer = AnswerOf<'generate-run-draft'>;

export function createRunDrafts(host: Host, services: RunDraftServices): Handlers {
  const { engine, browser, items, generateOneItem, take } = services;

  /** Shows the agents' page while the agent looks for a post to answer. */
  async function inView<T extends object>(agentId: string, task: () => Promise<T>) {
    const askedAt = Date.now();
    let isVisible = false;
    // Does nothing when the state is already right. So the job's own clean-up and the call after
    // the time limit can both hide the page, and the browser is told once.
    const show = (on: boolean) => {
      if (isVisible === on) return;
      isVisible = on;
      browser.setTaskVisible(on);
    };
    // Kept as a function because it can start in two ways: from the queue, or directly when the
    // queue answers `deferred`. The page is shown when the job starts, not while it waits.
    const job = async () => {
      show(true);
      host.showAgentBrowser(agentId, 'Browsing for candidates…', { askedAt });
      return task().finally(() => {
        show(false);
        host.emit('agent-status', { agentId, running: false });
      });
    };
    const answer = await engine.enqueueBrowserJob(agentId, job, { capMs: LONGEST_SEARCH_MS });
    // A search that ran into the time limit may still be running, but must not show its page any more.
    show(false);
    // `deferred` means that runs are paused. The user asked for this one text, so the job runs anyway.
    return 'deferred' in answer && answer.deferred ? job() : (answer as T);
  }

  // Writes the text, reserves its post and then replaces the run, in that order. A refusal at an
  // earlier step therefore leaves the run in the calendar.
  async function draft(agent: Agent, runId: string | undefined, scheduledAt: Ms): Promise<Answer> {
    const log = (message: string) => host.logCalendar(`generate-run-draft → ${message}`, agent.id);
    const { emit, onModelCall, obstacle } = follow(agent.platform, engine.tell(agent));
    try {
      const found = await generateOneItem(agent, { emit, onModelCall });
      if (!found) {
        log('no target/content found');
        return refused(obstacle() ?? (answers(agent) ? NO_POSTS : NOTHING_FOUND));
      }
      log(`drafted ${found.type} (${found.content.length} chars)`);
      // The agent may have been deleted while the text was written. This is checked before `take`,
      // so that no post is reserved for an agent that is gone.
      if (!findAgent(host.store, agent.id)) return AGENT_NOT_FOUND;
      if (!take(agent, found)) return refused(NO_POSTS);
      if (!runId) return { ok: true, draft: found };
      const item = convert(agent.id, runId, found, scheduledAt, log);
      // `item` is left out when storing failed. The draft is returned all the same, so the page
      // still gets the written text.
      return { ok: true, draft: found, ...(item && { item }) };
    } catch (error) {
      host.logCalendar(`generate-run-draft FAILED: ${messageOf(error)}`, agent.id);
      return refused(friendlyBacklogError(messageOf(error)));
    }
  }

  /** Replaces a run by its text; undefined if the text could not be stored. */
  function convert(
    agentId: string,
    runId: string,
    { id, type, content, context }: NewDraft,
    scheduledAt: Ms,
    log: (message: string) => void,
  ): ScheduledItem | undefined {
    const item: ScheduledItem = {
      id,
      type,
      content,
      scheduledAt,
      context: { ...context, type },
      awaitsApproval: true,
    };
    try {
      // The text is stored before the run is removed: if this throws, the run is still there.
      items.set(agentId, [...items.of(agentId), item]);
      const runs = host.store.loadScheduledRuns();
      // The whole record is written back, so the runs of other agents are carried over. An agent
      // without runs gets an empty list, and an id that is no longer there removes nothing.
      const left = (runs[agentId] ?? []).filter((run) => run.id !== runId);
      host.store.saveScheduledRuns({ ...runs, [agentId]: left });
    } catch (error) {
      log(`persist failed (renderer will save): ${messageOf(error)}`);
      return undefined;
    }
    log(`persisted draft + converted run id=${runId}`);
    host.broadcastCalendarUpdate({ agentId });
    return item;
  }

  return {
    async 'generate-run-draft'({ agentId, runId, scheduledAt = Date.now() }) {
      const agent = findAgent(host.store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      // Asked before the run is held, since a refusal here returns without reaching the `finally`
      // that gives the run back.
      const advice = await engine.modelAdvice(agent);
      if (advice) return refused(advice);
      const name = `"${agent.personaName || agentId}" (${agent.platform})`;
      host.logCalendar(`generate-run-draft → discovering + drafting for ${name}`, agentId);
      // A falsy result means that the run could not be held. Without a run there is nothing to
      // hold, and the empty function lets the `finally` below serve both cases.
      const giveBack = runId ? engine.holdPlannedRun(agentId, runId) : () => {};
      if (!giveBack) return HAS_BEGUN;
      const task = () => draft(agent, runId, scheduledAt);
      // Agents that reply need the shared page, so they wait for their turn in the browser queue;
      // the others write at once. The run stays held during that wait.
      const written = answers(agent) ? inView(agentId, task) : task();
      return written.finally(giveBack);
    },
  };
}

/**
 * False for a platform without known facts, whose agents then write without the page.
 */
const answers = ({ platform }: Agent) => platformFacts(platform)?.purpose === 'reply';

const HAS_BEGUN = refused('This run has begun already.');
const NO_POSTS =
  'Didn’t find any suitable posts to reply to. Expand your search criteria (more hashtags/keywords) or try again after some time.';
const NOTHING_FOUND = 'No suitable target or content found. Try again.';
