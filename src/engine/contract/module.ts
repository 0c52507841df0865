// The interface of an agent. The engine, the backlog and the agent editor work with every kind of agent
// through it and know none by name. Plain facts that the pages need too are in `shared/platforms.ts`.
//
// Each agent has settings and a state. It implements only the other members that it needs:
//   `runCycle`      works by itself (or `runWithoutBrowser`)
//   `answers`       answers other people's posts
//   `posts`         writes posts on a topic
//   `studiedPosts`  writes posts after studying the places where they will be published
//   `publishers`    publishes its texts
//   `outreach`      drafts messages to people
//   `messenger`     sends approved messages
//   `services`      has timed jobs or requests of its own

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
import type { Publisher } from '../publishing/publishing.ts';
import type { AgentServices, AgentTools } from './agent-services.ts';
import type { Messenger } from './messenger.ts';
import type { RunOptions } from './run-options.ts';
import type { AnyConfig, NewDraft, OnDemandWork, PageWork, Work } from './work.ts';

export interface AgentModule<Config = AnyConfig, State extends AgentState = AgentState> {
  /**
   * The agent's settings, with defaults, limits and the options of this run applied. Name, bio, model and
   * research settings are added by the caller.
   */
  settings(agent: Agent, options: RunOptions): { persona?: Partial<ContextPersona>; config: Config };

  /** Today's state: a new day starts its counters at 0. A missing or damaged file gives an empty state. */
  loadState(file: string): State;
  saveState(file: string, state: State): void;

  /**
   * One run on the agents' shared page. Reports only through `emit`. A `RateLimitError` lets the account rest
   * for a day; any other error ends the run and is shown to the user.
   */
  runCycle?(work: PageWork<Config>): Promise<unknown>;
  /** Replaces `runCycle` for an agent that rarely needs a browser. */
  runWithoutBrowser?(work: OnDemandWork<Config>): Promise<unknown>;

  answers?: AnsweringAgent<Config, State>;
  posts?: PostingAgent<Config>;
  studiedPosts?: StudyingAgent<Config>;
  /** How the agent's texts are published. Absent: it publishes nothing. */
  publishers?: { post?: Publisher<Config, State>; reply?: Publisher<Config, State> };
  outreach?: OutreachAgent<Config>;
  messenger?: Messenger<Config>;
  /** Called once at the application's start, even if several kinds share the module. */
  services?(tools: AgentTools): AgentServices;
}

/**
 * The module for each kind of agent. Several kinds can share one. A kind without a module has no state and
 * never runs.
 */
export type AgentModules = { [Key in PlatformKey]?: AgentModule<PlatformConfigs[Key]> };

/** For kinds that this version does not know, uses the module of the first kind that existed. */
export function moduleFor(modules: AgentModules, platform: string): AgentModule | undefined {
  return modules[platformFacts(platform) ? (platform as PlatformKey) : 'twitter'];
}

/** The agent's state for today. */
export function readState(
  store: Pick<Store, 'getStateFile'>,
  modules: AgentModules,
  { id, platform }: Pick<Agent, 'id' | 'platform'>,
): AgentState {
  const module = moduleFor(modules, platform);
  return module?.loadState(store.getStateFile(id, platform)) ?? { date: todayKey(), log: [] };
}

/**
 * Called when the user has stopped the agent, so that it does not continue an unfinished task. Never fails.
 */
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

/** Excludes a post from the agent's later searches. Never fails: at worst the post is found again. */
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
   * Searches for posts worth an answer, the best first. Each call continues the search, even if the last one
   * found nothing. With `mustPick`, the best post is returned even if none really fits. `max` is how many
   * posts a run wants to answer; further ones replace those that cannot be answered.
   */
  find(work: PageWork<Config>, options: FindOptions): Promise<Target[]>;
  /**
   * If the user asks for several drafts, this agent writes one for the best post even if none really fits.
   */
  picksForBatches?: true;
  /** For models that can see: adds the post's picture, and anything else that only the post's page shows. */
  look?(work: PageWork<Config>, target: Target): Promise<Target>;
  /**
   * Picks a post that is worth an answer, and gives the reason. For posts that the agent did not search for
   * itself.
   */
  choose?(work: Work<Config>, posts: Target[]): Promise<Target | undefined>;
  write(work: Work<Config>, target: Omit<Target, 'id'>): Promise<Written>;
  /**
   * Excludes the post from all later searches. Its author does not count as answered yet;
   * `Publisher.recordSent` notes that when a text is sent. For a post that the user turned down, only the
   * address is known.
   */
  remember(state: State, target: DraftContext, at: Iso): void;
}

