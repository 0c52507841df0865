// Writes several drafts at once for the user: one after the other, each stored as soon as it is written,
// until there are enough, nothing more is found, or the user cancels.

import { setTimeout as pause } from 'node:timers/promises';
import { type AgentModules, type Engine, follow, type NewDraft } from '../engine/engine.ts';
import {
  type AnswerOf,
  friendlyBacklogError,
  type Handlers,
  MINUTE,
  messageOf,
  platformFacts,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Author, Authors } from './authors.ts';
import { draftStudied } from './draft-cycle.ts';
import { BETWEEN_SEARCHES_MS, type DraftOne, say, type WritersFor } from './drafting.ts';
import type { PendingDrafts, ScheduledItems } from './lists.ts';
import type { PersistDraft } from './pending.ts';
import { AGENT_NOT_FOUND, refused } from './refusals.ts';

/** A model can take this long for one draft, with the search before it. */
const DRAFT_MS = 5 * MINUTE;
/**
 * Passed as `versions` to every writer of a batch. A post draft takes the first usable text as its
 * content and, if there are more, carries all of them as `options`. Writers of answers ignore it.
 */
export const OPTIONS_PER_POST = 3;
const MAX_STUDIED = 2;
/**
 * Drafts after the fifth are dropped without an error.
 */
const MAX_HANDED_IN = 5;

export interface BatchServices {
  modules: AgentModules;
  engine: Pick<Engine, 'enqueueBrowserJob' | 'modelAdvice' | 'tell'>;
  authors: Authors;
  writersFor: WritersFor;
  drafts: PendingDrafts;
  items: ScheduledItems;
  persistDraft: PersistDraft;
}

type Answer = AnswerOf<'generate-backlog'>;

