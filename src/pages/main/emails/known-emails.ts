// What the Outreach tab knows: the agent and the campaign that it shows, their e-mails, and how they stand.

import {
  answerTo,
  type CampaignOverview,
  type EmailQueueItem,
  type EmailStats,
  type SequenceOverview,
} from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { primeLearningMode } from '../learnings/learnings.ts';
import { state } from '../state.ts';
import type { EmailFilter } from './order.ts';

type Standing = 'not yet' | 'failed' | 'known';

export const book = {
  /** Whose campaigns and e-mails are shown. */
  agentId: null as string | null,
  /** The open campaign; null: all of them. */
  campaignId: null as string | null,
  campaigns: [] as CampaignOverview[],
  campaignsStanding: 'not yet' as Standing,
  /** Of all campaigns, newest first. */
  emails: new Map<string, EmailQueueItem>(),
  stats: null as EmailStats | null,
  sequence: null as SequenceOverview | null,
  filter: 'all' as EmailFilter,
  /** Whether the e-mails were read, at least once. */
  standing: 'not yet' as Standing,
  /** So many are read; the user may ask for more. */
  limit: 200,
};

/** The business profile is the first of them. */
export function emailAgents() {
  return [...state.agentsMap.values()].filter(({ platform }) => platform === 'email-outreach');
}

export function selectedEmailCampaign(): CampaignOverview | undefined {
  return book.campaigns.find(({ id }) => id === book.campaignId);
}

/** Those of a list are known. */
export function looksForPeople(): boolean {
  return (selectedEmailCampaign()?.source ?? 'organic') === 'organic';
}

export function emailsInView(): EmailQueueItem[] {
  const all = [...book.emails.values()];
  return book.campaignId ? all.filter(({ campaignId }) => campaignId === book.campaignId) : all;
}

/** Older ones wait on the other side. */
export function hasMoreEmails(): boolean {
  return book.emails.size >= book.limit;
}

/** What the answer to an action refused, for the user. */
export function emailActionError(answer: { error?: string }): void {
  showSimpleToast(answer.error || 'Something went wrong.');
}

type Listener = (emailId: string | null) => void;
const listeners: Listener[] = [];

/** Called with the e-mail of which something changed, or with null after any of them may have come or gone. */
export function onEmailsChange(listener: Listener): void {
  listeners.push(listener);
}

export function emailChanged(emailId: string | null): void {
  for (const listener of listeners) listener(emailId);
}

let reads = 0;

/** Of several answers under way only the last one counts. Where none comes, the page keeps what it knows. */
export async function readEmails(): Promise<void> {
  const read = ++reads;
  const { agentId, campaignId, limit } = book;
  if (!agentId) return;
  await primeLearningMode(agentId);
  const scope = { agentId, campaignId: campaignId ?? undefined };
  const [queue, stats, sequence] = await Promise.all([
    answerTo(tarvo.getEmailQueue({ agentId, limit })),
    answerTo(tarvo.getEmailStats(scope)),
    answerTo(tarvo.getEmailSequenceOverview(scope)),
  ]);
  if (read !== reads) return;
  if (queue.ok || book.standing !== 'known') book.standing = queue.ok ? 'known' : 'failed';
  book.stats = stats.ok ? stats : null;
  book.sequence = sequence.ok ? sequence : null;
  setEmails(queue.ok ? queue.messages : [...book.emails.values()]);
}

function setEmails(all: EmailQueueItem[]): void {
  const before = book.emails;
  book.emails = new Map(all.map((email) => [email.id, email]));
  emailChanged(null);
  for (const [id, email] of book.emails) {
    const known = before.get(id);
    if (known && known !== email && JSON.stringify(known) !== JSON.stringify(email)) emailChanged(id);
  }
}

/** The page shows at once what is known to have happened. */
export function changeEmail(id: string, changes: Partial<EmailQueueItem>): void {
  const email = book.emails.get(id);
  if (!email) return;
  reads++; // an answer under way does not know of it
  setEmails([...book.emails.values()].map((one) => (one === email ? { ...one, ...changes } : one)));
}

/** Another agent's e-mails are not his. */
export function forgetEmails(): void {
  reads++;
  Object.assign(book, { stats: null, sequence: null, standing: 'not yet', limit: 200 });
  setEmails([]);
}
