// How many messages an agent may send in a day, and what becomes of those that must wait.

import type { Messenger, SendLimit, SentNow } from '../engine/engine.ts';
import { DM_SEND_DAILY_CAP, dmSendCapFor, type Outreach, type StoredMessage } from '../outreach/outreach.ts';
import type { Agent } from '../shared/shared.ts';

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
