// What all agents together did through the user's LinkedIn account, in one file for the account: more agents
// get no larger allowance. An unreadable file counts as all used up, and setting the clock back frees
// nothing.

import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Iso, isRecord, type Ms, quietly, todayKey } from '../shared/shared.ts';
import { leaveAlone, readJson, writeJson } from '../store/store.ts';
import { DAY_WINDOW_MS, PREMIUM_DEFAULTS, WEEK_WINDOW_MS } from './linkedin-limits.ts';
import { isoTime } from './values.ts';

export type PauseClass = 'throttle' | 'volume' | 'challenge';

export interface LinkedInPause {
  pausedReason: string | null;
  pausedAt: Iso | null;
  pausedClass: PauseClass | null;
  pausedUntil: Iso | null;
}

export interface LinkedInCounters {
  /** When the agent first sent something, which begins its warm-up. */
  firstOutreachAt: Iso | null;
  /** Messages and invitations together. */
  sendsToday: number;
  invitationsToday: number;
}

export interface SendEvent {
  at: Iso;
  actionType: 'connection_request' | 'direct_message';
  agentId: string;
}

export interface LinkedInSafetyState extends LinkedInPause {
  date: string;
  sendsToday: number;
  invitationsToday: number;
  /** When the first of the agents sent something; set once. */
  firstOutreachAt?: Iso;
  agents: Record<string, LinkedInCounters>;
  /** Pages loaded in the last 24 hours. */
  pageVisits: Iso[];
  /** Messages and invitations of the last 7 days. */
  sendEvents: SendEvent[];
  /** How many pauses of this class came in a row, counted from 0. */
  pauseStrikes: number;
  pauseStrikeAt: Iso | null;
  pauseStrikeClass: PauseClass | null;
  /** A longer pause that goes on when the present one ends. */
  longerPause?: LinkedInPause | null;
  /** Fields of other versions are kept. */
  [more: string]: unknown;
}

/** The key for callers without an agent. */
export const NOBODY = '__default__';

export const NO_PAUSE: LinkedInPause = {
  pausedReason: null,
  pausedAt: null,
  pausedClass: null,
  pausedUntil: null,
};

const HOLDS = 'what your LinkedIn agents did in the last days; today they do nothing more';
const DROPPED = ['pendingInvitations', 'inviteLedger', 'pendingSyncedAt'];

/** Without a data folder, the file that `TARVO_LINKEDIN_SAFETY` names, or one for trying things out. */
export function safetyFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'linkedin-safety.json');
  return process.env.TARVO_LINKEDIN_SAFETY || join(import.meta.dirname, '../../linkedin-safety-test.json');
}

export function openSafetyFile(file: string) {
  /** The state as of now; the file is read each time. */
  function load(): LinkedInSafetyState {
    const stored = readJson<Partial<LinkedInSafetyState>>(file, HOLDS);
    if (stored && !isSound(stored)) leaveAlone(file, 'cannot be read', HOLDS);
    if (stored ? isSound(stored) : !existsSync(file)) {
      const state = asOfNow(stored ?? {});
      const wasLater = (stored?.date ?? '') > state.date;
      if (mendClock(state) || wasLater) keep(state);
      return state;
    }
    const state = usedUp();
    keep(state);
    return state;
  }

  function save(state: LinkedInSafetyState): void {
    mkdirSync(dirname(file), { recursive: true });
    writeJson(file, state);
  }

  /** If the file cannot be written, the next reader works out the same again. */
  const keep = (state: LinkedInSafetyState) => quietly('LinkedIn limits', () => save(state));

  return { load, save };
}

function isSound(stored: Partial<LinkedInSafetyState>): boolean {
  const { pageVisits = [], sendEvents = [], agents = {} } = stored;
  return isRecord(stored) && Array.isArray(pageVisits) && Array.isArray(sendEvents) && isRecord(agents);
}

/** Today's counts are lost, so everything counts as used up. */
function usedUp(): LinkedInSafetyState {
  const { totalOutreachPerDay, invitationsPerDay, pagesPerDay } = PREMIUM_DEFAULTS;
  const pageVisits = Array<Iso>(pagesPerDay).fill(isoTime());
  return asOfNow({
    date: todayKey(),
    pageVisits,
    sendsToday: totalOutreachPerDay,
    invitationsToday: invitationsPerDay,
  });
}

