// Keeps the workspace up to date, by events and after the user's actions, without polling.

import { answerTo, type Ms, type WayOut } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { onMailboxStored } from '../mailboxes/mailboxes.ts';
import { onAgentsChange, state } from '../state.ts';
import { activateTab } from '../tabs.ts';
import { isEdited, uiStateOf } from './edits.ts';
import { book, emailAgents, emailsChanged, forgetEmails, hasMoreEmails, readEmails } from './known-emails.ts';
import { isOpen } from './order.ts';
import { view } from './view.ts';

const AFTER_BURST = 250;
/** How many more e-mails are loaded each time. */
const PAGE = 200;

export async function refreshEmails(): Promise<void> {
  const { campaignId, filter, emails } = book;
  await Promise.all([readEmails(), readCampaigns()]);
  if (book.campaignId !== campaignId || book.filter !== filter || hasMoreEmails()) return;
  // Usually the recipient has just answered. With `work`, the user has just decided something about it.
  const gone = emails
    .values()
    .find(
      (email) => !book.emails.has(email.id) && isOpen(email) && isEdited(email) && !uiStateOf(email.id).work,
    );
  if (gone) {
    const who = gone.to.name || gone.to.email;
    showSimpleToast(
      `The email to ${who} has left the queue while you wrote it. "Prospects" says why.`,
      10_000,
    );
  }
}

let reading = Promise.resolve();

/** If several requests are running, only the result of the last one is used, and all callers wait for it. */
export function readCampaigns(): Promise<void> {
  const read: Promise<void> = askForCampaigns(() => reading === read).then(() =>
    reading === read ? undefined : reading,
  );
  reading = read;
  return read;
}

/** If the campaigns cannot be loaded, the known ones stay. */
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
  emailsChanged(null);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Many changes at once lead to a single update. */
export function refreshSoon(): void {
  clearTimeout(waiting);
  waiting = setTimeout(refreshEmails, AFTER_BURST);
}

/** The agent that the user has asked for on another tab. */
let wanted: string | undefined;

let wantedCampaign: string | undefined;

/**
 * Opens the tab with an agent's e-mails; without an agent, with those shown last. `campaignId` opens that
 * campaign's review queue.
 */
export function openEmailOutreachTab(agentId?: string, campaignId?: string | null): void {
  wanted = agentId;
  wantedCampaign = campaignId ?? undefined;
  activateTab('outreach');
}

/** Returns the campaign that should be opened, and clears it. */
export function takeWantedCampaign(): string | undefined {
  const campaignId = wantedCampaign;
  wantedCampaign = undefined;
  return campaignId;
}

/**
 * Called whenever the tab is shown. Keeps the current agent if it still exists, and otherwise shows the first
 * one.
 */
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

/** Null shows the tab's start page. In a campaign, the first e-mail always becomes current. */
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
  let wayOut: WayOut | undefined;
  onAgentsChange(() => {
    const profile = state.agentsMap.get(book.agentId ?? '');
    if (profile?.pausedAt === pausedAt && profile?.wayOut === wayOut) return;
    // The campaigns are paused and resumed together with their profile, and need another model together.
    pausedAt = profile?.pausedAt;
    wayOut = profile?.wayOut;
    refreshSoon();
  });
  onMailboxStored(refreshSoon);
  tarvo.onEmailDeduped(({ agentId, label, reason }) => {
    if (agentId && book.agentId && agentId !== book.agentId) return;
    showSimpleToast(`↺ Deduped ${label || 'a prospect'} — ${reason || 'already contacted'} (0 tokens)`);
  });
}
