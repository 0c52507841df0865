// What an agent brings along. The engine, the backlog and the agent editor work with every kind of agent
// through this and know none by name; plain facts that the pages need too stand in `shared/platforms.ts`.
//
// Each agent has settings and a state. Beside that it takes what fits it:
//   `runCycle`      it works by itself, or `runWithoutBrowser`
//   `answers`       it answers other people's posts
//   `posts`         it writes posts of its own, from a topic
//   `studiedPosts`  it writes posts after studying the places where they will stand
//   `outlets`       what it writes, or the user approved, can be published
//   `outreach`      it drafts messages to people
//   `messenger`     what the user approved of those can be sent
//   `services`      it has jobs by the clock, or requests of its own

import type { Engagement } from '../../generation/generation.ts';
import {
  type Agent,
  type AgentState,
  type ContextPersona,
  type DraftContext,
  type FruitlessSearch,
  type IpcResult,
  type Iso,
  type Ms,
  type PlatformConfigs,
  type PlatformKey,
  platformFacts,
  type ResearchSource,
  todayKey,
} from '../../shared/shared.ts';
import { findAgent, type Store } from '../../store/store.ts';
import type { Outlet } from '../way-out/way-out.ts';
import type { AgentServices, AgentTools } from './agent-services.ts';
import type { Messenger } from './messenger.ts';
import type { RunOptions } from './run-options.ts';
import type { AnyConfig, NewDraft, OnDemandWork, PageWork, Work } from './work.ts';

export interface AgentModule<Config = AnyConfig, State extends AgentState = AgentState> {
  /**
   * The agent's own part of its context, with defaults, limits and the wishes for this one run applied.
   * Name, bio, model and research settings are there already.
   */
  settings(agent: Agent, options: RunOptions): { persona?: Partial<ContextPersona>; config: Config };

  /** The state of today: a new day starts its counters at 0. A missing or damaged file gives an empty one. */
  loadState(file: string): State;
  saveState(file: string, state: State): void;

  /**
   * One run on the agents' shared page. Reports through `emit` alone. A `RateLimitError` pauses the agent
   * for a day; any other error ends the run and is shown to the user.
   */
  runCycle?(work: PageWork<Config>): Promise<unknown>;
  /** Replaces `runCycle` for an agent that works mostly without a browser. */
  runWithoutBrowser?(work: OnDemandWork<Config>): Promise<unknown>;

  answers?: AnsweringAgent<Config, State>;
  posts?: PostingAgent<Config>;
  studiedPosts?: StudyingAgent<Config>;
  /** How the agent's texts get out; absent: it publishes nothing. */
  outlets?: { post?: Outlet<Config, State>; reply?: Outlet<Config, State> };
  outreach?: OutreachAgent<Config>;
  messenger?: Messenger<Config>;
  /** Called once at the start, also when several kinds share the module. */
  services?(tools: AgentTools): AgentServices;
}

/**
 * The modules by kind of agent; several kinds can share one. A kind without one has no state and never runs.
 */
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