function asOfNow(stored: Partial<LinkedInSafetyState>): LinkedInSafetyState {
  const now = Date.now();
  const today = todayKey();
  // If the stored day is later than today, the clock was set back, and the counts still hold.
  const isOver = !stored.date || stored.date < today;
  const count = (value: unknown) => (isOver ? 0 : Math.max(0, Number(value) || 0));
  const others = Object.entries(stored).filter(([name]) => !DROPPED.includes(name));
  const clock = stored.firstOutreachAt || null;
  const sendEvents = (stored.sendEvents ?? [])
    .map(sendEvent)
    .filter(({ at }) => isYounger(at, WEEK_WINDOW_MS));
  const sentToday = sendEvents.filter(({ at }) => todayKey(Date.parse(at)) >= today);
  /** The counter can be too low after the clock was changed, so the events count as well. */
  const atLeast = (counted: number, events: SendEvent[]) => Math.max(counted, events.length);
  const counters = (counted: Partial<LinkedInCounters>, events: SendEvent[]) => ({
    sendsToday: atLeast(count(counted.sendsToday), events),
    invitationsToday: atLeast(
      count(counted.invitationsToday),
      events.filter(({ actionType }) => actionType === 'connection_request'),
    ),
  });

  return {
    ...Object.fromEntries(others),
    date: today,
    ...counters(stored, sentToday),
    agents: Object.fromEntries(
      Object.entries(stored.agents ?? {}).map(([key, agent]) => {
        const own = sentToday.filter(({ agentId }) => agentId === key);
        const firstOutreachAt = agent?.firstOutreachAt || clock;
        return [key, { firstOutreachAt, ...counters(agent ?? {}, own) }];
      }),
    ),
    pageVisits: (stored.pageVisits ?? []).filter((at) => isYounger(at, DAY_WINDOW_MS)),
    sendEvents,
    ...pauseAt(now, stored),
    pauseStrikes: Math.max(0, Number(stored.pauseStrikes) || 0),
    pauseStrikeAt: stored.pauseStrikeAt ?? null,
    pauseStrikeClass: stored.pauseStrikeClass ?? null,
  };

  function isYounger(at: Iso, ms: Ms): boolean {
    return Date.parse(at) > now - ms;
  }
}

/** The pause that holds now: when a shorter one is over, a longer one goes on after it. */
function pauseAt(now: Ms, { longerPause, ...state }: Partial<LinkedInSafetyState>) {
  const holds = (pause: Partial<LinkedInPause> | null | undefined) =>
    Boolean(pause?.pausedReason) && Date.parse(pause?.pausedUntil ?? '') > now;
  const longer = holds(longerPause) ? longerPause : null;
  if (!holds(state)) return { ...NO_PAUSE, ...longer, longerPause: undefined };
  const { pausedReason = null, pausedAt = null, pausedClass = null, pausedUntil = null } = state;
  return { pausedReason, pausedAt, pausedClass, pausedUntil, longerPause: longer ?? undefined };
}

/** An event in today's form; files of earlier versions hold bare times. */
function sendEvent(stored: Partial<SendEvent> | string): SendEvent {
  const { at = '', actionType, agentId } = typeof stored === 'string' ? { at: stored } : (stored ?? {});
  return {
    at,
    actionType: actionType === 'connection_request' ? actionType : 'direct_message',
    agentId: String(agentId || NOBODY),
  };
}

/**
 * Times in the future were entered before the clock was set back, and count. Those so far ahead that the
 * account would wait too long are moved to now. Returns whether there were any.
 */
function mendClock(state: LinkedInSafetyState): boolean {
  const now = Date.now();
  const isWrong = (at: Iso, ms: Ms) => Date.parse(at) > now + ms;
  const visits = state.pageVisits.filter((at) => isWrong(at, DAY_WINDOW_MS));
  const events = state.sendEvents.filter(({ at }) => isWrong(at, WEEK_WINDOW_MS));
  if (visits.length + events.length === 0) return false;
  state.pageVisits = state.pageVisits.map((at) => (visits.includes(at) ? isoTime(now) : at));
  for (const event of events) event.at = isoTime(now);
  return true;
}
