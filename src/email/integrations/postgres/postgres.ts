// Copies what agents did, and whom they wrote to, into the user's own Postgres database: on request, soon
// after an agent has worked, and regularly. It never reads data back, and each copy continues where the last
// one ended.

import type { TimedJob } from '../../../engine/engine.ts';
import {
  answerTo,
  type EventPayload,
  type Handlers,
  type IntegrationSettings,
  messageOf,
  orRefusal,
  type SupabaseSettings,
  tryOrLog,
} from '../../../shared/shared.ts';
import { type Host, isoTime } from '../../../store/store.ts';
import type { EmailStore } from '../../store/store.ts';
import type { IntegrationStore } from '../settings.ts';
import { hostOf, isConnectionString } from './address.ts';
import type { Timeouts } from './connection.ts';
import { type Copying, startCopying } from './copying.ts';

export interface PostgresServices {
  db: Pick<EmailStore, 'getSyncMeta' | 'setSyncMeta' | 'forgetSyncMeta'>;
  settings: IntegrationStore;
  /** How long to wait for the server. Absent: the usual times. */
  timeouts?: Partial<Timeouts>;
}

type Progress = EventPayload<'supabase-sync-status'>;
type SyncResult = { ok: true; pushed: number } | { ok: false; error: string; pushed?: number };

const AFTER_RUN_MS = 20_000;
const NO_CONNECTION_STRING = 'That does not look like a Postgres connection string (postgresql://…)';
/** In the order in which they are copied. */
const SETS = ['email', 'dm', 'social'] as const;

export function createPostgresSync(host: Host, { db, settings, timeouts }: PostgresServices) {
  const { userDataDir, dataDir } = host.store;
  let running: Copying | undefined;
  let stopped = false;
  let soon: NodeJS.Timeout | undefined;

  const start = (
    connString: string,
    { tablePrefix: prefix, tables }: Pick<SupabaseSettings, 'tablePrefix'> & Partial<SupabaseSettings>,
    onProgress?: (pushed: number) => void,
  ) => {
    // Creates the database file if it is missing, since the thread can only open an existing one.
    db.getSyncMeta('');
    const sets = SETS.filter((set) => tables?.[set]);
    const task = { connString, prefix, sets, timeouts, begun: isoTime(), userDataDir, dataDir };
    return startCopying(db, task, onProgress);
  };
  const change = (changes: Partial<SupabaseSettings>) => {
    const stored = settings.load();
    settings.save({ ...stored, supabase: { ...stored.supabase, ...changes } });
  };

  const tell = (progress: Progress) => host.emit('supabase-sync-status', progress);

  async function syncNow(): Promise<SyncResult> {
    if (running) return { ok: false, error: 'A sync is already running' };
    const { supabase } = settings.load();
    if (!supabase.connEnc) return { ok: false, error: 'Supabase is not configured' };
    let pushed = 0;
    try {
      const connString = settings.decryptSecret({ secret_enc: supabase.connEnc });
      running = start(connString, supabase, (pushed) => tell({ phase: 'syncing', pushed }));
      const result = await running.ended;
      pushed = result.pushed;
      if (result.error !== undefined) throw new Error(result.error);
      change({ lastSyncAt: isoTime(), lastError: null });
      tell({ phase: 'done', pushed });
      return { ok: true, pushed };
    } catch (cause) {
      const error = messageOf(cause);
      // A copy that the user stopped is not reported as an error later.
      if (!stopped) tryOrLog('failure of the copy on file', () => change({ lastError: error }));
      tell({ phase: 'error', pushed, error });
      return { ok: false, error, pushed };
    } finally {
      running = undefined;
      stopped = false;
    }
  }

  async function testConnection(given?: string): Promise<{ ok: true; host: string }> {
    const stored = settings.load();
    const { connEnc: sealed } = stored.supabase;
    const connString = given?.trim() || (sealed && settings.decryptSecret({ secret_enc: sealed }));
    if (!connString) throw new Error('No connection string configured');
    if (!isConnectionString(connString)) throw new Error(NO_CONNECTION_STRING);
    const { error } = await start(connString, { tablePrefix: stored.supabase.tablePrefix }).ended;
    if (error !== undefined) throw new Error(error);
    return { ok: true, host: hostOf(connString) };
  }

  /** Stops a running copy. */
  function stop(reason: string): void {
    if (!running) return;
    stopped = true;
    running.stop(reason);
  }

  const handlers: Handlers = {
    'set-supabase-settings': orRefusal(({ connString, tables, autoSync }) => {
      const stored = settings.load();
      const { supabase } = stored;
      const given = connString?.trim();
      if (given && !isConnectionString(given)) return { ok: false, error: NO_CONNECTION_STRING };
      if (!given && !settings.connectionOf(stored)) {
        return { ok: false, error: 'Paste your Supabase connection string first' };
      }
      const isOther = Boolean(given) && given !== settings.connectionOf(stored);
      const wanted = tables
        ? { social: Boolean(tables.social), email: Boolean(tables.email), dm: Boolean(tables.dm) }
        : supabase.tables;
      change({
        connEnc: given ? settings.encryptSecret(given) : supabase.connEnc,
        hostHint: (given && hostOf(given)) || supabase.hostHint,
        tables: wanted,
        autoSync: autoSync === undefined ? supabase.autoSync : Boolean(autoSync),
      });
      // The user no longer wants this data copied, so a running copy must stop too.
      if (isOther || SETS.some((set) => supabase.tables[set] && !wanted[set])) {
        stop('The settings were changed during the sync.');
      }
      return { ok: true };
    }),
    'clear-supabase-settings': orRefusal(() => {
      change({ connEnc: '', hostHint: '', lastError: null });
      clearTimeout(soon);
      stop('The database was disconnected during the sync.');
      return { ok: true };
    }),
    'test-supabase': ({ connString }) => answerTo(testConnection(connString)),
    'supabase-sync-now': () => {
      host.trackEvent('supabase_sync_manual');
      return syncNow();
    },
  };

  /** Needs a readable connection string. Without one, every copy would fail. */
  const syncsByItself = (stored: IntegrationSettings) =>
    stored.supabase.autoSync && settings.connectionOf(stored) !== '';
  const isDue = (stored: IntegrationSettings) => {
    if (running || !syncsByItself(stored)) return false;
    const { lastSyncAt, intervalMinutes } = stored.supabase;
    const age = Date.now() - Date.parse(lastSyncAt ?? '');
    // A negative age means that the clock was set back; then a copy is due as well.
    return !(age >= 0 && age < intervalMinutes * 60_000);
  };
  const jobs: TimedJob[] = [
    {
      name: "copy to the user's database",
      at: '*/5 * * * *',
      run: () => (isDue(settings.load()) ? syncNow() : undefined),
    },
  ];

  return {
    handlers,
    jobs,

    /**
     * Call this after an agent has worked. Agents that end shortly after one another lead to a single copy.
     */
    syncSoon(delayMs = AFTER_RUN_MS): void {
      const isWanted = () => syncsByItself(settings.load());
      if (!isWanted()) return;
      clearTimeout(soon);
      soon = setTimeout(() => {
        // The user may have changed the settings in the meantime.
        if (isWanted()) void syncNow();
      }, delayMs).unref();
    },

    close(): void {
      clearTimeout(soon);
      stop('Tarvo AI was closed during the sync.');
    },
  };
}
