// What the Outreach tab knows: the agent and the campaign that it shows, what waits there for the user, and how it all
// stands. Figures come from the database: only a part of the e-mails is here.

import {
  answerTo,
  type CampaignOverview,
  type EmailQueueCounts,
  type EmailQueueItem,
  type EmailQueuePart,
  type EmailStats,
  type SequenceOverview,
} from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { primeLearningMode } from '../learnings/learnings.ts';
import { state } from '../state.ts';

type Standing = 'not yet' | 'failed' | 'known';

export const book = {
  /** Whose campaigns and e-mails are shown. */
  agentId: null as string | null,
  /** The open campaign; null on the home of the tab, where no e-mails are shown. */
  campaignId: null as string | null,
  campaigns: [] as CampaignOverview[],
  campaignsStanding: 'not yet' as Standing,
  /** What the review queue of the open campaign shows. */
  emails: new Map<string, EmailQueueItem>(),
  stats: null as EmailStats | null,
  sequence: null as SequenceOverview | null,
  filter: 'all' as EmailQueuePart,
  /** Whether the e-mails were read, at least once. */
  standing: 'not yet' as Standing,
  /** So many are read; the user may ask for more. */
  limit: 200,
};

const NONE: EmailQueueCounts = { new: 0, followUps: 0, planned: 0, pending: 0, approved: 0, failed: 0 };

/** Of the open campaign, whether they are here or not. */
export const queueCounts = (): EmailQueueCounts => book.stats?.queue ?? NONE;

export function countOf(part: EmailQueuePart): number {
  const { new: first, followUps, planned } = queueCounts();
  return { all: first + followUps, new: first, followup: followUps, planned }[part];
}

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

export const emailsInView = (): EmailQueueItem[] => [...book.emails.values()];

/** Others wait on the other side. */
export const hasMoreEmails = (): boolean => countOf(book.filter) > book.limit;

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
  const { agentId, campaignId, filter: part, limit } = book;
  if (!agentId || !campaignId) return;
  await primeLearningMode(agentId);
  const scope = { agentId, campaignId };
  const [queue, stats, sequence] = await Promise.all([
    answerTo(tarvo.getEmailQueue({ ...scope, part, limit })),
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

/** What is shown next has its own. */
export function forgetEmails(): void {
  reads++;
  Object.assign(book, { stats: null, sequence: null, standing: 'not yet', filter: 'all', limit: 200 });
  setEmails([]);
}

/** Another part of the same queue: what is here of it already shows at once. */
export function showPart(part: EmailQueuePart): Promise<void> {
  Object.assign(book, { filter: part, limit: 200 });
  emailChanged(null);
  return readEmails();
}
