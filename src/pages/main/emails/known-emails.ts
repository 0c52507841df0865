// The data of the Outreach tab: the current agent and campaign, its e-mails, and the counts. The counts come
// from the database, because only some of the e-mails are loaded.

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
  /** The agent whose campaigns and e-mails are shown. */
  agentId: null as string | null,
  /** The open campaign; null on the tab's start page, where no e-mails are shown. */
  campaignId: null as string | null,
  campaigns: [] as CampaignOverview[],
  campaignsStanding: 'not yet' as Standing,
  /** The e-mails in the review queue of the open campaign. */
  emails: new Map<string, EmailQueueItem>(),
  stats: null as EmailStats | null,
  sequence: null as SequenceOverview | null,
  filter: 'all' as EmailQueuePart,
  /** Whether the e-mails were loaded, or why not. */
  standing: 'not yet' as Standing,
  /** How many e-mails are loaded. The user can load more. */
  limit: 200,
};

const NONE: EmailQueueCounts = { new: 0, followUps: 0, planned: 0, pending: 0, approved: 0, failed: 0 };

/** Counts for the open campaign, including e-mails that are not loaded. */
export const queueCounts = (): EmailQueueCounts => book.stats?.queue ?? NONE;

export function countOf(part: EmailQueuePart): number {
  const { new: first, followUps, planned } = queueCounts();
  return { all: first + followUps, new: first, followup: followUps, planned }[part];
}

/** The first one is the business profile. */
export function emailAgents() {
  return [...state.agentsMap.values()].filter(({ platform }) => platform === 'email-outreach');
}

export function selectedEmailCampaign(): CampaignOverview | undefined {
  return book.campaigns.find(({ id }) => id === book.campaignId);
}

/** True for a campaign that searches for people, false for one with a list. */
export function looksForPeople(): boolean {
  return (selectedEmailCampaign()?.source ?? 'organic') === 'organic';
}

export const emailsInView = (): EmailQueueItem[] => [...book.emails.values()];

/** True when there are more e-mails than were loaded. */
export const hasMoreEmails = (): boolean => countOf(book.filter) > book.limit;

/** Tells the user why an action was refused. */
export function emailActionError(answer: { error?: string }): void {
  showSimpleToast(answer.error || 'Something went wrong.');
}

type Listener = (emailIds: string[] | null) => void;
const listeners: Listener[] = [];

/** Called with the ids of the changed e-mails, or with null when e-mails were added or removed. */
export function onEmailsChange(listener: Listener): void {
  listeners.push(listener);
}

export function emailsChanged(emailIds: string[] | null): void {
  for (const listener of listeners) listener(emailIds);
}

let reads = 0;

/**
 * If several requests are running, only the result of the last one is used. If it fails, the known e-mails
 * stay.
 */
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
  emailsChanged(null);
  const changed = all.filter((email) => {
    const known = before.get(email.id);
    return known && known !== email && JSON.stringify(known) !== JSON.stringify(email);
  });
  emailsChanged(changed.map(({ id }) => id));
}

/** Shows a change at once, before the e-mails are loaded again. */
export function changeEmail(id: string, changes: Partial<EmailQueueItem>): void {
  const email = book.emails.get(id);
  if (!email) return;
  reads++; // makes a running request outdated, since its answer lacks this change
  setEmails([...book.emails.values()].map((one) => (one === email ? { ...one, ...changes } : one)));
}

/** Called before another campaign is shown. */
export function forgetEmails(): void {
  reads++;
  Object.assign(book, { stats: null, sequence: null, standing: 'not yet', filter: 'all', limit: 200 });
  setEmails([]);
}

/** Switches to another part of the queue. The known e-mails are shown until the rest is loaded. */
export function showPart(part: EmailQueuePart): Promise<void> {
  Object.assign(book, { filter: part, limit: 200 });
  emailsChanged(null);
  return readEmails();
}