export function createBatches(host: Host, services: BatchServices): Handlers {
  const { modules, engine, authors, writersFor, persistDraft } = services;
  /**
   * Running and queued batches, by agent. A cancelled one may take a while to end, but does not block a new
   * one.
   */
  const batches = new Map<string, { cancelled: boolean }>();
  // Compares with `false` because no batch gives undefined and a cancelled one gives true. Neither
  // of them may block a new batch.
  const isAtWork = (agentId: string) => batches.get(agentId)?.cancelled === false;

  const tell = (agentId: string, active: boolean) => host.emit('backlog-gen-status', { agentId, active });
  const store = (agentId: string, draft: NewDraft) =>
    persistDraft(agentId, draft, { event: 'backlog-item-ready' });

  /** Reads the agent's settings when its turn comes. An agent that was deleted by then writes nothing. */
  async function generate(agentId: string, count: number, batch: { cancelled: boolean }): Promise<Answer> {
    const agent = findAgent(host.store, agentId);
    // Looks the agent up again at each call, so deleting it in the middle of a batch stops the
    // work just as a cancellation does.
    const isOver = () => batch.cancelled || !findAgent(host.store, agentId);
    if (!agent || isOver()) return { ok: true, cancelled: true };
    const advice = await engine.modelAdvice(agent);
    if (advice) return { ok: true, cancelled: false, generatedCount: 0, obstacle: advice };
    const { emit, onModelCall, obstacle } = follow(agent.platform, engine.tell(agent));
    host.showAgentBrowser(agentId, null, { switchTab: false });
    try {
      const work = { shouldStop: isOver, emit, onModelCall };
      const answer = await authors.employ(agent, (author) => write(author, count), work);
      // An obstacle is passed on only if nothing was stored and nobody cancelled. One stored draft
      // is enough for a plain success.
      const isFruitless = answer.ok && !answer.cancelled && answer.generatedCount === 0;
      return isFruitless && obstacle() ? { ...answer, obstacle: obstacle() } : answer;
    } catch (error) {
      // Stopping can itself make the work throw. After a cancellation or a deletion that is no
      // failure, so the user gets no error message.
      if (isOver()) return { ok: true, cancelled: true };
      return refused(friendlyBacklogError(messageOf(error)));
    } finally {
      host.emit('agent-status', { agentId, running: false });
    }
  }

  async function write(author: Author, count: number): Promise<Answer> {
    const { agent, module, work } = author;
    const { post, answer } = writersFor(author);
    let generatedCount = 0;
    if (module?.studiedPosts) {
      // A count of 0 or none asks for 2, a count of 5 is cut to 2, and a negative one is raised to
      // 1.
      const wanted = Math.max(1, Math.min(count || MAX_STUDIED, MAX_STUDIED));
      const found = await draftStudied(author, services);
      // The filter does the storing and counts what was accepted. The list is cut first, so a
      // draft that is turned down is not replaced by the next one found.
      generatedCount = found.slice(0, wanted).filter((draft) => store(agent.id, draft)).length;
    } else if (post || answer) {
      // For an agent that writes both posts and answers, half of the drafts are posts, rounded up.
      const posts = post ? (answer ? Math.ceil(count / 2) : count) : 0;
      // A count of 5 for an agent with both writers gives 3 posts, then 2 answers. If fewer posts
      // are stored, the answers do not make up for them.
      if (post) generatedCount += await repeat(author, post, posts);
      if (answer) generatedCount += await repeat(author, answer, count - posts, BETWEEN_SEARCHES_MS);
    } else {
      say(work, `generate-backlog: unknown platform "${agent.platform}" — skipping.`, 'error');
      return refused(`Unknown platform: ${agent.platform}`);
    }
    // Reports the number asked for, not the number stored, and does so for cancelled batches too.
    host.trackEvent('backlog_generated', { agent_id: agent.id, platform: agent.platform, count });
    return { ok: true, cancelled: author.isCancelled(), generatedCount };
  }

  /** Returns how many drafts were stored. */
  async function repeat(author: Author, draftOne: DraftOne, count: number, gapMs = 0): Promise<number> {
    let stored = 0;
    // Counts attempts, not stored drafts: with a count of 3 and one post declined, at most 2 are
    // stored. The number also goes into the draft's id.
    for (let number = 0; number < count && !author.isCancelled(); number++) {
      if (number > 0 && gapMs > 0) await pause(gapMs);
      const draft = await draftOne(author, { number, versions: OPTIONS_PER_POST });
      // Ends only this kind of draft. After posts have run out, `write` still goes on to the
      // answers.
      if (draft === 'over') break;
      if (draft !== 'declined' && store(author.agent.id, draft)) stored++;
    }
    return stored;
  }

  return {
    async 'generate-backlog'({ agentId, count }) {
      if (!findAgent(host.store, agentId)) return AGENT_NOT_FOUND;
      if (isAtWork(agentId)) return refused('already_generating');
      const batch = { cancelled: false };
      batches.set(agentId, batch);
      tell(agentId, true);
      // Can run twice for one batch, and late for a cancelled one. If batch A is cancelled and B
      // is started, the end of A finds B in the map and leaves it alone, so B stays marked as
      // running.
      const end = () => {
        if (batches.get(agentId) !== batch) return;
        batches.delete(agentId);
        tell(agentId, false);
      };
      const job = () => generate(agentId, count, batch).finally(end);
      // A count of 3 allows 15 minutes for the whole job; a count of 0 or none still allows 5.
      const capMs = DRAFT_MS * Math.max(1, count || 0);
      const answer = await engine.enqueueBrowserJob(agentId, job, { capMs, keepPage: true });
      if (answer.ok || !answer.deferred) return answer;
      // Without this, a batch that was put off would stay in the map, and each later request would
      // be refused as already generating. It does nothing if the job has already ended the batch.
      end();
      return { ...answer, error: PAUSED };
    },

    'cancel-backlog-generation'({ agentId }) {
      const batch = batches.get(agentId);
      // Only sets the flag; the entry stays until the job ends. The job holds the same object, so
      // it sees the change at its next check.
      if (batch) batch.cancelled = true;
      const wasWriting = authors.cancel(agentId);
      tell(agentId, false);
      host.emit('backlog-worker-status', { active: false, remaining: 0 });
      return { ok: true, cancelled: batch !== undefined || wasWriting };
    },

    'is-backlog-generating': ({ agentId }) => ({ ok: true, active: isAtWork(agentId) }),

    'save-post-drafts'({ agentId, drafts: given }) {
      const agent = findAgent(host.store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      // Also refuses a platform without facts, since undefined is not 'post' either.
      if (platformFacts(agent.platform)?.purpose !== 'post') {
        return refused('This agent does not support original-post drafts.');
      }
      if (modules[agent.platform]?.studiedPosts) return refused(STUDIES_FIRST);
      if (!Array.isArray(given) || given.length === 0) return refused('Provide at least one draft.');
      const createdItems: NewDraft[] = [];
      for (const [number, handedIn] of given.slice(0, MAX_HANDED_IN).entries()) {
        // An entry that is null becomes an empty draft and is refused below for having no content,
        // instead of throwing here.
        const { content, topic, sourceRef } = handedIn ?? {};
        const text = String(content ?? '').trim();
        if (!text) return refused(`Draft ${number + 1} has no content.`);
        const draft: NewDraft = {
          id: `${agentId}-mcp-post-${Date.now()}-${number}`,
          type: 'post',
          content: text.slice(0, 12_000),
          model: 'MCP client',
          context: {
            topic: String(topic || 'MCP-authored draft')
              .trim()
              .slice(0, 300),
            ...(!topic && { hasNoTopic: true }),
            sourceRef: String(sourceRef ?? '')
              .trim()
              .slice(0, 500),
          },
        };
        // Drafts that were not stored are left out of the answer, so the list can be shorter than
        // what was handed in.
        if (store(agentId, draft)) createdItems.push(draft);
      }
      return { ok: true, createdItems };
    },
  };
}

const STUDIES_FIRST =
  'This agent writes for communities that it has studied first. Let it generate the drafts itself.';

const PAUSED = 'Automatic runs are paused for this session. Resume them to get drafts.';
