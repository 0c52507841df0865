// Runs that the user starts, and what has to wait while the user uses the browser or edits a text.

import type { RunMode } from '../records/records.ts';
import { id, type Need, record } from './needs.ts';
import { answers } from './request.ts';

export type RunNowPayload = string | { agentId: string; waitUntilComplete?: boolean };

/** With `wait`, the answer comes at the end of the run and contains only `ok`. */
export type RunAccepted =
  { status: 'accepted'; queued: true; agentId: string; mode: RunMode } | { status?: undefined };

export interface RunRefused {
  status: 'blocked' | 'already_running' | 'already_queued';
  /** The caller may ask again later. */
  deferred: true;
  /** `agent_not_found`, `setup_incomplete`, `unsupported_platform`, or the queue's reason for refusing. */
  reason: string;
}

const agentOrRecord: Need<RunNowPayload> = (payload, name) =>
  (typeof payload === 'string' ? id : record({ agentId: id }))(payload, name);

export const engineRequests = {
  'run-now': answers<RunNowPayload, RunAccepted, RunRefused>().needs(agentOrRecord).as('runNow'),
  /** While a text is open in an editor, it is not sent automatically. */
  'set-text-open': answers<{ agentId: string; textId: string; isOpen: boolean }>().as('setTextOpen'),
  /** Refused without a message when the user was not using the browser. */
  'release-user-browser': answers<undefined>().as('releaseUserBrowser'),
};
