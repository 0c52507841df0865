// A run of an agent whose texts the user reviews. It searches and writes as always, but stores a draft
// instead of publishing.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser } from '../browser/browser.ts';
import {
  follow,
  type NewDraft,
  type RunDraftCycle,
  textsPerRun,
  type WorkOptions,
} from '../engine/engine.ts';
import { isDailyLimit } from '../generation/generation.ts';
import { type Agent, draftsCap, friendlyBacklogError, messageOf, platformLabel } from '../shared/shared.ts';
import { isForUser } from '../sites/sites.ts';
import type { Author, Authors } from './authors.ts';
import { BETWEEN_SEARCHES_MS, say, type WritersFor } from './drafting.ts';
import { type PendingDrafts, type ScheduledItems, waitingTexts } from './lists.ts';
import type { PersistDraft } from './pending.ts';

export interface CycleServices {
  authors: Authors;
  writersFor: WritersFor;
  drafts: PendingDrafts;
  items: ScheduledItems;
  persistDraft: PersistDraft;
  browser: Pick<AgentBrowser, 'setTaskVisible'>;
}

/** Resolves to undefined if there was nothing to write. Rejects only if the agent must rest. */
export type GenerateOne = (agent: Agent, options?: WorkOptions) => Promise<NewDraft | undefined>;

export function createDraftCycle(services: CycleServices) {
  const { authors, writersFor, drafts, persistDraft, browser } = services;

  const generateOneItem: GenerateOne = (agent, options) =>
    authors.employ(agent, (author) => draftOne(author), options);

  async function draftOne(author: Author): Promise<NewDraft | undefined> {
    const { agent, work } = author;
    const { post, answer } = writersFor(author);
    const write = post ?? answer;
    if (!write) {
      say(work, `Backlog generation: unknown platform "${agent.platform}" — skipping.`, 'error');
      return undefined;
    }
    try {
      const draft = await write(author);
      return typeof draft === 'string' ? undefined : draft;
    } catch (error) {
      // The engine handles these errors: they stop the agent for a while.
      if ((error as Error).name === 'RateLimitError' || isDailyLimit(error) || isForUser(error)) throw error;
      const reason = friendlyBacklogError(messageOf(error));
      if (author.isCancelled()) return undefined;
      work.emit('held-back', { reason });
      say(work, `Backlog generation failed: ${reason}`, 'error');
      return undefined;
    }
  }

  /** As many drafts as the run would publish without review, each stored before the next is written. */
  async function draftEach(author: Author, keep: (draft: NewDraft) => boolean, room: number) {
    const max = textsPerRun(author.agent);
    let written = 0;
    let stored = 0;
    while (written < max && stored < room && !author.isCancelled()) {
      if (written > 0) await pause(BETWEEN_SEARCHES_MS);
      const draft = await draftOne(author);
      if (!draft) break;
      written++;
      if (keep(draft)) stored++;
    }
    return { written, stored };
  }

  const runDraftCycle: RunDraftCycle = async (agentId, agent, options) => {
    const log = (msg: string) => options.emit('log', { level: 'info', msg });
    const waiting = drafts.of(agentId).length;
    const cap = draftsCap(agent);
    if (waiting >= cap) {
      log(`${waiting} draft${plural(waiting)} already waiting for review — skipping this run.`);
      return { skipped: 'cap', waiting, cap };
    }
    log('Review mode: finding something to draft...');
    // The run works on a hidden page, so that the user keeps the one they are looking at.
    browser.setTaskVisible(false);
    const { shouldStop, onModelCall } = options;
    const { emit, obstacle } = follow(agent.platform, options.emit);
    return authors.employ(
      agent,
      async (author) => {
        const keep = (draft: NewDraft) => persistDraft(agentId, draft, { cap });
        const isStudious = author.module?.studiedPosts !== undefined;
        const studied = isStudious ? await draftStudied(author, services) : [];
        const { written, stored } = isStudious
          ? { written: studied.length, stored: studied.filter(keep).length }
          : await draftEach(author, keep, cap - waiting);
        if (written === 0 || (isStudious && stored === 0)) {
          // What kept the agent from searching or writing has been told already.
          if (!obstacle()) log('Nothing worth drafting this cycle.');
        } else if (stored === 0) log('Draft skipped — already queued for this post.');
        else log(`${stored} ${kindOf(agent)} draft${plural(stored)} saved for review.`);
        return stored === 0 ? { drafts: 0 } : { drafts: stored, atCap: waiting + stored >= cap };
      },
      { emit, shouldStop, onModelCall },
    );
  };

  return { generateOneItem, runDraftCycle };
}

/** Drafts posts for places that the agent has studied, except for places that already have a draft. */
export async function draftStudied(
  { agent, module, withPage }: Author,
  lists: Pick<CycleServices, 'drafts' | 'items'>,
): Promise<NewDraft[]> {
  const taken = waitingTexts(lists, agent.id).flatMap(({ context }) => context?.subreddit || []);
  return withPage(async (work) => (await module?.studiedPosts?.draft(work, taken)) ?? []);
}

const plural = (count: number) => (count === 1 ? '' : 's');

/** "Reddit post": the label within a sentence. */
function kindOf({ platform }: Agent): string {
  const [site, ...what] = platformLabel(platform).split(' ');
  return [site, ...what.map((word) => word.toLowerCase())].join(' ');
}
