// Events that the main process sends to the pages.

import type {
  Agent,
  FeedbackEntry,
  LearnedRule,
  LearningMode,
  LiveAgent,
  LogEntry,
  Ms,
  PendingDraft,
  PlatformKey,
  RedditRemoval,
  StateLogEntry,
  WayOut,
} from '../records/records.ts';
import { event } from './event.ts';
import type { UpdateStatus, Warning } from './shell.ts';

/** The signed-in user as the maker's backend describes them. */
export interface PageUser {
  name?: string;
  email?: string;
  avatarUrl?: string;
  [more: string]: unknown;
}

/** A stored agent to edit, or the id for a new one. */
export type OnboardingInit = (Agent & { isNew: false }) | { agentId: string; isNew: true };

export interface OutreachSendProgress {
  phase: 'queued' | 'sending' | 'sent' | 'failed' | 'idle';
  /** Number of messages that still wait. */
  remaining: number;
  agentId?: string;
  messageId?: number;
  handle?: string;
  /** When `status` is `failed`: a sentence for the user. */
  error?: string;
  /** When `status` is `sent`: the message did not appear on the platform afterwards. */
  unconfirmed?: boolean;
}

export interface EmailSendProgress {
  phase: 'queued' | 'sending' | 'sent' | 'failed' | 'blocked' | 'waiting' | 'idle';
  agentId?: string;
  messageId?: string;
  /** The campaign of the message. */
  campaignId?: string;
  /** The recipient. */
  email?: string;
  error?: string;
  remaining?: number;
  /** When `status` is `waiting`: the pause before the next message. */
  waitMs?: number;
  resumeAt?: number;
}

export interface EmailInboxStatus {
  accountId: string;
  /** `reconnect`: the user has to connect Google again. */
  status: 'disconnected' | 'syncing' | 'ready' | 'error' | 'reconnect';
  lastSync: string | null;
  error: string | null;
  enabled: boolean;
  /** Number of replies and bounces that were just processed. */
  changed?: number;
}

export interface EmailListProgress {
  campaignId: string;
  phase: 'row-start' | 'row-done' | 'done' | 'cancelled' | 'error';
  rowId?: string;
  label?: string;
  rowStatus?: string;
  done?: number;
  total?: number;
  error?: string;
}

/** What is known about a change. An empty object means "read everything again". */
type Hint<T> = Partial<T>;

