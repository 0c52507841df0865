// Shows the agents' page during the trial run in the set-up, while the trial works on it.

import type { Display } from './display.ts';
import type { UserBrowserSession, UserSessions } from './interactive-login.ts';

export interface TrialView {
  begin(): void;
  /** Ends the user's session, but only once the trial has finished its work on the page. */
  end(): void;
  /** The window's page that showed the trial was closed. */
  forget(): void;
  /** Runs the work of a trial on a page. `isLeft` is true once the user has left the trial. */
  duringTrial<T>(work: (isLeft: () => boolean) => Promise<T>): Promise<T>;
}

export function createTrialView(
  display: Display,
  showTaskWhile: (isVisible: () => boolean) => void,
  { beginUserBrowserSession, endUserBrowserSession }: UserSessions,
  restAgentPage: () => void,
): TrialView {
  let current: UserBrowserSession | null = null;
  let held: UserBrowserSession | undefined;
  let timesLeft = 0;
  let timesBegun = 0;
  /** Whether the trial has its turn on the agents' page. */
  let hasPage = () => false;
  const inProgress = new Set<Promise<unknown>>();
  const workIsOver = () => Promise.allSettled(inProgress);

  const forget = () => {
    current = null;
    timesLeft++;
    showTaskWhile(() => false);
    display.holdBack(false);
  };
  const takeTurn = () => {
    // If the user comes back while the abandoned trial is still ending, its session is used again.
    const session = held && !held.done ? held : beginUserBrowserSession({ label: 'Trial run' });
    current = held = session;
    session.ready.then(() => {
      if (current !== session) return;
      // The session can end before the trial does; the page then belongs to the next run. While automation is
      // paused there is no next run.
      hasPage = () => !session.done || session.refused === true;
      showTaskWhile(() => {
        if (!hasPage()) return false;
        // Shown only from now on: until its turn, the page shows the work of others.
        display.display('agent');
        display.holdBack(false);
        return true;
      });
    });
  };
  return {
    begin() {
      // Until the trial's turn, others may be using the page, and the trial works on hidden ones.
      display.holdBack(true);
      const before = timesLeft;
      timesBegun++;
      // An earlier trial that is still working keeps its turn until it has finished.
      if (inProgress.size === 0) takeTurn();
      else workIsOver().then(() => timesLeft === before && takeTurn());
    },
    end() {
      forget();
      const session = held;
      const before = timesBegun;
      if (inProgress.size === 0) {
        held = undefined;
        endUserBrowserSession('trial-ended');
        return;
      }
      // Wait until the trial's work has ended, since the next run drives the same page.
      workIsOver().then(() => {
        if (!session || timesBegun !== before) return;
        held = undefined;
        endUserBrowserSession('trial-ended', session);
      });
    },
    forget,
    async duringTrial(work) {
      const before = timesLeft;
      const running = work(() => timesLeft !== before);
      inProgress.add(running);
      try {
        return await running;
      } finally {
        inProgress.delete(running);
        // From now until the trial's next step, the user may use the page.
        if (inProgress.size === 0 && hasPage()) restAgentPage();
      }
    },
  };
}
