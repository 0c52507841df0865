// What agents that write to people did: messages sent, and the runs that drafted them. Their own logs start
// again every day, so this is read from the stored messages.

import type { MessageActivity, Outreach } from '../../outreach/outreach.ts';
import { type Agent, type CalendarEvent, MINUTE, type PlatformKey, tryOrLog } from '../../shared/shared.ts';
import type { ScheduledEmail } from './emails.ts';
import { isIn, nameOf, type Span } from './span.ts';

/** A message as both stores return it. */
export interface CalendarMessage
  extends Pick<
    MessageActivity,
    'handle' | 'displayName' | 'score' | 'draft' | 'finalSentText' | 'createdAt' | 'sentAt'
  > {
  id: number | string;
  status: string;
  actionType?: string;
  subject?: string;
  profileUrl?: string | null;
  conversationUrl?: string | null;
  sourceUrl?: string | null;
  reasoning?: string | null;
}

/** What the e-mail outreach tells the calendar. */
export interface EmailCalendar {
  listActivity(agentId: string, from: string, to: string): CalendarMessage[];
  /** Approved e-mails that are planned for this time. */
  listScheduled(agentId: string, span: Span): ScheduledEmail[];
}

/** Drafts written within this time belong to one run. */
const RUN_CLUSTER_MS = 15 * MINUTE;
/**
 * Reads a bit more before and after the requested span: a run that continues over midnight belongs to the day
 * on which it began.
 */
const AROUND_MS = 4 * RUN_CLUSTER_MS;
const YEAR = 365 * 24 * 3_600_000;

const LABELS: Partial<Record<PlatformKey, string>> = {
  'twitter-dm': 'Twitter DM',
  'instagram-dm': 'Instagram DM',
  'reddit-dm': 'Reddit DM',
  'linkedin-outreach': 'LinkedIn',
  'email-outreach': 'Email',
};

/** Never fails. If an agent's messages cannot be read, it has no events. */
export function outreachEvents(
  agent: Agent,
  span: Span,
  { outreach, emails }: { outreach: Pick<Outreach, 'listActivity'>; emails?: EmailCalendar },
): CalendarEvent[] {
  const source = agent.platform === 'email-outreach' ? emails : outreach;
  const read = (): CalendarMessage[] | undefined => {
    const from = new Date(Math.max(span.from - AROUND_MS, 0)).toISOString();
    const to = new Date(Math.min(span.to + AROUND_MS, Date.now() + YEAR)).toISOString();
    return source?.listActivity(agent.id, from, to);
  };
  const messages = tryOrLog('messages of the calendar', read) ?? [];
  const sent = messages.filter(({ sentAt }) => isIn(span, Date.parse(sentAt ?? '')));
  const runs = clusterRuns(messages).filter(([first]) => isIn(span, Date.parse(first.createdAt)));
  return [
    ...sent.map((message) => sentEvent(agent, message)),
    ...runs.map((messages) => runEvent(agent, messages)),
  ];
}

/** Groups messages into runs by the time since the first one of a run, not since the one before. */
function clusterRuns<Message extends { createdAt: string }>(
  messages: Message[],
  longest = RUN_CLUSTER_MS,
): Message[][] {
  const runs: Message[][] = [];
  for (const message of messages) {
    const at = Date.parse(message.createdAt);
    if (Number.isNaN(at)) continue;
    const run = runs.at(-1);
    if (run && at - Date.parse(run[0].createdAt) <= longest) run.push(message);
    else runs.push([message]);
  }
  return runs;
}

function sentTitle(message: CalendarMessage, platform: PlatformKey): string {
  const who = message.displayName || message.handle || 'prospect';
  if (platform === 'email-outreach') return `Emailed ${who}`;
  if (platform !== 'linkedin-outreach') return `DM'd ${message.handle || who}`;
  return message.actionType === 'connection_request' ? `Invited ${who}` : `Messaged ${who}`;
}

function sentEvent(agent: Agent, message: CalendarMessage): CalendarEvent {
  const { platform } = agent;
  const { id: messageId, handle, displayName, score = null, draft, finalSentText, sentAt } = message;
  const { subject, profileUrl, conversationUrl, sourceUrl, reasoning, actionType } = message;
  return {
    id: `outreach-sent-${platform}-${messageId}`,
    kind: 'outreach-sent',
    status: 'completed',
    agentId: agent.id,
    agentName: nameOf(agent),
    platform,
    ts: Date.parse(sentAt ?? ''),
    title: sentTitle(message, platform),
    content: finalSentText || draft || '',
    context: {
      messageId,
      handle,
      displayName,
      score,
      subject: subject ?? '',
      profileUrl: profileUrl ?? '',
      conversationUrl: conversationUrl ?? '',
      sourceUrl: sourceUrl ?? '',
      reasoning: reasoning ?? '',
      actionType: actionType ?? '',
    },
  };
}

function runEvent(agent: Agent, messages: CalendarMessage[]): CalendarEvent {
  const ts = Date.parse(messages[0].createdAt);
  return {
    id: `outreach-run-${agent.id}-${ts}`,
    kind: 'outreach-run',
    status: 'completed',
    content: '',
    ts,
    agentId: agent.id,
    agentName: nameOf(agent),
    platform: agent.platform,
    title: `${LABELS[agent.platform] ?? agent.platform} run`,
    context: {
      drafted: messages.length,
      sent: messages.filter(({ sentAt }) => sentAt).length,
      recipients: messages.map(({ id: messageId, handle, displayName, status, score = null }) => ({
        messageId,
        handle,
        displayName,
        status,
        score,
      })),
    },
  };
}