export const events = {
  init: event<{
    agents: LiveAgent[];
    user: PageUser | null;
    highlightAgentId: string | null;
    openOutreachAgentId: string | null;
    openActionsAgentId: string | null;
  }>(),
  'log-history': event<LogEntry[]>(),
  log: event<LogEntry>(),
  'show-intro': event<undefined>(),
  'update-status': event<UpdateStatus>(),
  /** All warnings that the user has not dismissed. Sent whenever one is added or removed. */
  warnings: event<Warning[]>(),
  /** Asks the user where to save a file. */
  'choose-save-path': event<{ title: string; path: string }>(),
  'system-resume': event<{ pastDue: { id: string; personaName?: string; platform: PlatformKey }[] }>(),
  'session-expired': event<undefined>(),
  'auth-error': event<string>(),
  'onboarding-init': event<OnboardingInit>(),
  /**
   * `agentId` is null while the user logs in. `askedAt` is when the user asked to see the browser; undefined
   * when it opens automatically. `userOn` is the page on which the user works, which is shown already.
   */
  'show-agent-browser': event<{
    agentId: string | null;
    label: string | null;
    switchTab: boolean;
    askedAt?: Ms;
    userOn?: 'agent' | 'user';
  }>(),
  'browser-meta': event<{ url: string }>(),
  'browser-bounds-resync': event<undefined>(),
  'calendar-updated':
    event<Hint<{ agentId: string; agentsChanged: boolean; automationChanged: boolean; fired: boolean }>>().as(
      'onCalendarUpdate',
    ),

  'learning-recorded': event<{
    agentId: string;
    feedbackId: string;
    action: FeedbackEntry['action'];
    mode: LearningMode;
  }>(),
  /** A rule was made or confirmed, or a correction was undone. */
  'learnings-updated': event<
    | { agentId: string; rule: LearnedRule; feedbackId: string | null; reverted?: undefined }
    | { agentId: string; reverted: string; rule?: undefined; feedbackId?: undefined }
  >(),

  'agent-status': event<{
    agentId: string;
    running?: boolean;
    stopping?: boolean;
    queued?: boolean;
    waitingForUser?: boolean;
    /** Why the run did nothing. Sent at the end of the run. */
    idleReason?: string;
    /** Where the user ends that. */
    wayOut?: WayOut;
    /** The page that shows more about it. */
    lookAt?: string;
    /** Why the run was interrupted; sent when it ends. */
    breakReason?: string;
    schedulerOn?: boolean;
    nextRunAt?: number | null;
  }>(),
  status: event<{ agentId: string; status: 'running' | 'idle' | 'needs-login' }>(),
  action: event<
    { agentId: string } & (StateLogEntry | { type: 'research'; query: string; at?: undefined })
  >(),
  'rate-limited': event<{ agentId: string; until: number; newFreqHrs: number; restoresToFreqHrs: number }>(),
  'rate-limit-cleared': event<{ agentId: string; restoredFreqHrs: number }>(),
  'agent-health-paused': event<{ agentId: string; platform: PlatformKey; reason: string; streak: number }>(),
  'user-browser-session': event<
    | { active: true; agentId: string | null; label: string | null; waiting: number }
    | { active: false; waiting: 0 }
  >(),
  'goal-met': event<{ agentId: string; goal: number }>().unheard(),

  'reddit-post-removed': event<{ agentId: string } & RedditRemoval>(),
  /** The user switched the checks of a post on or off, or a check ended them. */
  'reddit-post-nurture-updated': event<
    | { agentId: string; postUrl: string; active: boolean; reason: 'resumed' | 'manual'; type?: undefined }
    | { agentId: string; type: 'stopped'; reason: string; url: string; subreddit: string; title: string }
  >(),

  'pending-item-ready': event<{ agentId: string; item: PendingDraft }>(),
  'backlog-item-ready': event<{ agentId: string; item: PendingDraft }>(),
  'backlog-gen-status': event<{ agentId: string; active: boolean }>(),
  'backlog-worker-status': event<{ active: false; remaining: 0 }>(),
  'pending-backlog-updated': event<{
    agentId: string;
    itemId: string;
    action: 'deleted' | 'updated' | 'approved';
    source: 'app' | 'mcp';
  }>(),
  /**
   * An item that waited for the agents' browser is being sent now. With `leavesAt`, it waits until then to
   * keep a distance from the previous text. With `isWaiting`, it still waits for the browser; this is for a
   * page that has just loaded.
   */
  'backlog-item-turn': event<{ agentId: string; itemId: string; leavesAt?: Ms; isWaiting?: true }>(),
  /** A draft that the user sent was not published, and is in review again. */
  'backlog-item-back': event<{ agentId: string; itemId: string; error?: string; reason?: string }>(),
  'scheduled-item-posted': event<{ agentId: string; itemId: string }>(),
  'scheduled-item-failed': event<{ agentId: string; itemId: string; error: string }>(),
  'owned-post-nurture-updated': event<{ agentId: string }>().unheard(),
  'instagram-watchlist-updated': event<{ agentId: string }>(),

  'outreach-updated':
    event<
      Hint<{ agentId: string; messageId: number; handle: string; status: string; candidatePool: unknown }>
    >(),
  'outreach-send-progress': event<OutreachSendProgress>(),
  'dm-sent-detected': event<{
    agentId: string;
    messageId: number;
    handle: string;
    sentText: string;
    at: string;
    /** It did not appear on the platform afterwards. */
    unconfirmed?: boolean;
  }>(),

  'outreach-email-updated':
    event<Hint<{ agentId: string; messageId: string; status: string; campaignId: string }>>().as(
      'onEmailOutreachUpdated',
    ),
  'outreach-email-progress': event<EmailSendProgress>(),
  /** Null when the account was deleted in the meantime. */
  'email-inbox-status': event<EmailInboxStatus | null>(),
  'supabase-sync-status': event<{ phase: 'syncing' | 'done' | 'error'; pushed: number; error?: string }>(),
  'email-deduped': event<{ agentId: string; label: string; reason: string }>(),
  'email-list-progress': event<EmailListProgress>(),
  'mcp-mutated': event<{ path: string }>(),
};
