// The onboarding's trial run shows the agent page while it works on it.

import type { Display } from './display.ts';
import type { UserBrowserSession, UserSessions } from './interactive-login.ts';

export interface TrialView {
  begin(): void;
  /** Ends whatever session a person holds. */
  end(): void;
  /** The page that showed it has gone. */
  forget(): void;
}

export function createTrialView(
  display: Display,
  showTaskWhile: (isVisible: () => boolean) => void,
  { beginUserBrowserSession, endUserBrowserSession }: UserSessions,
): TrialView {
  let current: UserBrowserSession | null = null;

  const forget = () => {
    current = null;
    showTaskWhile(() => false);
    display.holdBack(false);
  };
  return {
    begin() {
      const session = beginUserBrowserSession({ label: 'Trial run' });
      current = session;
      // Until its turn comes another agent may be at work on the page: what the trial begins by then has a hidden one.
      display.holdBack(true);
      session.ready.then(() => {
        if (current !== session) return;
        // A session can end before the trial does: the page then belongs to the next run. While automation is
        // paused there is none.
        const isOurs = () => !session.done || session.refused === true;
        showTaskWhile(() => {
          if (!isOurs()) return false;
          // Only now: until the trial works on it, what others did there would pass for its work.
          display.display('agent');
          display.holdBack(false);
          return true;
        });
      });
    },
    end() {
      forget();
      endUserBrowserSession('trial-ended');
    },
    forget,
  };
}
