// Account, usage and updates, and opening the pages of the window.

import { answers, answersBare } from './request.ts';

export interface UpdateStatus {
  state: 'idle' | 'downloading' | 'ready' | 'waiting-idle' | 'error';
  version?: string;
  message?: string;
}

/** Something that the user has to know about their data. */
export interface Warning {
  id: number;
  text: string;
}

export const shellRequests = {
  /** Warnings that the user has not dismissed, oldest first. */
  'get-warnings': answersBare<undefined, Warning[]>([]).as('getWarnings'),
  'dismiss-warning': answers<number>().as('dismissWarning'),
  /** Answers when the browser shows the sign-in page. The result is a new page, or the event `auth-error`. */
  'google-sign-in': answers<undefined>().as('googleSignIn'),
  logout: answers<undefined>().as('logout'),
  'track-event': answers<{ event: string; properties?: Record<string, unknown> }>().as('trackEvent'),
  /**
   * The answer to `choose-save-path`; null when the user cancels. To replace an existing file, it must be
   * confirmed with `replace`.
   */
  'answer-save-path': answers<{ path: string | null; replace?: boolean }, unknown, { reason: 'exists' }>().as(
    'answerSavePath',
  ),
  'get-terms-acceptance': answers<undefined, { accepted: boolean; currentVersion: string }>().as(
    'getTermsAcceptance',
  ),
  'accept-terms': answers<
    { termsVersion: string; agentId: string; platform: string },
    unknown,
    { currentVersion: string }
  >().as('acceptTerms'),
  'submit-feedback': answers<{ rating: number | null; message: string }>().as('submitFeedback'),
  'get-update-status': answersBare<undefined, UpdateStatus>({ state: 'idle' }).as('getUpdateStatus'),
  'install-update-now': answers<undefined, { deferred?: boolean }, { reason: 'not-ready' }>().as(
    'installUpdateNow',
  ),
  'open-dashboard': answers<string | undefined>().as('openDashboard'),
  /** Without an agent, this opens the e-mail workspace. */
  'open-dashboard-outreach': answers<string>().as('openDashboardOutreach'),
  'open-dashboard-actions': answers<string>().as('openDashboardActions'),
  'open-onboarding': answers<string | undefined>().as('openOnboarding'),
  'add-agent': answers<undefined>().as('addAgent'),
  'mark-intro-seen': answers<undefined>().as('markIntroSeen'),
  'mark-source-asked': answers<string>().as('markSourceAsked'),
  'open-data-dir': answers<undefined>().as('openDataDir'),
  'open-url': answers<string>().as('openUrl'),
  'clear-log-history': answers<undefined>().as('clearLogHistory'),
};
