// Saves when an agent runs, with a function to undo it.

import { answerTo, type LiveAgent } from '../../../shared/shared.ts';
import { hasPassed, PASSED } from '../automation/automation.ts';
import { refreshCalendar } from './feed.ts';
import { isUndone } from './toasts.ts';
import { view } from './view.ts';

/**
 * The agent's rule. The catalogue is preferred, since it is updated after every change and also contains a
 * rule for agents that run continuously.
 */
export function currentRule(agent: LiveAgent | undefined) {
  if (!agent) return null;
  return scheduleOf(agent.id)?.recurring ?? agent.automationSchedule ?? null;
}

const scheduleOf = (agentId: string) => view.catalog?.items.find((item) => item.agentId === agentId);

type Saved = { ok: true; undo(): unknown } | { ok: false; error?: string };
type Input<Method extends 'saveRecurringAutomation' | 'saveTemporaryAutomation'> = Parameters<
  (typeof tarvo)[Method]
>[0]['schedule'];

export async function saveWindow(
  { id: agentId }: LiveAgent,
  schedule: Input<'saveTemporaryAutomation'>,
): Promise<Saved> {
  if (hasPassed(schedule)) return { ok: false, error: PASSED };
  const answer = await answerTo(
    tarvo.saveTemporaryAutomation({ agentId, schedule: { ...schedule, enabled: true } }),
  );
  return answer.ok ? { ok: true, undo: () => cancel(agentId, answer.schedule) } : answer;
}

/** Saves a rule that replaces the agent's current one, or its continuous schedule. */
export async function saveRule(agent: LiveAgent, schedule: Input<'saveRecurringAutomation'>): Promise<Saved> {
  const { id: agentId } = agent;
  const before = currentRule(agent);
  const wasOn = scheduleOf(agentId)?.schedulerOn ?? agent.schedulerOn;
  const postFreqHrs = agent.preRateLimitFreqHrs || agent.postFreqHrs || 4;
  const expectedRevision = before?.type === 'recurring' ? before.revision : undefined;
  const answer = await answerTo(
    tarvo.saveRecurringAutomation({ agentId, schedule: { ...schedule, enabled: true }, expectedRevision }),
  );
  if (!answer.ok) return answer;
  const undo = async () => {
    if (before?.type === 'recurring') {
      const { frequencyMinutes, daysOfWeek, startTime, endTime, enabled } = before;
      const rule = { frequencyMinutes, daysOfWeek, startTime, endTime, enabled };
      const { revision } = answer.schedule;
      await isUndone(tarvo.saveRecurringAutomation({ agentId, schedule: rule, expectedRevision: revision }));
      if (!wasOn) await isUndone(tarvo.stopScheduler(agentId));
    } else {
      // If the agent was paused, it is paused again, so that its approved texts still wait until the user
      // starts it.
      if (agent.pausedAt) await isUndone(tarvo.stopScheduler(agentId));
      await cancel(agentId, answer.schedule);
      // Saving the rule has also changed the agent's own interval.
      await isUndone(tarvo.applyAgentPatch({ agentId, patch: { postFreqHrs } }));
      if (wasOn) await isUndone(tarvo.startScheduler(agentId));
    }
    await refreshCalendar();
  };
  return { ok: true, undo };
}

async function cancel(agentId: string, { id, revision }: { id: string; revision: number }): Promise<void> {
  const change = { agentId, scheduleId: id, action: 'cancel' as const, expectedRevision: revision };
  await isUndone(tarvo.mutateAutomationSchedule(change));
  await refreshCalendar();
}
