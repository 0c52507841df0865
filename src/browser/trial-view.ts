// The onboarding's trial run shows the agent page while it works on it.

import type { Display } from './display.ts';
import type { UserBrowserSession, UserSessions } from './interactive-login.ts';

export interface TrialView {
  begin(): void;
  /** Ends the session that the user holds, but only once the trial's work on the page is over. */
  end(): void;
  /** The page that showed the trial has gone. */
  forget(): void;
  /** Runs a trial's work on a page. `isLeft` tells that nobody waits for it any more. */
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
  const underWay = new Set<Promise<unknown>>();
  const workIsOver = () => Promise.allSettled(underWay);

  const forget = () => {
    current = null;
    timesLeft++;
    showTaskWhile(() => false);
    display.holdBack(false);
  };
  const takeTurn = () => {
    // A user who comes back while the work that they left still ends has kept the turn.
    const session = held && !held.done ? held : beginUserBrowserSession({ label: 'Trial run' });
    current = held = session;
    session.ready.then(() => {
      if (current !== session) return;
      // A session can end before the trial does: the page then belongs to the next run. While automation is
      // paused there is no next run.
      hasPage = () => !session.done || session.refused === true;
      showTaskWhile(() => {
        if (!hasPage()) return false;
        // Shown only once the trial works on the page: earlier work there is by others.
        display.display('agent');
        display.holdBack(false);
        return true;
      });
    });
  };
  return {
    begin() {
      // Until the trial's turn comes, others may be at work on the page, and the trial works on hidden ones.
      display.holdBack(true);
      const before = timesLeft;
      timesBegun++;
      // An earlier trial gives its turn back only when its work has ended.
      if (underWay.size === 0) takeTurn();
      else workIsOver().then(() => timesLeft === before && takeTurn());
    },
    end() {
      forget();
      const session = held;
      const before = timesBegun;
      if (underWay.size === 0) {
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
      underWay.add(running);
      try {
        return await running;
      } finally {
        underWay.delete(running);
        // The user may use the page until the trial's next step.
        if (underWay.size === 0 && hasPage()) restAgentPage();
      }
    },
  };
}
