// The gate: the last check before the key press that sends. Everything that can forbid an agent to write in
// the user's name is checked here, for replies, posts and messages. A lot can change between the decision to
// send a text and that moment.

import type { AccountBook } from '../../outreach/outreach.ts';
import { type Agent, accountOf, type DraftType, isHeldByPause, type Ms } from '../../shared/shared.ts';
import { SendError } from '../../sites/sites.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { DailyCap } from '../contract/agent-services.ts';
import type { RunOptions } from '../contract/run-options.ts';
import type { CapOptions } from '../daily-cap.ts';
import type { OpenTexts } from './open-texts.ts';
import { assertNoRest } from './rest.ts';

/**
 * Why a text is sent. `run`: an agent's run has written it. `planned`: its planned time has come. `asked`:
 * the user has just asked for it and is waiting. `trial`: the user is trying out the agent.
 */
export type SendTrigger = 'run' | 'planned' | 'asked' | 'trial';

export interface GateOptions {
  /** Default: `planned`, for which most reasons to hold a text back apply. */
  trigger?: SendTrigger;
  /** When the user asked for this planned text. Only reasons that began later can hold it back. */
  askedAt?: Ms;
  /** When the user planned this text. Only a pause that began later can hold it back. */
  plannedAt?: Ms;
  /** The message to the user while the agent is paused. */
  pausedText?: string;
  /** For texts with an editor: the text waits while the user is editing it. */
  textId?: string;
  /** Any other reason against sending now, as a message. For example, the text may no longer be wanted. */
  forbids?(): string | undefined;
  /** Called right before the key press that sends. From then on the text may be published. */
  onLeaving?(): void;
  /** The options of the run. A run that the user asked for need not leave room for later ones. */
  options?: RunOptions;
}

export interface Gate {
  trigger: SendTrigger;
  /**
   * Call this right before each key press or click that sends. Throws a `SendError` with a message for the
   * user. Its code is `on-hold` if the text can be sent unchanged later, and `stopped` if the user has to
   * decide whether it is sent at all. `type` determines the daily limit. `account` is the account that
   * writes, if that is known more precisely than in the agent's settings.
   */
  ask(type?: DraftType, account?: string): void;
  /**
   * How many texts of this type may be sent now. A run has to leave room for planned texts and for later
   * runs.
   */
  room(type: DraftType): number;
  onLeaving(): void;
}

export interface GateServices {
  /** Knows which accounts rest, and until when. */
  book: Pick<AccountBook, 'restOf'>;
  /** The user has paused automation. */
  isPaused(): boolean;
  /** The user is signed out. They could neither see nor stop what happens. */
  isSignedOut(): boolean;
  isStopRequested(agentId: string): boolean;
  openTexts: Pick<OpenTexts, 'has'>;
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
}

export type OpenGate = (agent: Agent, options?: GateOptions) => Gate;

export function createGate({ store }: Pick<Host, 'store'>, services: GateServices): OpenGate {
  return (agent, wishes = {}) => {
    const { trigger = 'planned', askedAt = 0, textId, forbids, onLeaving = () => {}, options } = wishes;
    const { plannedAt = 0, pausedText = AGENT_PAUSED } = wishes;
    // False for a trial of an agent that is still being set up.
    const isStored = findAgent(store, agent.id) !== undefined;
    const isWaitedFor = trigger === 'asked' || trigger === 'trial';
    const leaves = trigger !== 'run' ? undefined : options?.force ? 'planned' : 'later';
    const capOf = (now: Agent, type: DraftType) => services.dailyCapFor(now, { type }, { leaves });

    function ask(type?: DraftType, account?: string): void {
      if (services.isSignedOut()) throw later(SIGNED_OUT);
      if (!isWaitedFor && services.isPaused()) throw later(PAUSED);
      const now = findAgent(store, agent.id);
      if (isStored && !now) throw never('The agent that wrote this is gone.');
      const sentence = forbids?.();
      if (sentence) throw never(sentence);
      if (textId && services.openTexts.has(agent.id, textId)) throw later(TEXT_OPEN);
      const isPaused = now && (now.pausedAt ?? 0) > askedAt && isHeldByPause(now, { _askedAt: plannedAt });
      if (isPaused && trigger === 'planned') throw later(pausedText);
      // Nothing starts this agent again, so the user decides whether the text is still sent.
      if (isStored && services.isStopRequested(agent.id)) throw later(STOPPED, 'stopped');
      assertNoRest(services.book, askedAt ? 'asked' : trigger, {
        platform: agent.platform,
        ownAccount: accountOf(now ?? agent),
        shownAccount: account,
      });
      if (!now) return;
      const cap = type && capOf(now, type);
      if (cap?.reached) throw new SendError(limitReached(cap), 'daily_limit');
    }

    /** In a run, the text is dropped. Otherwise it is kept and can be sent later. */
    const later = (sentence: string, code = 'on-hold') =>
      new SendError(sentence, trigger === 'run' ? 'withheld' : code);
    return {
      trigger,
      ask,
      room(type) {
        const now = findAgent(store, agent.id);
        return (now && capOf(now, type)?.left) ?? Infinity;
      },
      onLeaving,
    };
  };
}

const never = (sentence: string) => new SendError(sentence, 'withheld');

export function limitReached({ count, limit, label, isOfAccount, keptFor }: DailyCap): string {
  const today = `${count}/${limit} ${label}${isOfAccount ? ', across every agent on this account' : ''}`;
  if (!keptFor) return `Daily limit reached (${today}).`;
  if (keptFor === 'morning') return ASLEEP;
  const rest =
    keptFor === 'planned' ? 'kept for what you planned' : 'spread over the hours in which people read';
  return `The rest of today's limit is ${rest} (${today}).`;
}

const ASLEEP =
  'Between midnight and 8 AM this agent answers nobody. If this computer is only on then, give the agent fixed hours.';
const AGENT_PAUSED = 'This agent is paused. What you approved before that waits until you start it.';
/** For a planned text whose agent was paused afterwards. */
export const PAUSED_SINCE =
  'You paused this agent after planning this, so it waits until you start it. If that is more than 3 hours after its time, you are asked first.';
const STOPPED = 'The agent was stopped before this was sent.';
export const TEXT_OPEN = 'You have this text open. It goes out once you are done with it.';
export const SIGNED_OUT = 'You are signed out of Tarvo AI. Nothing is sent until you sign in again.';
export const PAUSED = 'Automatic runs are paused for this session. Resume them to send this.';
