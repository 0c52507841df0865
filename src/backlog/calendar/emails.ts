// E-mails that were approved for a certain time, as the calendar shows them.

import type { Agent, CalendarEvent } from '../../shared/shared.ts';
import { nameOf } from './span.ts';

/** A planned e-mail as its store returns it. */
export interface ScheduledEmail {
  id: string;
  campaign_id: string | null;
  subject: string;
  body_text: string;
  scheduled_at: string;
  error: string | null;
  email: string | null;
  prospect_name: string | null;
  company: string | null;
}

export function scheduledEmail(agent: Agent, message: ScheduledEmail): CalendarEvent {
  const {
    id,
    campaign_id: campaignId,
    subject,
    body_text: content,
    scheduled_at: at,
    error,
    email,
    prospect_name: toName,
    company,
  } = message;
  return {
    id: `sched-email-${id}`,
    kind: 'scheduled-email',
    status: 'scheduled',
    agentId: agent.id,
    agentName: nameOf(agent),
    platform: 'email-outreach',
    ts: Date.parse(at),
    title: `Email to ${toName || email || 'prospect'}`,
    content,
    context: { messageId: id, campaignId, subject, toEmail: email ?? '', toName, company, error },
  };
}
