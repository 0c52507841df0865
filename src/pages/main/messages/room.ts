// Calculates how many approved messages can be sent today, if not all. Pure functions.

import { accountOf, type LiveAgent, normHandle, type OutreachStats } from '../../../shared/shared.ts';

export interface Sender {
  agent: LiveAgent;
  standing?: Partial<OutreachStats>;
  messages: number;
  /** The number of invitations among them. */
  invitations: number;
}

/** Agents on the same account share its daily limit. On LinkedIn, each agent has its own limits. */
export function roomToday(senders: Sender[]): number {
  const accounts = Map.groupBy(senders, ({ agent }) => {
    const account = agent.platform === 'linkedin-outreach' ? '' : normHandle(accountOf(agent));
    return account ? `${agent.platform} ${account}` : agent.id;
  });
  return [...accounts.values()].reduce((sum, sharing) => {
    const together = sharing.reduce((all, sender) => all + roomOf(sender), 0);
    const max = Math.max(...sharing.map(({ standing }) => standing?.remainingSends ?? Infinity));
    return sum + Math.max(0, Math.min(together, max));
  }, 0);
}

function roomOf({ standing, messages, invitations }: Sender): number {
  const { remainingSends: left = Infinity, linkedinSafety: safety } = standing ?? {};
  if (!safety) return Math.min(messages, left);
  const { caps, invitationsToday, accountInvitationsToday, invitationSessionCap, messageSessionCap } = safety;
  const invited = Math.min(
    invitations,
    caps.invitations - invitationsToday,
    caps.inviteCeiling - accountInvitationsToday,
    invitationSessionCap,
  );
  return Math.min(messages - invitations + Math.max(0, invited), left, messageSessionCap);
}
