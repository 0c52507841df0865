// An agent's numbers for today: drafted and sent messages, remaining limits, and what the LinkedIn account
// has used up. Also handles its Stop button.

import type { Engine } from '../engine/engine.ts';
import { dmSendCapFor, type Outreach } from '../outreach/outreach.ts';
import { type Agent, type Handlers, orRefusal } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { sentTodayBy } from './limits.ts';

/**
 * Answers two requests about an agent: its figures for the day, and stopping its run. The figures
 * start from the stored counts, and whether the agent is on LinkedIn then decides which limits,
 * goal and extra fields are used. Stopping goes through the engine, and its answer is passed on to
 * listeners.
 */
export interface StandingServices {
  outreach: Outreach;
  engine: Pick<Engine, 'stopRun'>;
}

export function createStanding(host: Host, { outreach, engine }: StandingServices): Handlers {
  const { linkedinSafety } = outreach;
  // Undefined for an unknown agent as well as for one on another platform, so callers must tell
  // these apart themselves.
  const onLinkedIn = (agentId: string): Agent | undefined => {
    const agent = findAgent(host.store, agentId);
    return agent?.platform === 'linkedin-outreach' ? agent : undefined;
  };

  return {
    'outreach-stats': orRefusal(({ agentId }) => {
      const agent = findAgent(host.store, agentId);
      const counts = outreach.stats(agentId);
      const writer = onLinkedIn(agentId);
      const safety = writer ? linkedinSafety.status(writer) : null;
      // On LinkedIn, each agent has its own limits. The numbers of the whole account are in `linkedinSafety`.
      const sentToday = agent && !writer ? sentTodayBy(agent, outreach) : counts.sentToday;
      // Null only when the agent is unknown, and `remainingSends` is then left out. Elsewhere it
      // cannot go below zero: a cap of 20 with 23 sent gives 0.
      const sendCap = safety ? safety.caps.total : agent ? dmSendCapFor(agent) : null;
      // `sentToday` must follow the spread counts to replace theirs. A goal of 0 or none becomes
      // 10.
      return {
        ok: true,
        ...counts,
        sentToday,
        goal: (writer ? writer.dailyOutreachGoal : agent?.dailyProspectGoal) || 10,
        sendCap,
        ...(sendCap !== null && { remainingSends: safety?.sendsLeft ?? Math.max(0, sendCap - sentToday) }),
        linkedinSafety: safety,
        ...(writer && { candidatePool: outreach.linkedinCandidateStats(agentId) }),
      };
    }),

    'stop-agent-run'({ agentId }) {
      const { wasRunning } = engine.stopRun(agentId);
      // A stopped run still finishes its current person, so it is reported as both stopping and
      // running. If nothing ran, both are false.
      host.emit('agent-status', { agentId, stopping: wasRunning, running: wasRunning });
      const msg = 'Stop requested — finishing the current person, then stopping.';
      host.sendLog({ level: 'info', msg, agentId });
      host.trackEvent('dm_stop_clicked', { agent_id: agentId, was_running: wasRunning });
      return { ok: true, wasRunning };
    },
  };
}
