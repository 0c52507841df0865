// Handles "Run now": decides at once whether the agent can run, and otherwise says why not.

import { type Handler, RUNNABLE_PLATFORMS, runMode } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { type AgentModules, moduleFor } from './contract/module.ts';
import type { BusyReason, RunQueue } from './queue.ts';
import { REFUSALS, type RunRefusal } from './refusals.ts';

export interface Admission {
  modules: AgentModules;
  isPaused(): boolean;
  busyReason(agentId: string): BusyReason | undefined;
  enqueueAgentRun: RunQueue['enqueueAgentRun'];
}

/** There must be no `await` before the run is in the queue, so that two requests can never both start one. */
export function createRunNowHandler(host: Host, admission: Admission): Handler<'run-now'> {
  const refused = (reason: RunRefusal) => ({ ok: false, reason, error: REFUSALS[reason] }) as const;
  const blocked = (reason: RunRefusal) => ({ ...refused(reason), status: 'blocked' }) as const;

  return (payload, caller) => {
    const { agentId, waitUntilComplete } =
      typeof payload === 'object' && payload ? payload : { agentId: payload, waitUntilComplete: false };
    const agent = findAgent(host.store, agentId);
    if (!agent) return blocked('agent_not_found');
    if (agent.isDraft || agent.onboardingComplete !== true) return blocked('setup_incomplete');
    if (!RUNNABLE_PLATFORMS.has(agent.platform) || !moduleFor(admission.modules, agent.platform)) {
      return blocked('unsupported_platform');
    }

    const reason = admission.busyReason(agentId);
    if (reason) {
      const status = reason === 'running' ? 'already_running' : 'already_queued';
      return { ...refused(reason), status, deferred: true };
    }
    if (admission.isPaused()) return { ...blocked('session_automation_paused'), deferred: true };

    // A run that another program starts must not interrupt a user who is busy in the window.
    const askedAt = caller.via === 'app' ? Date.now() : undefined;
    const run = admission.enqueueAgentRun(agentId, { force: true, askedAt });
    if (waitUntilComplete === true) return run.then((result) => result ?? { ok: false });
    return { ok: true, status: 'accepted', queued: true, agentId, mode: runMode(agent) };
  };
}
