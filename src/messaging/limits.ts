// The daily limits for messages, and the texts about messages that have to wait for them.

import { loginPlatform } from '../browser/browser.ts';
import type { Messenger, SendLimit, SentNow } from '../engine/engine.ts';
import { dmSendCapFor, type Outreach, type StoredMessage } from '../outreach/outreach.ts';
import { type Agent, accountOf, MAX_MESSAGES_A_DAY } from '../shared/shared.ts';

type Counts = Pick<Outreach, 'accountBook' | 'countSentToday'>;

/**
 * Counts the messages of all agents on the account, as the site does. If the agent's settings name no
 * account, only its own.
 */
export function sentTodayBy(agent: Agent, { accountBook, countSentToday }: Counts): number {
  const site = loginPlatform(agent.platform);
  const account = accountOf(agent);
  return site && account.trim()
    ? accountBook.sentToday({ site, account }, 'message')
    : countSentToday(agent.id);
}

export interface Stop extends SendLimit {
  /** The end of the sentence about the waiting messages, such as "until tomorrow". */
  until: string;
}

/** Why the agent stops sending for now. */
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
    cap === MAX_MESSAGES_A_DAY
      ? `${MAX_MESSAGES_A_DAY}/day is the ceiling on every account, to keep yours out of spam filters.`
      : `That is your own setting; you can raise it up to ${MAX_MESSAGES_A_DAY}.`;
  return { reason: `Daily DM limit (${cap}) reached. ${why}`, until: ' for tomorrow' };
}
