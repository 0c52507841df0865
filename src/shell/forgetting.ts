// Removes everything that belongs to a deleted agent.

import { tryOrLog } from '../shared/shared.ts';

interface Options {
  /** Services that store data for each agent. */
  keepers: { forgetAgent(agentId: string): unknown }[];
  /** Whether a run of the agent has not ended yet. */
  isBusy(agentId: string): boolean;
}

const LATER_MS = 5_000;

export function createForgetting({ keepers, isBusy }: Options): (agentId: string) => void {
  return function forget(agentId) {
    for (const keeper of keepers) tryOrLog('what a deleted agent left', () => keeper.forgetAgent(agentId));
    // A run that is just ending still stores its last results.
    if (isBusy(agentId)) setTimeout(forget, LATER_MS, agentId).unref();
  };
}
