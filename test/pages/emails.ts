// E-mails, mailboxes and campaigns as the pages get them.

import type {
  CampaignOverview,
  EmailQueueItem,
  EmailQueuePart,
  EmailStats,
  ListedEmailAccount,
} from '../../src/shared/shared.ts';
import { agent } from './agents.ts';

export const profile = agent('profile', {
  platform: 'email-outreach',
  personaName: 'Northwind',
  isOutreachProfile: true,
});

/** E-mails with higher numbers are newer. */
export function email(id: string, fields: Partial<EmailQueueItem> = {}): EmailQueueItem {
  return {
    id,
    campaignId: 'c1',
    agentId: 'profile',
    prospectId: `p-${id}`,
    accountId: 'm1',
    sequenceStep: 0,
    parentMessageId: null,
    subject: `Subject ${id}`,
    bodyText: `Text ${id}`,
    footerText: '',
    askedAt: null,
    fromEmail: 'ada@shop.example',
    status: 'pending_review',
    error: null,
    createdAt: '2026-03-05T08:00:00.000Z',
    sentAt: null,
    scheduledAt: null,
    to: { email: `${id}@example.org`, name: null, company: null, domain: null, phone: null, location: null },
    score: null,
    reasoning: null,
    emailConfidence: null,
    emailMethod: null,
    source: null,
    sourceUrl: null,
    research: {},
    parentSubject: null,
    parentBody: null,
    parentSentAt: null,
    totalSteps: 1,
    nextWaitDays: null,
    replyProtection: null,
    ...fields,
  };
}

export function mailbox(id: string, fields: Partial<ListedEmailAccount> = {}): ListedEmailAccount {
  // The two limits differ, 50 for `daily_cap` and 10 for `effectiveCap`, so a test can tell which
  // of them a text uses. `remainingToday` equals `unplannedToday`, which means that nothing is
  // reserved for planned e-mails.
  return {
    id,
    label: null,
    from_name: 'Maya Lindt',
    from_email: `${id}@northwind.example`,
    smtp_host: 'smtp.northwind.example',
    smtp_port: 465,
    smtp_secure: 1,
    imap_host: 'imap.northwind.example',
    imap_port: 993,
    imap_secure: 1,
    username: `${id}@northwind.example`,
    physical_address: '12 Harbour Street, 24103 Kiel',
    signature_text: 'Maya Lindt\nNorthwind',
    daily_cap: 50,
    unsubscribe_enabled: 1,
    unsubscribe_text: null,
    warmup_started_at: null,
    verified_at: '2026-03-01T08:00:00.000Z',
    imap_error: null,
    created_at: '2026-03-01T08:00:00.000Z',
    auth_type: 'password',
    inbox_enabled: 1,
    inbox_username: null,
    inbox_folders_json: null,
    inbox_status: 'ready',
    inbox_last_sync: '2026-03-05T08:00:00.000Z',
    inbox_error: null,
    effectiveCap: 10,
    remainingToday: 8,
    unplannedToday: 8,
    ...fields,
  };
}

export function campaign(id: string, fields: Partial<CampaignOverview> = {}): CampaignOverview {
  // The counts stay at 0 whatever e-mails the test has. A test in which the numbers must agree
  // sets `awaiting_review` itself.
  return {
    id,
    agent_id: 'profile',
    name: `Campaign ${id}`,
    goal: null,
    status: 'active',
    source: 'organic',
    template_json: null,
    allow_recontact: 0,
    recontact_cooldown_days: 90,
    created_at: '2026-03-01T08:00:00.000Z',
    updated_at: '2026-03-01T08:00:00.000Z',
    launched_at: null,
    completed_at: null,
    found_nobody: null,
    settings: null,
    contextSnapshot: null,
    listMeta: null,
    steps: [],
    researched: 0,
    drafted: 0,
    awaiting_review: 0,
    scheduled: 0,
    sent: 0,
    failed: 0,
    next_activity: null,
    ...fields,
  };
}