/** The user stopped the agent. Never fails. */
export function giveUpTask(
  store: Pick<Store, 'getStateFile' | 'loadAgents'>,
  modules: AgentModules,
  agentId: string,
): void {
  const agent = findAgent(store, agentId);
  if (!agent) return;
  try {
    const file = store.getStateFile(agentId, agent.platform);
    moduleFor(modules, agent.platform)?.outreach?.giveUp?.(agentId, file);
  } catch (error) {
    console.warn(`[engine] ${agentId} goes on with its task: ${(error as Error).message}`);
  }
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

export interface AnsweringAgent<Config, State extends AgentState> {
  /**
   * Looks for posts worth answering, the best first. The search moves on even when nothing fits, so that the
   * next call looks elsewhere. With `mustPick` the best post is taken even if none is a real fit. `most` is
   * how many posts a run would like to answer; further ones replace those that cannot be answered.
   */
  find(work: PageWork<Config>, options: FindOptions): Promise<Target[]>;
  /** When the user asks for several drafts, one is written for the best post, even if none really fits. */
  picksForBatches?: true;
  /** Takes the picture of the post and what else only its page shows, for models that see. */
  look?(work: PageWork<Config>, target: Target): Promise<Target>;
  /** Picks the post that is worth an answer, and says why; for posts that the agent did not search for. */
  choose?(work: Work<Config>, posts: Target[]): Promise<Target | undefined>;
  write(work: Work<Config>, target: Omit<Target, 'id'>): Promise<Written>;
  /**
   * Keeps the post from being offered again, today or later. Its author does not count as answered:
   * `Outlet.enter` notes that when a text leaves. Of a post that the user turned down only the address is
   * known.
   */
  remember(state: State, target: DraftContext, at: Iso): void;
}

export interface Written {
  /** Empty when the model declines. */
  text: string;
  /** Why, for the user. */
  reason?: string;
  /** The text is empty because the model gave nothing usable, which says nothing about the post. */
  isUnusable?: boolean;
}

export interface FindOptions {
  mustPick: boolean;
  /** Absent: 1. */
  most?: number;
}

/** A post to answer. */
export interface Target {
  /** The id that keeps this post out of the next search. */
  id: string;
  /** What a draft keeps of the post: enough to write, to publish and to remember. */
  context: DraftContext;
  /** For models that see: JPEG as base64. */
  image?: string;
  /** What else the post's page shows, for the model: the rules of the place, and what others wrote. */
  around?: { rules: string; comments: string[] };
  /** How much attention the post gets, on sites that tell. */
  engagement?: Engagement;
  /** Why the post was chosen, for the user. */
  reason?: string;
}

export interface PostingAgent<Config> {
  /** Up to `versions` finished texts; none when the model gives nothing usable. */
  write(work: Work<Config>, subject: Subject, versions: number): Promise<string[]>;
  /** The agent also writes about changes of the user's software: always, or only for several drafts. */
  commits?: 'always' | 'batches';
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
  /**
   * Another text for the same place, or for the same person below one of its posts; throws a sentence for the
   * user when the study of the place is too old.
   */
  rewrite(work: Work<Config>, draft: Pick<NewDraft, 'type' | 'context'>): Promise<Partial<NewDraft>>;
  /** When the study behind a draft becomes too old to post it. */
  holdsUntil(draft: Pick<NewDraft, 'context'>): Ms;
  /** What the place would object to, as sentences for the user; empty when nothing. */
  flawsOf(draft: Pick<NewDraft, 'title' | 'content' | 'context'>, agent: Pick<Agent, 'productUrl'>): string;
}

/** Runs draft into the stores of messages; nothing is sent by a run. */
export interface OutreachAgent<Config> {
  /** Drafts written today. */
  draftedToday(agentId: string): number;
  /** Drafts that hold the next run back; 0 while there is work that needs no new draft. */
  waitingForReview?(agentId: string): number;
  /** Why there is no room for people whom the user asks for; absent: there always is. */
  fullQueue?(agent: Agent): string | undefined;
  /** Finds one person and drafts to them, for a trial; a refusal says where it looked in vain. */
  findOne(work: PageWork<Config>): Promise<IpcResult<{ messageId: string | number }, FruitlessSearch>>;
  /** Another text for a message that `findOne` drafted. */
  rewrite(
    work: Work<Config>,
    messageId: string | number,
  ): Promise<{ subject?: string; text: string } | undefined>;
  /** A task of the user that is too large for one run; undefined when there is nothing left to do. */
  unfinished?(agentId: string, stateFile: string): UnfinishedTask | undefined;
  /**
   * The user stopped the agent, in a run or between two: the next run does not take the task up again. A run
   * that is only cut off, or an agent that is paused, goes on with it later.
   */
  giveUp?(agentId: string, stateFile: string): void;
}

export interface UnfinishedTask {
  done: number;
  wanted: number;
  /** When the agent may load pages again, if it may not now. */
  pagesFreeAt?: Ms;
  rateLimitedUntil?: Ms;
}
