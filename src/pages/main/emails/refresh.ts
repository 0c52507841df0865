// Keeps the workspace current: through events and what the user does, never by asking again and again.

import { answerTo, type Ms } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { onMailboxStored } from '../mailboxes/mailboxes.ts';
import { onAgentsChange, state } from '../state.ts';
import { activateTab } from '../tabs.ts';
import { book, emailAgents, emailChanged, forgetEmails, readEmails } from './known-emails.ts';
import { view } from './view.ts';

const AFTER_BURST = 250;
/** So many older ones are read at a time. */
const PAGE = 200;

export async function refreshEmails(): Promise<void> {
  await Promise.all([readEmails(), readCampaigns()]);
}

let reading = Promise.resolve();

/** Of several answers under way only the last one counts, and all who asked get it. */
export function readCampaigns(): Promise<void> {
  const read: Promise<void> = askForCampaigns(() => reading === read).then(() =>
    reading === read ? undefined : reading,
  );
  reading = read;
  return read;
}

/** Where none can be read, the page keeps those it knows. */
async function askForCampaigns(isLast: () => boolean): Promise<void> {
  const { agentId } = book;
  if (!agentId) return;
  const answer = await answerTo(tarvo.listEmailCampaigns({ agentId }));
  if (!isLast()) return;
  if (answer.ok) {
    book.campaigns = answer.campaigns;
    if (!book.campaigns.some(({ id }) => id === book.campaignId)) book.campaignId = null;
  }
  if (answer.ok || book.campaignsStanding !== 'known')
    book.campaignsStanding = answer.ok ? 'known' : 'failed';
  emailChanged(null);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Many changes at once are read together. Nobody sees them before the workspace was opened once. */
export function refreshSoon(): void {
  clearTimeout(waiting);
  waiting = setTimeout(refreshEmails, AFTER_BURST);
}

/** Whom the user has asked for, from another tab. */
let wanted: string | undefined;

let wantedCampaign: string | undefined;

/** On the e-mails of one agent, or of the one that was shown last; `campaignId` opens what it has to review. */
export function openEmailOutreachTab(agentId?: string, campaignId?: string | null): void {
  wanted = agentId;
  wantedCampaign = campaignId ?? undefined;
  activateTab('outreach');
}

/** Told once. */
export function takeWantedCampaign(): string | undefined {
  const campaignId = wantedCampaign;
  wantedCampaign = undefined;
  return campaignId;
}

/** Whenever the tab is shown. The agent stays as it is while there is one of that id; otherwise it is the first one. */
export async function showEmailAgent(): Promise<void> {
  const ids = emailAgents().map(({ id }) => id);
  const shown = [wanted, book.agentId].find((id) => id && ids.includes(id)) ?? ids[0] ?? null;
  wanted = undefined;
  if (shown !== book.agentId) {
    Object.assign(book, { agentId: shown, campaignId: null, campaigns: [], campaignsStanding: 'not yet' });
    forgetEmails();
  }
  await refreshEmails();
}

/** Null: the home of the tab. The user begins with the first of them, wherever he was before. */
export async function showCampaign(campaignId: string | null): Promise<void> {
  view.isInUse = false;
  book.campaignId = campaignId;
  forgetEmails();
  await readEmails();
}

export async function readMore(): Promise<void> {
  book.limit += PAGE;
  await readEmails();
}

export function startRefreshing(): void {
  tarvo.onEmailOutreachUpdated(({ agentId } = {}) => {
    if (!agentId || agentId === book.agentId) refreshSoon();
  });
  tarvo.onMcpMutated(refreshSoon);
  let pausedAt: Ms | null | undefined;
  onAgentsChange(() => {
    const profile = state.agentsMap.get(book.agentId ?? '');
    if (profile?.pausedAt === pausedAt) return;
    // Its campaigns wait, or go on.
    pausedAt = profile?.pausedAt;
    refreshSoon();
  });
  onMailboxStored(refreshSoon);
  tarvo.onEmailDeduped(({ agentId, label, reason }) => {
    if (agentId && book.agentId && agentId !== book.agentId) return;
    showSimpleToast(`↺ Deduped ${label || 'a prospect'} — ${reason || 'already contacted'} (0 tokens)`);
  });
}
