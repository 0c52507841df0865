// How many messages an account may send in a day, and what becomes of those that must wait.

import { loginPlatform } from '../browser/browser.ts';
import type { Messenger, SendLimit, SentNow } from '../engine/engine.ts';
import { dmSendCapFor, type Outreach, type StoredMessage } from '../outreach/outreach.ts';
import { type Agent, accountOf, MOST_MESSAGES_A_DAY } from '../shared/shared.ts';

type Counts = Pick<Outreach, 'accountBook' | 'countSentToday'>;

/** Counts all agents of the account, as the site does; only this agent if its settings name no account. */
export function sentTodayBy(agent: Agent, { accountBook, countSentToday }: Counts): number {
  const site = loginPlatform(agent.platform);
  const account = accountOf(agent);
  return site && account.trim()
    ? accountBook.sentToday({ site, account }, 'message')
    : countSentToday(agent.id);
}

export interface Stop extends SendLimit {
  /** Ends the sentence that says what happens to the waiting messages. */
  until: string;
}

/** Why the agent sends no more for now. */
export function stopFor(
  { agent, message, messenger }: { agent: Agent; message: StoredMessage; messenger: Messenger },
  sent: SentNow,
  outreach: Counts,
): Stop | undefined {
  if (messenger.limit) {
    const limit = messenger.limit(agent, message, sent);
    return limit && { ...limit, until: '' };
  }
  const cap = dmSendCapFor(agent);
  if (sentTodayBy(agent, outreach) < cap) return undefined;
  const why =
    cap === MOST_MESSAGES_A_DAY
      ? `${MOST_MESSAGES_A_DAY}/day is the ceiling on every account, to keep yours out of spam filters.`
      : `That is your own setting; you can raise it up to ${MOST_MESSAGES_A_DAY}.`;
  return { reason: `Daily DM limit (${cap}) reached. ${why}`, until: ' for tomorrow' };
}
