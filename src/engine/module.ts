// What an agent brings along. The engine, the backlog and the agent editor work with every kind of agent
// through this and know none by name; plain facts that the pages need too stand in `shared/platforms.ts`.
//
// Each agent has settings and a state. Beside that it takes what fits it:
//   `runCycle`      it works by itself
//   `answers`       it answers other people's posts
//   `posts`         it writes posts of its own, from a topic
//   `studiedPosts`  it writes posts after studying the places where they will stand
//   `publication`   what the user approved can be published
//   `outreach`      it drafts messages to people

import type { Page } from 'puppeteer-core';
import {
  type Agent,
  type AgentState,
  type CommonConfig,
  type ContextPersona,
  type DraftContext,
  type EmitAgentEvent,
  type FruitlessSearch,
  type IpcResult,
  type Iso,
  type Ms,
  type PendingDraft,
  type PlatformConfigs,
  type PlatformKey,
  platformFacts,
  type ResearchSource,
  type ScheduledItem,
  type StateLogEntry,
  todayKey,
} from '../shared/shared.ts';
import type { Store } from '../store/store.ts';
import type { RunOptions } from './run-options.ts';

/** The settings of one kind of agent, as `PlatformConfigs` lists them. */
type AnyConfig = PlatformConfigs[PlatformKey];

export interface AgentModule<Config = AnyConfig, State extends AgentState = AgentState> {
  /**
   * The agent's own part of its context, with defaults, limits and the wishes for this one run applied.
   * Name, bio, model and research settings are there already.
   */
  settings(agent: Agent, options: RunOptions): { persona?: Partial<ContextPersona>; config: Config };

  /** The state of today: a new day starts its counters at 0. A file that is missing or damaged gives an empty one. */
  loadState(file: string): State;
  saveState(file: string, state: State): void;

  /**
   * One run on the agents' shared page. Reports through `emit` alone. A `RateLimitError` pauses the agent
   * for a day; any other error ends the run and is shown to the user.
   */
  runCycle?(work: PageWork<Config>): Promise<unknown>;

  answers?: AnsweringAgent<Config, State>;
  posts?: PostingAgent<Config>;
  studiedPosts?: StudyingAgent<Config>;
  publication?: Publication<State>;
  outreach?: OutreachAgent<Config>;
}

/** By kind of agent; several kinds can share one module. A kind without one has no state and never runs. */
export type AgentModules = { [Key in PlatformKey]?: AgentModule<PlatformConfigs[Key]> };

/** Agents of a kind that this version does not know are read as the first kind there was. */
export function moduleFor(modules: AgentModules, platform: string): AgentModule | undefined {
  return modules[platformFacts(platform) ? (platform as PlatformKey) : 'twitter'];
}

/** The agent's state of today. */
export function readState(
  store: Pick<Store, 'getStateFile'>,
  modules: AgentModules,
  { id, platform }: Pick<Agent, 'id' | 'platform'>,
): AgentState {
  const module = moduleFor(modules, platform);
  return module?.loadState(store.getStateFile(id, platform)) ?? { date: todayKey(), log: [] };
}

/** Keeps a post out of the agent's later searches. Never fails: at worst it is found again. */
export function rememberTarget(
  store: Pick<Store, 'getStateFile'>,
  modules: AgentModules,
  { id, platform }: Pick<Agent, 'id' | 'platform'>,
  target: DraftContext,
): void {
  const module = moduleFor(modules, platform);
  if (!module?.answers) return;
  try {
    const file = store.getStateFile(id, platform);
    const state = module.loadState(file);
    module.answers.remember(state, target, new Date().toISOString());
    module.saveState(file, state);
  } catch (error) {
    console.warn(`[engine] ${id} forgets a post: ${(error as Error).message}`);
  }
}

/** What an agent works with: in a run, for a draft and in a trial alike. */
export interface Work<Config = AnyConfig> {
  persona: ContextPersona;
  config: CommonConfig & Config;
  agentId: string;
  stateFile: string;
  /** Holds what the agent learned, to be read before it writes. */
  memoryFile: string;
  emit: EmitAgentEvent;
}

export interface PageWork<Config = AnyConfig> extends Work<Config> {
  page: Page;
}

