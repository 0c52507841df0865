// Account, usage, updates, automation on and off, and the agents as a whole.

import type { Agent, AutomationSchedule } from '../records/records.ts';
import { answers, answersBare } from './request.ts';
import type {
  AutomationOperation,
  RecurringInput,
  SavedWindow,
  ScheduleCatalog,
  TemporaryInput,
} from './schedules.ts';

export interface UpdateStatus {
  state: 'idle' | 'downloading' | 'ready' | 'waiting-idle' | 'error';
  version?: string;
  /** Downloaded so far, in percent. */
  pct?: number;
  message?: string;
}

export const shellRequests = {
  /** Answers when the browser shows the sign-in page; the outcome loads a page or sends `auth-error`. */
  'google-sign-in': answers<undefined>().as('googleSignIn'),
  logout: answers<undefined>().as('logout'),
  'track-event': answers<{ event: string; properties?: Record<string, unknown> }>().as('trackEvent'),
  /** What the user answers to `choose-save-path`; null when they cancel. An existing file must be named twice. */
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
  'get-automation-session-state': answersBare<
    undefined,
    { paused: boolean; running: boolean; queued: number }
  >({ paused: false, running: false, queued: 0 }).as('getAutomationSessionState'),
  'resume-automation-session': answers<undefined>().as('resumeAutomationSession'),
  'start-scheduler': answers<string>().as('startScheduler'),
  'start-automation-now': answers<string, { nextRunAt: number | null }>().as('startAutomationNow'),
  'save-recurring-automation': answers<
    { agentId: string; schedule: RecurringInput; expectedRevision?: number },
    { schedule: AutomationSchedule; catalog: ScheduleCatalog }
  >().as('saveRecurringAutomation'),
  'save-temporary-automation': answers<
    { agentId: string; schedule: TemporaryInput; scheduleId?: string; expectedRevision?: number },
    { schedule: SavedWindow; catalog: ScheduleCatalog }
  >().as('saveTemporaryAutomation'),
  'mutate-automation-schedule': answers<
    { agentId: string; scheduleId: string; action: 'pause' | 'resume' | 'cancel'; expectedRevision?: number },
    { catalog: ScheduleCatalog }
  >().as('mutateAutomationSchedule'),
  'apply-automation-changes': answers<
    { operations: AutomationOperation[] },
    { results: unknown[]; catalog: ScheduleCatalog },
    { catalog: ScheduleCatalog }
  >().as('applyAutomationChanges'),
  'wake-reset': answers<{ agentIds: string[]; runNow: boolean }>().as('wakeReset'),
  'duplicate-agent': answers<string, { agentId: string; agent: Agent }>().as('duplicateAgent'),
  'delete-agent': answers<string>().as('deleteAgent'),
};
