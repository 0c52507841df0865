// Protects the user's LinkedIn account from being suspended. Agents ask here before each page, message and
// invitation, and report each one.

import type { Iso, LinkedInSafetyStatus, PauseClass } from '../shared/shared.ts';
import {
  accountFirstOutreachAt,
  type BatchCounts,
  countersFor,
  type LinkedInAction,
  type SendCheck,
  sendCheck,
  statusOf,
} from './linkedin-checks.ts';
import type { LinkedInAgent } from './linkedin-limits.ts';
import { withPause } from './linkedin-pauses.ts';
import { type LinkedInSafetyState, NO_PAUSE, NOBODY, openSafetyFile } from './linkedin-safety-file.ts';
import type { AccountPages, PageCeiling } from './page-budget.ts';
import { isoTime } from './values.ts';

export type ResearchCheck = { state: LinkedInSafetyStatus } & (
  | { ok: true }
  | { ok: false; reason: string; paused?: true; ceiling?: 'window' | 'day' }
);

export type LinkedInSafety = ReturnType<typeof createLinkedInSafety>;

/** Why no further page may be loaded, for a limit of the account. */
export const ceilingText = ({ limit, max }: PageCeiling): string =>
  `Tarvo safety ceiling: ${max} LinkedIn pages ${limit === 'window' ? 'per 3 hours' : 'a day'} reached`;

export function createLinkedInSafety(file: string) {
  const { load, save } = openSafetyFile(file);

  function change(make: (state: LinkedInSafetyState) => LinkedInSafetyState): LinkedInSafetyState {
    const state = make(load());
    save(state);
    return state;
  }

  /** Returns how many pages were loaded in the last 24 hours. */
  function recordPage(count = 1): number {
    const loaded = Array<Iso>(count).fill(isoTime());
    const state = change((state) => ({ ...state, pageVisits: [...state.pageVisits, ...loaded] }));
    return state.pageVisits.length;
  }

  return {
    load,
    save,
    recordPage,

    checkResearch(agent: LinkedInAgent): ResearchCheck {
      const state = statusOf(load(), agent);
      const ceiling = pageCeiling(state, 1);
      if (!ceiling) return { ok: true, state };
      const { limit, reason = '' } = ceiling;
      if (limit === 'pause') return { ok: false, reason, paused: true, state };
      return {
        ok: false,
        reason: ceilingText(ceiling),
        ceiling: limit === 'window' ? 'window' : 'day',
        state,
      };
    },

    checkSend: (action: LinkedInAction, agent: LinkedInAgent, batch: BatchCounts = 0): SendCheck =>
      sendCheck(load(), { action, agent, batch }),

    /**
     * Call this before the click that sends. After the click, the message may have been sent, whatever
     * happens.
     */
    recordSend: (action: LinkedInAction, agentId?: string | null) =>
      change((state) => {
        const key = String(agentId || NOBODY);
        const at = isoTime();
        const own = countersFor(state, { agentId: key });
        const firstOutreachAt = own.firstOutreachAt || at;
        const isInvitation = action === 'connection_request';
        const counted = ({ sendsToday, invitationsToday }: typeof own | typeof state) => ({
          sendsToday: sendsToday + 1,
          invitationsToday: invitationsToday + (isInvitation ? 1 : 0),
        });
        const actionType = isInvitation ? 'connection_request' : 'direct_message';
        return {
          ...state,
          ...counted(state),
          firstOutreachAt: accountFirstOutreachAt(state) ?? firstOutreachAt,
          agents: { ...state.agents, [key]: { firstOutreachAt, ...counted(own) } },
          sendEvents: [...state.sendEvents, { at, actionType, agentId: key }],
        };
      }),

    /** Pauses the agents. The class determines what has to stop, and for how long. */
    pause: (pausedClass: PauseClass, reason: string) =>
      change((state) => withPause(state, pausedClass, reason)),
    resume: () => change((state) => ({ ...state, ...NO_PAUSE, longerPause: undefined })),

    status: (agent: LinkedInAgent, state = load()) => statusOf(state, agent),

    /** The account's pages, for the budget of a run. */
    pages(agent: LinkedInAgent): AccountPages {
      const look = (count: number, reserve: number) => pageCeiling(statusOf(load(), agent), count + reserve);
      return {
        look,
        take(count, reserve) {
          const ceiling = look(count, reserve);
          if (!ceiling) recordPage(count);
          return ceiling;
        },
      };
    },
  };
}

/** The limit that forbids `count` more pages, if any. A pause that only stops invitations does not. */
function pageCeiling(state: LinkedInSafetyStatus, count: number): PageCeiling | null {
  const { pausedReason, pausedClass, pagesInWindow, pagesToday, pageCap, pageDailyCap } = state;
  if (pausedReason && pausedClass !== 'volume') {
    return { limit: 'pause', used: 0, max: 0, reason: pausedReason };
  }
  if (pagesInWindow + count > pageCap) return { limit: 'window', used: pagesInWindow, max: pageCap };
  return pagesToday + count > pageDailyCap ? { limit: 'day', used: pagesToday, max: pageDailyCap } : null;
}
