// What an agent's next post is about: a change in the user's software, if the agent writes about those, and
// otherwise one of its topics, if possible with news from the web.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser } from '../browser/browser.ts';
import type { Subject } from '../engine/engine.ts';
import {
  type GithubSettings,
  hasRepository,
  nextChange,
  recentChanges,
  recordCommit,
  researchTopic,
  type SubjectState,
  type WebResearch,
} from '../generation/generation.ts';
import { type DraftContext, messageOf, type ResearchSource } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Author } from './authors.ts';
import { type PendingDrafts, type ScheduledItems, waitingTexts } from './lists.ts';

const FALLBACK_TOPICS = [
  'AI and automation trends',
  'building in public',
  'startup lessons',
  'product design',
  'founder mindset',
  'tech industry observations',
];
/** What earlier versions stored as the topic of a text that another program wrote without naming one. */
const EARLIER_NO_TOPIC = 'MCP-authored draft';
const RESEARCH_TIMEOUT_MS = 22_000;

export interface Found {
  subject: Subject;
  /** What a draft stores about the subject. */
  context: DraftContext;
  /** Call this when a text was written about the subject. */
  used(): void;
}

export interface SubjectServices {
  research: WebResearch;
  browser: Pick<AgentBrowser, 'launchOrConnectBrowser'>;
  drafts: PendingDrafts;
  items: ScheduledItems;
}

export function createSubjects({ logCalendar }: Host, services: SubjectServices) {
  const { research, browser } = services;

  /** Undefined if no recent change needs a post. */
  async function nextCommit({ module, work, agent }: Author, alsoOld: boolean): Promise<Found | undefined> {
    const record = (sha: string) => {
      const state = module?.loadState(work.stateFile);
      if (!state) return;
      recordCommit(state as SubjectState, sha);
      module?.saveState(work.stateFile, state);
    };
    const next = await nextChange(work.config as GithubSettings, stateOf({ module, work }), {
      alsoOld,
      mayTell: work.mayTell,
      keepQuiet: record,
      say: (message) => logCalendar(message, agent.id),
    });
    if (!next) return undefined;
    const { sha, topic } = next;
    return { subject: next, context: { topic, commitSha: sha }, used: () => record(sha) };
  }

  /** Undefined when nothing was found in time: a post needs no article. A rewritten post keeps its own. */
  async function researchForBacklog(
    author: Author,
    topic: string,
    own?: ResearchSource,
  ): Promise<ResearchSource | undefined> {
    const { agent, work } = author;
    if (!work.config.webResearchEnabled) return undefined;
    const log = (message: string) => logCalendar(message, agent.id);
    try {
      const timeout = new AbortController();
      const late = pause(RESEARCH_TIMEOUT_MS, undefined, { signal: timeout.signal }).catch(() => undefined);
      const source = await Promise.race([find(author, topic, { log, own }), late]);
      timeout.abort();
      if (!source?.url) log('Research returned no usable source — drafting without a link.');
      else log(`Research complete${source.deep ? ' (full article)' : ''}: "${source.title || topic}"`);
      return source ?? undefined;
    } catch (error) {
      log(`Research failed (continuing without): ${messageOf(error)}`);
      return undefined;
    }
  }

  async function find(
    author: Author,
    topic: string,
    { log, own }: { log(message: string): void; own?: ResearchSource },
  ) {
    const { agent, work } = author;
    const { config } = work;
    return researchTopic({
      research,
      config,
      state: withWaiting(stateOf(author), agent.id, own),
      browser: await browser.launchOrConnectBrowser(),
      wish: {
        platform: agent.platform,
        topic,
        researchGoal: config.researchGoal,
        personaBio: agent.personaBio,
      },
      onQuery: (query) => log(`Researching trending context for "${query.slice(0, 60)}"`),
    });
  }

  /**
   * Articles count as used as soon as a draft is about them. Otherwise two posts about the same article could
   * be published.
   */
  function withWaiting(state: SubjectState, agentId: string, own?: ResearchSource): SubjectState {
    const { recentResearchUrls = [], recentResearchTitles = [] } = state;
    const used = waitingTexts(services, agentId)
      .flatMap(({ context }) => context.researchSource ?? [])
      .filter(({ url }) => url !== own?.url);
    return {
      recentResearchUrls: [...recentResearchUrls, ...used.map(({ url }) => url)],
      recentResearchTitles: [...recentResearchTitles, ...used.map(({ title }) => title)],
    };
  }

  return {
    /** The subject of an existing draft, to write another text about it. */
    async again(author: Author, context: DraftContext): Promise<Subject> {
      const { topic: known, hasNoTopic, commitSha, researchSource } = context;
      const isKnown = known && !hasNoTopic && known !== EARLIER_NO_TOPIC;
      const topic = isKnown ? known : topicsOf(author)[0];
      if (!commitSha) return { topic, research: await researchForBacklog(author, topic, researchSource) };
      const changes = await recentChanges(author.work.config as GithubSettings).catch(() => []);
      return changes.find(({ sha }) => sha === commitSha) ?? { topic, changes: topic };
    },

    async next(author: Author, { isBatch }: { isBatch: boolean }): Promise<Found | undefined> {
      const { commits } = author.module?.posts ?? {};
      const writesOfCommits = commits === 'always' || (isBatch && commits === 'batches');
      if (writesOfCommits && hasRepository(author.work.config as GithubSettings)) {
        const found = await nextCommit(author, isBatch);
        // Who asks for several drafts of such an agent wants them to be about the software.
        if (found || isBatch) return found;
      }
      const topics = topicsOf(author);
      const topic = topics[Math.floor(Math.random() * topics.length)];
      // The user is waiting for a batch of drafts, so research is left out.
      const source = isBatch ? undefined : await researchForBacklog(author, topic);
      return {
        subject: { topic, research: source },
        context: { topic, ...(source && { researchSource: source }) },
        used() {},
      };
    },
  };
}

function stateOf({ module, work }: Pick<Author, 'module' | 'work'>): SubjectState {
  return (module?.loadState(work.stateFile) ?? {}) as SubjectState;
}

function topicsOf({ work }: Author): string[] {
  const { topics = [] } = work.config as { topics?: string[] };
  return topics.length > 0 ? topics : FALLBACK_TOPICS;
}

export type Subjects = ReturnType<typeof createSubjects>;
