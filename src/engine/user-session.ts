// A person holds the agents' page: to log in, to watch a trial, to send a message by hand. Runs wait
// meanwhile, because holding it is a job of the same queue.

import type { UserBrowserSession } from '../browser/browser.ts';
import { type Handlers, MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { RunQueue } from './queue.ts';

export interface SessionLimits {
  /** How long a person can hold the page. */
  userSessionMs: number;
  /** How long runs still wait after the user's last key press on the page. */
  writingMs: number;
}

/** The first: as long as a message sent by hand is watched for. */
export const SESSION_LIMITS: SessionLimits = { userSessionMs: 12 * MINUTE, writingMs: 5 * MINUTE };

interface Session extends UserBrowserSession {
  agentId: string;
  label: string;
  /** Resolves `ready`. */
  markReady(): void;
  /** Gives the page back; undefined until the person has it. */
  release?(result: object): void;
}

interface Queue extends Pick<RunQueue, 'enqueueBrowserJob'> {
  waitingRuns(): number;
}

export function createUserSessions(host: Host, queue: Queue, limits: SessionLimits) {
  let current: Session | undefined;
  /** The session that began because the user typed on the page. */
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
   * Takes the next turn for a person; one who holds the page already loses it, since two would wait
   * for each other. Wait for `ready` before touching the page: a run may still be at work there.
   */
  function begin({ agentId = '', label = 'Using the browser' } = {}): UserBrowserSession {
    end('superseded');
    const { promise: ready, resolve: markReady } = Promise.withResolvers<void>();
    const session: Session = { agentId, label, ready, markReady, done: false };
    current = session;
    broadcast();
    const options = { capMs: limits.userSessionMs, keepPage: true };
    void queue.enqueueBrowserJob(agentId || 'user-session', hold(session), options).then((result) => {
      session.refused = 'deferred' in result;
      // The session was refused or ran into its limit, so `end` was not called yet.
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
    /** The user writes on the agents' page: runs wait until some time after the last key. */
    noteWriting(): void {
      // A user who holds the page already keeps it; while automation is paused, no run would take it.
      if (!current && !writing?.refused) writing = begin();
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
