// Gives the agents' page to the user: to log in, to watch a trial, or to send a message by hand. Runs wait
// meanwhile, because this is a job of the same queue.

import type { UserBrowserSession } from '../browser/browser.ts';
import { type Handlers, MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { RunQueue } from './queue.ts';

export interface SessionLimits {
  /** The longest time for which the user can have the page. */
  userSessionMs: number;
  /** How long runs wait after the user's last key press on the page. */
  writingMs: number;
}

/** `userSessionMs` must be as long as the application watches for a message that the user sends by hand. */
export const SESSION_LIMITS: SessionLimits = { userSessionMs: 12 * MINUTE, writingMs: 5 * MINUTE };

interface Session extends UserBrowserSession {
  agentId: string;
  label: string;
  /** Resolves `ready`. */
  markReady(): void;
  /** Returns the page to the queue; undefined until the user has it. */
  release?(result: object): void;
}

interface Queue extends Pick<RunQueue, 'enqueueBrowserJob'> {
  waitingRuns(): number;
}

export function createUserSessions(host: Host, queue: Queue, limits: SessionLimits) {
  let current: Session | undefined;
  /** The session that started because the user typed on the page. */
  let writing: UserBrowserSession | undefined;
  let writingEnds: NodeJS.Timeout | undefined;

  function broadcast(): void {
    host.emit(
      'user-browser-session',
      current
        ? { active: true, agentId: current.agentId, label: current.label, waiting: queue.waitingRuns() }
        : { active: false, waiting: 0 },
    );
  }

  function end(reason = 'done', only?: UserBrowserSession): boolean {
    const session = current;
    if (!session || (only && only !== session)) return false;
    current = undefined;
    session.done = true;
    session.markReady();
    session.release?.({ ok: true, reason });
    broadcast();
    return true;
  }

  /**
   * Takes a turn in the queue for the user: the last one, or the next one with `isNext`. An existing session
   * ends, since the two would wait for each other. Wait for `ready` before you use the page: a run may still
   * be working there.
   */
  function begin({ agentId = '', label = 'Using the browser', isNext = false } = {}): UserBrowserSession {
    end('superseded');
    const { promise: ready, resolve: markReady } = Promise.withResolvers<void>();
    const session: Session = { agentId, label, ready, markReady, done: false };
    current = session;
    broadcast();
    const options = { capMs: limits.userSessionMs, keepPage: true, isNext };
    void queue.enqueueBrowserJob(agentId || 'user-session', hold(session), options).then((result) => {
      session.refused = 'deferred' in result;
      // Also needed here: if the session was refused or ran into its limit, nobody has called `end`.
      end('done', session);
    });
    return session;
  }

  const hold = (session: Session) => async (): Promise<object> => {
    session.markReady();
    if (session.done) return { ok: true, reason: 'released-before-start' };
    const { promise, resolve } = Promise.withResolvers<object>();
    session.release = resolve;
    return promise;
  };

  return {
    beginUserBrowserSession: begin,
    endUserBrowserSession: end,
    /** The user is typing on the agents' page: runs wait until some time after the last key press. */
    noteWriting(): void {
      // Not needed if the user already has the page. While automation is paused, no run would use it anyway.
      // The user gets the next turn, since a waiting job must not take the page away while they are typing.
      if (!current && !writing?.refused) writing = begin({ isNext: true });
      clearTimeout(writingEnds);
      writingEnds = setTimeout(() => {
        if (writing) end('writing-over', writing);
        writing = undefined;
      }, limits.writingMs).unref();
    },
    isActive: (): boolean => current !== undefined,
    broadcast,
    handlers: { 'release-user-browser': () => ({ ok: end('user-released') }) } satisfies Handlers,
  };
}
