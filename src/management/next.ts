// One sentence for each answer that tells a program what will happen next, and when. Programs see neither the
// calendar nor the agent's card.

import { isTooLate, timeWithRoom } from '../backlog/backlog.ts';
import { type Agent, MINUTE, type Ms, type ScheduledItem } from '../shared/shared.ts';
import { findAgent, type Store } from '../store/store.ts';
import type { ManagementServices, RouteAnswer } from './route.ts';

export function createNext(store: Pick<Store, 'loadAgents'>, { engine }: Pick<ManagementServices, 'engine'>) {
  return {
    afterRun(agentId: string): string {
      const agent = findAgent(store, agentId);
      const { note } = agent ? engine.runStateOf(agent) : { note: 'This agent is gone.' };
      return `${note} "run" in GET /v1/agents/${agentId} tells how far it is and what came of it.`;
    },

    /** `planned`: the times of the runs that the calendar holds. */
    afterScheduler(agent: Agent, planned: Ms[]): string {
      const { schedulerOn, pausedAt, nextRunAt } = agent;
      const runs = planned.length > 0 && `runs at the times planned in the calendar: ${someOf(planned)}`;
      if (!schedulerOn) {
        const approved = pausedAt ? WAITS_FOR_START : 'goes out at its time all the same';
        const off = runs ? `only ${runs}. The user can cancel these there` : 'does not run by itself';
        return `The agent ${off}. What was approved ${approved}.`;
      }
      const at = nextRunAt ? `, next at ${isoDate(nextRunAt)}` : '';
      // What keeps all agents still, such as the user's pause.
      const reason = engine.blockReasonAt(agent, { type: 'post', scheduledAt: nextRunAt ?? Date.now() });
      return [`The agent runs by itself${at}.`, runs && `It also ${runs}.`, reason].filter(Boolean).join(' ');
    },

    /** What happens to one of the agent's planned public texts. */
    atItsTime(agentId: string, item: ScheduledItem, planned: readonly ScheduledItem[]): string {
      if (item.awaitsApproval) return 'It stays here until the user approves it in Tarvo AI.';
      const agent = findAgent(store, agentId);
      const reason = agent && engine.blockReasonAt(agent, item);
      if (reason) return reason;
      if (isTooLate(item, Date.now())) return TOO_LATE;
      const cap = agent && engine.dailyCapFor(agent, item);
      const at = timeWithRoom(item, planned, { now: Date.now(), cap });
      const full =
        at > item.scheduledAt ? `The limit of that day (${cap?.limit} ${cap?.label}) is reached. ` : '';
      return full + leaves('published', at);
    },

    /** `heldBack` is the reason why the e-mail could not be sent at the moment. */
    emailAtItsTime: ({ scheduledAt, heldBack }: { scheduledAt: string; heldBack?: string }): string =>
      heldBack ?? leaves('sent', Date.parse(scheduledAt)),

    /**
     * `waits` and `reason` are the names of the message's fields that show that it is waiting, or why it was
     * not sent.
     */
    afterSend: (queue: string, { waits, reason }: { waits: string; reason: string }): string =>
      `They are sent one after the other, with a pause between them. GET ${queue} tells what became of each: "status" is "sent", "${waits}" is set while it waits for its turn, or "${reason}" says why it stays here.`,

    moreEmails: (queue: string, shown: number, total: number): string =>
      `These are the newest ${shown} of ${total} e-mails that can still be sent. GET ${queue}?limit=${total + MORE} answers with all of them, and with the latest that were sent.`,

    afterApproval: (queue: string): string =>
      `Nothing is sent by approving. POST ${queue}/send sends the ones that you name.`,
  };
}

/** Adds the sentence to an answer, except to a refusal. */
export async function withNext<Answer extends { ok: boolean }>(
  asked: Promise<Answer>,
  next: (answer: Extract<Answer, { ok: true }>) => string,
): Promise<RouteAnswer> {
  const answer = await asked;
  return answer.ok ? { ...answer, next: next(answer as Extract<Answer, { ok: true }>) } : answer;
}

/** The times at which an agent runs once, as planned in the calendar. */
export const plannedRuns = (store: Pick<Store, 'loadScheduledRuns'>, agentId: string): Ms[] =>
  (store.loadScheduledRuns()[agentId] ?? [])
    .filter(({ status }) => status === 'scheduled')
    .map(({ runAt }) => runAt)
    .sort((one, other) => one - other);

const WAITS_FOR_START =
  'waits until it is started again; if that is more than 3 hours after its time, the user is asked first';
const TOO_LATE =
  'That time is long past, so it is not published any more. Reschedule it to a time that is still to come.';
const MORE = 100;

const isoDate = (at: Ms) => new Date(at).toISOString();

/** The first of many times. */
function someOf(times: Ms[], shown = 10): string {
  const others = times.length - shown;
  return times.slice(0, shown).map(isoDate).join(', ') + (others > 0 ? ` and ${others} more` : '');
}

function leaves(how: string, at: Ms): string {
  if (at <= Date.now() + MINUTE)
    return `It is ${how} now, or as soon as the agents have ended what they are at.`;
  return `It is ${how} at ${isoDate(at)} unless it is cancelled before.`;
}
