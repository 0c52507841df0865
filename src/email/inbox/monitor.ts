// Keeps every connected inbox up to date, so that no e-mail is sent to somebody who has answered, opted out
// or cannot be reached. Each mailbox runs one sync at a time; if others ask for one meanwhile, they get its
// result.

import { setTimeout as pause } from 'node:timers/promises';
import { DAY, type EmailInboxStatus, logFailure, tryOrLog } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import { RECONNECT } from '../gmail/http.ts';
import { createRefusedLogins } from '../refused-logins.ts';
import type { AddressedEmail, EmailStore, StoredEmailAccount } from '../store/store.ts';
import { type CheckedEmail, checkSend, MAX_SYNC_AGE_MS, type SendCheck } from './eligibility.ts';
import type { InboxSyncContext } from './reader.ts';

export type SyncAnswer = { ok: true } | { ok: false; error: string };

export interface InboxReader {
  // biome-ignore lint/suspicious/noExplicitAny: each reader keeps its own kind of place
  sync(account: StoredEmailAccount, context: InboxSyncContext<any>): Promise<void>;
}

export interface MonitorServices {
  store: EmailStore;
  /** One reader for each way to log in. */
  readers: Record<StoredEmailAccount['auth_type'], InboxReader>;
  hasNetwork(): Promise<boolean>;
}

interface SyncFailure {
  reconnect?: boolean;
  code?: string;
  serverResponseCode?: string;
  /** What the server said. */
  response?: string;
  authenticationFailed?: boolean;
}

interface Job {
  revision: number;
  cancel?: () => void;
  answer: Promise<SyncAnswer>;
}

/** Mail servers date incoming mails by their own clock, which may be wrong. */
const CLOCKS_DIFFER = 7 * DAY;

export type Monitor = ReturnType<typeof createMonitor>;

