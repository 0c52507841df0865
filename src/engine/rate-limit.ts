// A site that asks an agent to slow down gets a day's rest and then half the runs, until the rest is over.

import type { Agent, Ms } from '../shared/shared.ts';
import { changeAgent, type Host } from '../store/store.ts';
import { createAlarms } from './alarm.ts';
import { type Automations, cadenceHours, recurringRule, withFrequency } from './automations/automations.ts';

export const REST_MS = 24 * 3600_000;
const SLOWEST_HOURS = 24;

export type RateLimits = ReturnType<typeof createRateLimits>;

export function createRateLimits(host: Host, automations: Pick<Automations, 'start' | 'stop' | 'live'>) {
  const ends = createAlarms();

  /** Begins the rest, or begins it anew. The cadence to return to is the one before the first limit. */
  function handleRateLimit(agentId: string): void {
    if (automations.live(agentId).schedulerOn) automations.stop(agentId, { persist: false });
    const until = Date.now() + REST_MS;
    const agent = changeAgent(host.store, agentId, (agent) => {
      const before = cadenceHours(agent);
      // A weekly agent stays weekly.
      const hours = Math.max(before, Math.min(before * 2, SLOWEST_HOURS));
      const recurring = recurringRule(agent);
      return {
        rateLimitedUntil: until,
        postFreqHrs: hours,
        preRateLimitFreqHrs: agent.preRateLimitFreqHrs || before,
        preRateLimitFreqMinutes: agent.preRateLimitFreqMinutes || recurring?.frequencyMinutes || null,
        ...(recurring && { automationSchedule: withFrequency(recurring, hours * 60) }),
      };
    });
    if (!agent) return;
    host.emit('rate-limited', {
      agentId,
      until,
      newFreqHrs: agent.postFreqHrs as number,
      restoresToFreqHrs: agent.preRateLimitFreqHrs as number,
    });
    // A run that the user asked for can meet a limit too: who was off stays off.
    if (agent.schedulerOn) automations.start(agentId, { clearHealth: false });
    resumeAt(agentId, until);
  }

  /** Ends the rest; gives the agent as it is now, or undefined when it is gone. */
  function clearRateLimit(agentId: string): Agent | undefined {
    const agent = changeAgent(host.store, agentId, (agent) => {
      const hours = agent.preRateLimitFreqHrs || agent.postFreqHrs;
      const minutes = agent.preRateLimitFreqMinutes || (hours && hours * 60);
      const recurring = recurringRule(agent);
      return {
        rateLimitedUntil: null,
        postFreqHrs: hours,
        ...(recurring && minutes && { automationSchedule: withFrequency(recurring, minutes) }),
        preRateLimitFreqHrs: undefined,
        preRateLimitFreqMinutes: undefined,
      };
    });
    if (agent) {
      host.emit('rate-limit-cleared', { agentId, restoredFreqHrs: cadenceHours(agent) });
    }
    return agent;
  }

  function resumeAt(agentId: string, until: Ms): void {
    ends.set(agentId, until, () => {
      if (clearRateLimit(agentId)?.schedulerOn) automations.start(agentId, { anew: true, runLate: true });
    });
  }

  return { handleRateLimit, clearRateLimit, resumeAt };
}
