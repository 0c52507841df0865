// How many messages an agent may send in a day, and what becomes of those that must wait.

import type { Messenger, SendLimit, SentNow } from '../engine/engine.ts';
import type { Outreach, StoredMessage } from '../outreach/outreach.ts';
import type { Agent } from '../shared/shared.ts';

/** For every account, whatever its user wishes. */
export const DM_SEND_DAILY_CAP = 25;

export function dmSendCapFor({ dailyProspectGoal }: Pick<Agent, 'dailyProspectGoal'>): number {
  const wish = Number(dailyProspectGoal);
  return wish > 0 ? Math.min(wish, DM_SEND_DAILY_CAP) : DM_SEND_DAILY_CAP;
}

export function sentTodayBy(
  agent: Agent,
  messenger: Pick<Messenger, 'sentToday'> | undefined,
  outreach: Pick<Outreach, 'countSentToday'>,
): number {
  return messenger?.sentToday?.(agent) ?? outreach.countSentToday(agent.id);
}

export interface Stop extends SendLimit {
  /** Ends the sentence on what becomes of the messages. */
  until: string;
}

/** Why the agent sends no more for now. */
export function stopFor(
  { agent, message, messenger }: { agent: Agent; message: StoredMessage; messenger: Messenger },
  sent: SentNow,
  outreach: Pick<Outreach, 'countSentToday'>,
): Stop | undefined {
  if (messenger.limit) {
    const limit = messenger.limit(agent, message, sent);
    return limit && { ...limit, until: '' };
  }
  const cap = dmSendCapFor(agent);
  if (sentTodayBy(agent, messenger, outreach) < cap) return undefined;
  const why =
    cap === DM_SEND_DAILY_CAP
      ? '25/day is the ceiling on every account, to keep yours out of spam filters.'
      : 'That is your own setting; you can raise it up to 25.';
  return { reason: `Daily DM limit (${cap}) reached. ${why}`, until: ' for tomorrow' };
}