export interface AnsweringAgent<Config, State extends AgentState> {
  /**
   * Looks for one post worth answering and moves its search on, also when nothing fits, so that the next
   * call looks elsewhere. With `mustPick` the best one is taken even when none is a real fit.
   */
  find(work: PageWork<Config>, options: { mustPick: boolean }): Promise<Target | undefined>;
  /** An empty text when the model declines; the reason is for the user. */
  write(work: Work<Config>, target: Omit<Target, 'id'>): Promise<{ text: string; reason?: string }>;
  /**
   * The post is not offered again, neither today nor later; its author is left alone for a while when the
   * target names one. Of a post that the user turned down only the address is known.
   */
  remember(state: State, target: DraftContext, at: Iso): void;
}

/** A post to answer. */
export interface Target {
  /** What excludes it from the next search. */
  id: string;
  /** What a draft keeps of it: enough to write, to publish and to remember. */
  context: DraftContext;
  /** For models that see: JPEG as base64. */
  image?: string;
  /** Why it was chosen, for the user. */
  reason?: string;
}

export interface PostingAgent<Config> {
  /** Up to `versions` finished texts; none when the model gives nothing usable. */
  write(work: Work<Config>, subject: Subject, versions: number): Promise<string[]>;
}

export interface Subject {
  topic: string;
  /** Changes of the user's software to write about, in place of the topic. */
  changes?: string;
  research?: ResearchSource;
}

export interface StudyingAgent<Config> {
  /** Drafts for the places where a post may stand now, `reserved` ones left out. */
  draft(work: PageWork<Config>, reserved: string[]): Promise<NewDraft[]>;
  /** Another text for the same place; throws a sentence for the user when its study is too old. */
  rewrite(work: Work<Config>, draft: Pick<NewDraft, 'context'>): Promise<Partial<NewDraft>>;
}

/** A draft as its writer gives it; whoever stores it adds status and time. */
export type NewDraft = Omit<PendingDraft, 'status' | 'generatedAt'>;

export interface Publication<State extends AgentState> {
  /**
   * Brings the text out exactly as it stands. Refusals that are to be expected are answers; any other failure
   * throws a sentence for the user. An item with `_firstAttemptAt` may be out already: that is looked up
   * before anything is typed. `mayPublish` is asked right before the key or the click that sends.
   */
  publish(
    page: Page,
    agent: Agent,
    item: PublishItem,
    config: Pick<CommonConfig, 'mayPublish'>,
  ): Promise<IpcResult<Published>>;
  /** Enters what went out into the state, but for the counters and the log, whose entry it gives. */
  record(state: State, agent: Agent, item: PublishItem, at: Iso): StateLogEntry;
}

export type PublishItem = Pick<ScheduledItem, 'id' | 'type' | 'content' | 'context'> & Partial<ScheduledItem>;

export interface Published {
  postUrl?: string;
  /** An earlier attempt had reached the site, at `postedAt` where that is known. */
  alreadyPosted?: boolean;
  postedAt?: Iso;
  /** The user had answered by hand, so nothing was posted. */
  skipped?: 'owner_already_replied';
}

/** Runs draft into the stores of messages; nothing is sent by a run. */
export interface OutreachAgent<Config> {
  /** Drafts written today. */
  draftedToday(agentId: string): number;
  /** Drafts that hold the next run back; 0 while there is work that needs no new draft. */
  waitingForReview?(agentId: string): number;
  /** Finds one person and drafts to them, for a trial; a refusal says where it looked in vain. */
  findOne(work: PageWork<Config>): Promise<IpcResult<{ messageId: string | number }, FruitlessSearch>>;
  /** Another text for a message that `findOne` drafted. */
  rewrite(
    work: Work<Config>,
    messageId: string | number,
  ): Promise<{ subject?: string; text: string } | undefined>;
  /** A task of the user that is too large for one run; undefined when there is nothing left to do. */
  unfinished?(agentId: string, stateFile: string): UnfinishedTask | undefined;
}

export interface UnfinishedTask {
  done: number;
  wanted: number;
  /** When the agent may load pages again, if it may not now. */
  pagesFreeAt?: Ms;
  rateLimitedUntil?: Ms;
}
