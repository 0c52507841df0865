// Stores what all agents together have done through the user's LinkedIn account. There is one file for each
// account, so that more agents do not get a larger allowance. If the file cannot be read, everything counts
// as used up. Setting the clock back does not help either.

import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Iso, isRecord, type Ms, type PauseClass, todayKey, tryOrLog } from '../shared/shared.ts';
import { leaveAlone, readJson, writeJson } from '../store/store.ts';
import { DAY_WINDOW_MS, PREMIUM_DEFAULTS, WEEK_WINDOW_MS } from './linkedin-limits.ts';
import { isoTime } from './values.ts';

export interface LinkedInPause {
  pausedReason: string | null;
  pausedAt: Iso | null;
  pausedClass: PauseClass | null;
  pausedUntil: Iso | null;
}

export interface LinkedInCounters {
  /** When the agent first sent something. Its warm-up starts then. */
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
  /** When any agent of the account first sent something. Set only once. */
  firstOutreachAt?: Iso;
  agents: Record<string, LinkedInCounters>;
  /** Pages loaded in the last 24 hours. */
  pageVisits: Iso[];
  /** Messages and invitations in the last 7 days. */
  sendEvents: SendEvent[];
  /** How many pauses of this class there were in a row, counted from 0. */
  pauseStrikes: number;
  pauseStrikeAt: Iso | null;
  pauseStrikeClass: PauseClass | null;
  /** A longer pause that continues when the current one ends. */
  longerPause?: LinkedInPause | null;
  /** Unknown fields from other versions are kept. */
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

/**
 * The path of the file outside the application's data folder: the one named by `TARVO_LINKEDIN_SAFETY`, or
 * one for experiments.
 */
export function safetyFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'linkedin-safety.json');
  return process.env.TARVO_LINKEDIN_SAFETY || join(import.meta.dirname, '../../linkedin-safety-test.json');
}

export function openSafetyFile(file: string) {
  /** The current state. The file is read each time. */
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

  /** If the file cannot be written, the next call calculates the same values again. */
  const keep = (state: LinkedInSafetyState) => tryOrLog('LinkedIn limits', () => save(state));

  return { load, save };
}

function isSound(stored: Partial<LinkedInSafetyState>): boolean {
  const { pageVisits = [], sendEvents = [], agents = {} } = stored;
  return isRecord(stored) && Array.isArray(pageVisits) && Array.isArray(sendEvents) && isRecord(agents);
}

/** Today's counts are lost, so all limits count as reached. */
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
  // If the stored day is in the future, the clock was set back, and the counts are still valid.
  const isOver = !stored.date || stored.date < today;
  const count = (value: unknown) => (isOver ? 0 : Math.max(0, Number(value) || 0));
  const others = Object.entries(stored).filter(([name]) => !DROPPED.includes(name));
  const clock = stored.firstOutreachAt || null;
  const sendEvents = (stored.sendEvents ?? [])
    .map(sendEvent)
    .filter(({ at }) => isYounger(at, WEEK_WINDOW_MS));
  const sentToday = sendEvents.filter(({ at }) => todayKey(Date.parse(at)) >= today);
  /** The counter can be too low after the clock was changed, so the stored events are counted too. */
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

/** The current pause. When a shorter one is over, a longer one continues. */
function pauseAt(now: Ms, { longerPause, ...state }: Partial<LinkedInSafetyState>) {
  const holds = (pause: Partial<LinkedInPause> | null | undefined) =>
    Boolean(pause?.pausedReason) && Date.parse(pause?.pausedUntil ?? '') > now;
  const longer = holds(longerPause) ? longerPause : null;
  if (!holds(state)) return { ...NO_PAUSE, ...longer, longerPause: undefined };
  const { pausedReason = null, pausedAt = null, pausedClass = null, pausedUntil = null } = state;
  return { pausedReason, pausedAt, pausedClass, pausedUntil, longerPause: longer ?? undefined };
}

/** An event in the current format. Files of earlier versions only contain times. */
function sendEvent(stored: Partial<SendEvent> | string): SendEvent {
  const { at = '', actionType, agentId } = typeof stored === 'string' ? { at: stored } : (stored ?? {});
  return {
    at,
    actionType: actionType === 'connection_request' ? actionType : 'direct_message',
    agentId: String(agentId || NOBODY),
  };
}

/**
 * Times in the future were stored before the clock was set back, and count as well. Those that are so far
 * ahead that the account would wait too long are set to now. Returns whether there were any.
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
