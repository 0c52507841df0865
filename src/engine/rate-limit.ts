// If a site limits an account, the account rests for a day: none of its agents runs automatically, and their
// cards show half the pace until then. The account's book stores the end of the rest; agents only follow it.

import { loginPlatform } from '../browser/browser.ts';
import { type AccountBook, AUTO_SENDING_PAUSE_MS } from '../outreach/outreach.ts';
import { type Agent, accountOf, type Ms } from '../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../store/store.ts';
import { createAlarms } from './alarm.ts';
import { type Automations, cadenceHours, recurringRule, withFrequency } from './automations/automations.ts';

const SLOWEST_HOURS = 24;

export type RateLimits = ReturnType<typeof createRateLimits>;

export function createRateLimits(
  host: Host,
  automations: Pick<Automations, 'start' | 'stop' | 'live'>,
  book: Pick<AccountBook, 'recordSiteLimit' | 'pauseAutoSending' | 'restOf' | 'isAutoSendingPaused'>,
) {
  const ends = createAlarms();

  const restOf = (agent: Agent): Ms => {
    const site = loginPlatform(agent.platform);
    return (site && book.restOf(site, accountOf(agent), ['calm'])?.until) || 0;
  };

  /** Starts the account's rest, or extends it. */
  function handleRateLimit(agentId: string): void {
    const agent = findAgent(host.store, agentId);
    const site = agent && loginPlatform(agent.platform);
    if (site) {
      const account = { site, account: accountOf(agent) };
      book.recordSiteLimit(account);
      book.pauseAutoSending(account);
    } else slowDown(agentId, Date.now() + AUTO_SENDING_PAUSE_MS);
    followAccounts();
  }

  /** Updates the rest of all agents to that of their current account, which the user may have changed. */
  function followAccounts(): void {
    if (!book.isAutoSendingPaused()) return;
    for (const agent of host.store.loadAgents()) {
      if (!loginPlatform(agent.platform)) continue;
      const until = restOf(agent);
      if (until === (agent.rateLimitedUntil ?? 0)) continue;
      if (until > 0) slowDown(agent.id, until);
      else endRest(agent.id);
    }
  }

  /** For a rest that an earlier version stored on the agent instead of the account. */
  function adoptRest(agent: Agent, until: Ms): void {
    const site = loginPlatform(agent.platform);
    if (site && restOf(agent) === 0) book.pauseAutoSending({ site, account: accountOf(agent) }, until);
    resumeAt(agent.id, until);
  }

  /** Remembers the pace from before the first limit, to restore it later. */
  function slowDown(agentId: string, until: Ms): void {
    if (automations.live(agentId).schedulerOn) automations.stop(agentId, { persist: false });
    const agent = changeAgent(host.store, agentId, (agent) => {
      const before = cadenceHours(agent);
      // Does not slow down a weekly agent further.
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
    // The run may have been started by the user. An agent that was switched off stays off.
    if (agent.schedulerOn) automations.start(agentId, { clearHealth: false });
    resumeAt(agentId, until);
  }

  /** Ends the rest. Returns the updated agent, or undefined when it was deleted. */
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

  function endRest(agentId: string): void {
    ends.cancel(agentId);
    if (clearRateLimit(agentId)?.schedulerOn) automations.start(agentId, { anew: true, runLate: true });
  }

  const resumeAt = (agentId: string, until: Ms) => ends.set(agentId, until, () => endRest(agentId));

  return { handleRateLimit, clearRateLimit, followAccounts, adoptRest };
}