export function createMonitor({ store, readers, hasNetwork }: MonitorServices) {
  const jobs = new Map<string, Job>();
  /** Increases whenever a sync is cancelled. A sync that began before must not store anything any more. */
  const revisions = new Map<string, number>();
  const revisionOf = (accountId: string) => revisions.get(accountId) ?? 0;
  const logins = createRefusedLogins();
  const isResting = (account: StoredEmailAccount | null) =>
    account !== null && logins.restOf(account.id, inboxLoginOf(account)) !== undefined;
  let isStarted = false;
  let notify: (status: EmailInboxStatus | null) => void = () => {};

  function status(accountId: string): EmailInboxStatus | null {
    const account = store.getAccount(accountId);
    return (
      account && {
        accountId,
        status: account.inbox_status,
        lastSync: account.inbox_last_sync,
        error: account.inbox_error,
        enabled: Boolean(account.inbox_enabled),
      }
    );
  }

  function cancel(accountId: string): void {
    revisions.set(accountId, revisionOf(accountId) + 1);
    jobs.get(accountId)?.cancel?.();
  }

  async function sync(accountId: string): Promise<SyncAnswer> {
    const running = jobs.get(accountId);
    if (running) {
      const answer = await running.answer;
      return running.revision === revisionOf(accountId) ? answer : sync(accountId);
    }
    const account = tryOrLog('inbox', () => store.getAccount(accountId));
    if (!account?.inbox_enabled) {
      return { ok: false, error: 'Connect the inbox to enable reply protection.' };
    }
    const { promise, resolve } = Promise.withResolvers<SyncAnswer>();
    const job: Job = { revision: revisionOf(accountId), answer: promise };
    jobs.set(accountId, job);
    const answer = await read(account, job);
    jobs.delete(accountId);
    tryOrLog('inbox', () => notify(status(accountId)));
    resolve(answer);
    return answer;
  }

  async function read(account: StoredEmailAccount, job: Job): Promise<SyncAnswer> {
    const { id } = account;
    const isWanted = () => job.revision === revisionOf(id) && Boolean(store.getAccount(id)?.inbox_enabled);
    const check = () => {
      if (!isWanted()) throw new Error('Inbox connection changed.');
    };
    try {
      store.updateInboxAccount(id, { inbox_status: 'syncing', inbox_error: null });
      notify(status(id));
      await readers[account.auth_type].sync(account, {
        state: JSON.parse(account.inbox_state_json || '{}'),
        since: isoTime(Date.parse(store.inboxSince(id)) - CLOCKS_DIFFER),
        sent: store.inboxSentMessages,
        check,
        onCancel(action) {
          job.cancel = action;
          if (job.revision !== revisionOf(id)) action();
        },
        commit(messages, state) {
          check();
          const changed = store.commitInboxPage(id, messages, state);
          const now = status(id);
          if (changed > 0) notify(now && { ...now, changed });
        },
      });
      check();
      logins.forget(id);
      store.updateInboxAccount(id, {
        inbox_status: 'ready',
        inbox_last_sync: new Date().toISOString(),
        inbox_error: null,
      });
      return { ok: true };
    } catch (failure) {
      const { reconnect, code, serverResponseCode } = failure as SyncFailure;
      const hasWrongPassword = isLoginRefused(failure as SyncFailure);
      const [inbox_status, error] = reconnect
        ? (['reconnect', RECONNECT] as const)
        : hasWrongPassword
          ? (['error', REFUSED] as const)
          : (await hasNetwork())
            ? (['error', SYNC_FAILED[account.auth_type]] as const)
            : (['syncing', OFFLINE] as const);
      if (reconnect || hasWrongPassword) logins.record(id, inboxLoginOf(account), error);
      tryOrLog('inbox', () => {
        if (!isWanted()) return;
        // Only the error's code is logged: the server's text may repeat the password.
        logFailure('inbox', serverResponseCode ?? code ?? 'the sync failed');
        store.updateInboxAccount(id, { inbox_status, inbox_error: error });
      });
      return { ok: false, error };
    }
  }

  /**
   * If a sync is already running, another one follows it: the running one may have read the folder before the
   * answer arrived.
   */
  async function lookNow(accountId: string): Promise<void> {
    if (isResting(store.getAccount(accountId))) return;
    const isInProgress = jobs.has(accountId);
    const { ok } = await sync(accountId);
    if (isInProgress && ok) await sync(accountId);
  }

  /**
   * Mailboxes to read now. A refused login rests, unless it was changed or the user asks for it.
   */
  const readableAccounts = () =>
    (tryOrLog('inbox', store.listAccounts) ?? []).filter(
      ({ id, inbox_enabled }) => inbox_enabled && !isResting(store.getAccount(id)),
    );

  /** Syncs every connected inbox. A failure does not affect the others. */
  async function tick(): Promise<void> {
    await Promise.all(readableAccounts().map(({ id }) => sync(id)));
  }

  /** Marks all inboxes as out of date, so that nothing is sent until they have been read again. */
  function invalidate(): void {
    for (const { id } of readableAccounts()) {
      tryOrLog('inbox', () => {
        cancel(id);
        store.updateInboxAccount(id, { inbox_status: 'syncing', inbox_last_sync: null });
        notify(status(id));
      });
    }
  }

  return {
    status,
    cancel,
    sync,
    tick,
    /** Why the inbox refuses the user's login; undefined if it does not, or if that is not known. */
    refusedLogin(accountId: string): string | undefined {
      const account = store.getAccount(accountId);
      return account?.inbox_enabled ? logins.reasonFor(accountId, inboxLoginOf(account)) : undefined;
    },
    checkSend: (message: CheckedEmail, accountId: string) => checkSend(store, message, accountId),

    /**
     * Reads the inbox before an e-mail is sent, if there is one. A slow inbox only delays the e-mails of its
     * own mailbox.
     */
    async beforeSend(message: AddressedEmail, { id }: StoredEmailAccount): Promise<SendCheck> {
      const inboxes = new Set([id, store.answeredAt(message.parent_message_id)?.id ?? id]);
      const looks = [...inboxes].filter((one) => store.getAccount(one)?.inbox_enabled).map(lookNow);
      if (looks.length > 0) {
        const limit = new AbortController();
        const late = pause(MAX_SYNC_AGE_MS, undefined, { signal: limit.signal });
        await Promise.race([Promise.all(looks), late]).finally(() => limit.abort());
      }
      return checkSend(store, message, id);
    },

    /**
     * Deletes the login, but keeps the position in the mailbox. A Google account can then no longer send
     * either.
     */
    disconnect(accountId: string): void {
      cancel(accountId);
      store.updateInboxAccount(accountId, {
        inbox_enabled: 0,
        inbox_status: 'disconnected',
        inbox_last_sync: null,
        inbox_error: null,
        oauth_secret_enc: null,
        inbox_secret_enc: null,
      });
      notify(status(accountId));
    },

    /** Call this once the application is running. Further calls do nothing. */
    start(sink: typeof notify): void {
      if (isStarted) return;
      isStarted = true;
      notify = sink;
      invalidate();
    },

    /** Call this after the computer has slept. */
    woken(): void {
      invalidate();
      tick();
    },

    stop(): void {
      for (const accountId of jobs.keys()) cancel(accountId);
    },
  };
}

/**
 * Whether the login itself is wrong. A server with a fault may refuse everybody for a while; that does not
 * count.
 */
const isLoginRefused = ({ authenticationFailed, serverResponseCode = '', response = '' }: SyncFailure) =>
  authenticationFailed === true &&
  !['UNAVAILABLE', 'INUSE', 'LIMIT', 'SERVERBUG'].includes(serverResponseCode) &&
  // Gmail refuses logins while too many other mail programs are connected.
  !/(?:too many|maximum).{0,30}connections/i.test(response);

const inboxLoginOf = (account: StoredEmailAccount): string =>
  JSON.stringify([
    account.imap_host,
    account.imap_port,
    account.inbox_username || account.username,
    account.inbox_secret_enc || account.secret_enc,
    account.oauth_secret_enc,
  ]);

const REFUSED = 'The password was refused. Enter the present one, and this inbox is read again.';

const OFFLINE = 'There is no internet connection. This inbox is read when it is back.';

const SYNC_FAILED: Record<StoredEmailAccount['auth_type'], string> = {
  google: 'Google inbox sync failed. Reconnect or check again.',
  password: 'Inbox sync failed. Check the IMAP host, credentials, folder selection, and network.',
};
