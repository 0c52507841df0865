// Converts sent messages and e-mails to actions. Agents that write to people only log their drafts, so what
// was sent is read from the messages' databases.

import { type SentMessage, shownHandle } from '../../outreach/outreach.ts';
import {
  type ActivityInput,
  type Agent,
  normalizeRecipient,
  platformChannel,
  platformFacts,
} from '../../shared/shared.ts';

/** A sent e-mail with its recipient. */
export interface SentEmail {
  id: string;
  agent_id: string;
  subject: string | null;
  body_text: string | null;
  sent_at: string;
  /** Above 0 for a follow-up. */
  sequence_step: number;
  /** Null if the campaign was deleted. The person is then only counted. */
  email: string | null;
  prospect_id: string;
  name: string | null;
  source_url: string | null;
}

const OTHER_TYPES = new Set(['connection_request', 'dm_reply']);

export type Agents = ReadonlyMap<string, Pick<Agent, 'platform' | 'personaName'>>;

/** True for agents whose state contains drafts instead of sent messages. */
export function usesDurableOutreachHistory({ platform }: Pick<Agent, 'platform'>): boolean {
  return platformFacts(platform)?.purpose === 'message';
}

export function outreachAnalyticsRow(message: SentMessage, agents: Agents): ActivityInput {
  const agent = agents.get(message.agent_id);
  const sendsMessages = agent && agent.platform !== 'email-outreach' && usesDurableOutreachHistory(agent);
  const platform = (sendsMessages && agent.platform) || message.platform || 'twitter-dm';
  const channel = platformChannel(platform);
  const recipient = publicOutreachRecipient(platform, message.handle);
  return {
    dedupKey: `outreach:${message.id}`,
    sourceId: String(message.id),
    agentId: message.agent_id,
    agentName: agent?.personaName || 'Agent',
    platform,
    channel,
    method: 'dm',
    type: OTHER_TYPES.has(message.action_type) ? message.action_type : 'direct_message',
    recipient,
    recipientKey: normalizeRecipient(channel, recipient),
    content: message.final_sent_text || message.draft || '',
    targetUrl: message.source_url || message.profile_url || '',
    postUrl: message.conversation_url || '',
    status: 'sent',
    ts: Date.parse(message.sent_at),
  };
}

export function emailAnalyticsRow(email: SentEmail, agents: Agents): ActivityInput {
  return {
    dedupKey: `email:${email.id}`,
    sourceId: email.id,
    agentId: email.agent_id,
    agentName: agents.get(email.agent_id)?.personaName || 'Agent',
    platform: 'email-outreach',
    channel: 'email',
    method: 'email',
    type: email.sequence_step > 0 ? 'follow_up_email' : 'email',
    recipient: email.email || email.name || '',
    recipientKey: normalizeRecipient('email', email.email) || email.prospect_id,
    subject: email.subject || '',
    content: email.body_text || '',
    targetUrl: email.source_url || '',
    status: 'sent',
    ts: Date.parse(email.sent_at),
  };
}

/** The person's public name, from the key under which their messages are stored. */
function publicOutreachRecipient(platform: string, handle: string): string {
  const key = handle.replace(/^(linkedin|instagram):/i, (prefix) => prefix.toLowerCase());
  return shownHandle(key, platform);
}