export interface Written {
  /** Empty when the model declines to write. */
  text: string;
  /** The model's reason, for the user. */
  reason?: string;
  /** Below the user's own posts: the kind of reply that is answered, in the model's word. */
  kind?: string;
  /** The text is empty because the model's answer was unusable. This says nothing about the post. */
  isUnusable?: boolean;
}

export interface FindOptions {
  mustPick: boolean;
  /** Default: 1. */
  max?: number;
}

/** A post that may be answered. */
export interface Target {
  /** The id by which later searches recognise the post. */
  id: string;
  /** What a draft stores about the post: enough to write, publish and remember the answer. */
  context: DraftContext;
  /** For models that can see: a JPEG in base64. Absent when the post shows no picture. */
  image?: string;
  /** What the post's own page says, where lists show only a part of it. */
  wholeText?: string;
  /** Other texts on the post's page for the model: the rules of the community, and what others wrote. */
  around?: { rules: string; comments: string[] };
  /** How much attention the post gets, if the site shows that. */
  engagement?: Engagement;
  /** Why the post was chosen, for the user. */
  reason?: string;
}

export interface PostingAgent<Config> {
  /** Up to `versions` finished texts; empty when the model gives nothing usable. */
  write(work: Work<Config>, subject: Subject, versions: number): Promise<string[]>;
  /**
   * Whether the agent also writes about changes of the user's software: always, or only when several drafts
   * are requested.
   */
  commits?: 'always' | 'batches';
}

export interface Subject {
  topic: string;
  /** Changes of the user's software to write about instead of the topic. */
  changes?: string;
  research?: ResearchSource;
}

export interface StudyingAgent<Config> {
  /** Writes drafts for the places where a post is allowed now, except `reserved` ones. */
  draft(work: PageWork<Config>, reserved: string[]): Promise<NewDraft[]>;
  /**
   * Another text for the same place, or for the same person below one of the agent's posts. Throws a message
   * for the user when the study of the place is too old.
   */
  rewrite(work: Work<Config>, draft: Pick<NewDraft, 'type' | 'context'>): Promise<Partial<NewDraft>>;
  /** Until when the draft may be posted, since the study of its place becomes outdated. */
  holdsUntil(draft: Pick<NewDraft, 'context'>): Ms;
  /** Which rules of the place the text breaks, as messages for the user; empty when it breaks none. */
  flawsOf(draft: Pick<NewDraft, 'title' | 'content' | 'context'>, agent: Pick<Agent, 'productUrl'>): string;
}

/** For agents that write to people. Runs only store drafts; they never send anything. */
export interface OutreachAgent<Config> {
  /** The number of drafts written today. */
  draftedToday(agentId: string): number;
  /** The number of drafts that prevent the next run; 0 if the agent has work that needs no new draft. */
  waitingForReview?(agentId: string): number;
  /** Why the agent can take no further people, even if the user asks for them. Absent: it always can. */
  fullQueue?(agent: Agent): string | undefined;
  /**
   * For a trial: finds one person and writes a draft. A refusal tells where the agent searched without
   * success.
   */
  findOne(work: PageWork<Config>): Promise<IpcResult<{ messageId: string | number }, FruitlessSearch>>;
  /** Another text for a draft of `findOne`. */
  rewrite(
    work: Work<Config>,
    messageId: string | number,
  ): Promise<{ subject?: string; text: string } | undefined>;
  /** A task that is too large for one run; undefined when nothing is left to do. */
  unfinished?(agentId: string, stateFile: string): UnfinishedTask | undefined;
  /**
   * Called when the user has stopped the agent, during or between runs: the next run does not continue the
   * task. It does continue after a run that was cut off, or after the agent was paused.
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