/**
 * The type leaves out `queue`, so whoever uses these zeros has to supply it, as `getEmailStats`
 * does.
 */
const NOTHING_YET: Omit<EmailStats, 'queue'> = {
  discovered: 0,
  drafted: 0,
  pending: 0,
  approved: 0,
  sent: 0,
  skipped: 0,
  failed: 0,
  opened: 0,
  replied: 0,
  bounced: 0,
  unsubscribed: 0,
  draftedToday: 0,
  pagesToday: 0,
  goal: 10,
};

/** The answers of the main process about these e-mails, for the workspace of a campaign. */
export function queueAnswers(emails: EmailQueueItem[]) {
  // Sent and skipped e-mails leave the queue, so a change of status is enough to make a row
  // disappear at the next request.
  const isUnsent = ({ status }: EmailQueueItem) =>
    ['pending_review', 'approved', 'sending', 'failed'].includes(status);
  // A time counts only together with the approval. A draft that still waits for review is not
  // planned, even if it has one.
  const isPlanned = ({ status, scheduledAt }: EmailQueueItem) =>
    status === 'approved' && scheduledAt !== null;
  // Filters the array anew at each call, so e-mails that a test adds or changes later are seen.
  // Without a campaign it gives those of all campaigns.
  const of = (campaignId: string | undefined) =>
    emails.filter((one) => isUnsent(one) && (!campaignId || one.campaignId === campaignId));
  const partOf = (one: EmailQueueItem) => (one.sequenceStep > 0 ? 'followup' : 'new');
  const count = (all: EmailQueueItem[], test: (one: EmailQueueItem) => boolean) => all.filter(test).length;
  return {
    getEmailQueue({
      campaignId,
      part,
      limit,
    }: {
      campaignId?: string;
      part?: EmailQueuePart;
      limit?: number;
    }) {
      // Planned e-mails are given only for the part "planned", and even "all" is without them.
      // With one draft and one planned e-mail, "all" gives just the draft.
      const messages = of(campaignId).filter((one) =>
        isPlanned(one) ? part === 'planned' : part === 'all' || part === partOf(one),
      );
      // The copy keeps an answer as it was when a test changes its objects afterwards. Without a
      // limit, slice returns the whole list.
      return { ok: true as const, messages: structuredClone(messages.slice(0, limit)) };
    },
    // There is no limit here, so approving everything can include drafts beyond the loaded ones.
    // Ids are turned round: n0, n1, n2 become n2, n1, n0.
    getEmailIdsToReview: ({ campaignId }: { campaignId?: string }) => ({
      ok: true as const,
      // The latest come last here, and first in the queue.
      ids: of(campaignId)
        .flatMap(({ id, status }) => (status === 'pending_review' ? [id] : []))
        .reverse(),
    }),
    getEmailStats({ campaignId }: { campaignId?: string }) {
      const all = of(campaignId);
      // Each e-mail is counted either as planned or in its part. Of two approved ones, one with a
      // time, `approved` is 1 and `planned` is 1.
      const toDecide = all.filter((one) => !isPlanned(one));
      // Later keys win, so `drafted` has to follow the zeros. It counts all e-mails of the
      // campaign, also sent and skipped ones, unlike the numbers in `queue`.
      return {
        ok: true as const,
        queue: {
          new: count(toDecide, (one) => partOf(one) === 'new'),
          followUps: count(toDecide, (one) => partOf(one) === 'followup'),
          planned: count(all, isPlanned),
          pending: count(all, ({ status }) => status === 'pending_review'),
          approved: count(toDecide, ({ status }) => status === 'approved'),
          failed: count(all, ({ status }) => status === 'failed'),
        },
        ...NOTHING_YET,
        drafted: count(emails, (one) => one.campaignId === campaignId),
      };
    },
  };
}
