// Runs that the user asks for, and what waits while a person holds the browser or writes in a text.

import type { RunMode } from '../records/records.ts';
import { id, type Need, record } from './needs.ts';
import { answers } from './request.ts';

export type RunNowPayload = string | { agentId: string; waitUntilComplete?: boolean };

/** A caller that waits gets `ok` at the end of the run and nothing else. */
export type RunAccepted =
  { status: 'accepted'; queued: true; agentId: string; mode: RunMode } | { status?: undefined };

export interface RunRefused {
  status: 'blocked' | 'already_running' | 'already_queued';
  /** The agent may be asked again later. */
  deferred: true;
  /** `agent_not_found`, `setup_incomplete`, `unsupported_platform`, or why the queue refuses. */
  reason: string;
}

const agentOrRecord: Need<RunNowPayload> = (payload, name) =>
  (typeof payload === 'string' ? id : record({ agentId: id }))(payload, name);

export const engineRequests = {
  'run-now': answers<RunNowPayload, RunAccepted, RunRefused>().needs(agentOrRecord).as('runNow'),
  /** A text that may leave by itself is kept back as long as it is open in an editor. */
  'set-text-open': answers<{ agentId: string; textId: string; isOpen: boolean }>().as('setTextOpen'),
  /** Refused without a text when no browser session was held. */
  'release-user-browser': answers<undefined>().as('releaseUserBrowser'),
};
