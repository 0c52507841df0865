// Why an agent does not run when somebody asks for it, in a sentence for the user.

import type { BusyReason } from './queue.ts';

export type RunRefusal =
  BusyReason | 'session_automation_paused' | 'agent_not_found' | 'setup_incomplete' | 'unsupported_platform';

export const REFUSALS: Record<RunRefusal, string> = {
  running: 'This agent is running already.',
  queued: 'This agent is waiting for its turn already.',
  session_automation_paused: 'Runs are paused for this session. Resume automatic runs first.',
  agent_not_found: 'This agent is gone.',
  setup_incomplete: 'This agent is not set up yet.',
  unsupported_platform: 'This version of Tarvo AI cannot run agents of this kind.',
};
