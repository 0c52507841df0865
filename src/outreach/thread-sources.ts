// The Reddit threads in which users let an agent look for people. They are suggested again for a while.

import { DAY, type ThreadSuggestions } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { given, isoTime, rowLimit } from './values.ts';

const KEPT_FOR = 90 * DAY;

export interface ThreadRequest {
  agentId: string;
  url: string;
  /** The share link that leads to `url`. */
  shareUrl?: string | null;
  title?: string | null;
  subreddit?: string | null;
  /** What the user wants to say to the people of this thread. */
  note?: string | null;
  requested?: number | null;
}

interface ThreadFacts {
  title?: string | null;
  subreddit?: string | null;
}

/** A row of the table `thread_sources`. */
interface ThreadRow {
  agent_id: string;
  url: string;
  share_url: string | null;
  title: string | null;
  subreddit: string | null;
  note: string | null;
  requested: number | null;
  found: number | null;
  use_count: number | null;
  last_used_at: string | null;
}

export type RecentThread = ThreadSuggestions['recent'][number];

export function createThreadSources({ getDb }: Connection) {
  const find = (agentId: string, url: string) =>
    getDb().get<ThreadRow>('SELECT * FROM thread_sources WHERE agent_id = ? AND url = ?', agentId, url);

  const patchThreadSource = (agentId: string, url: string, { title, subreddit }: ThreadFacts = {}): void => {
    getDb().run(
      `UPDATE thread_sources SET title = coalesce(?, title), subreddit = coalesce(?, subreddit)
       WHERE agent_id = ? AND url = ?`,
      given(title),
      given(subreddit),
      agentId,
      url,
    );
  };

  /** The same thread was requested under two addresses. Keeps the later request, and adds up the numbers. */
  const merge = (from: ThreadRow, into: ThreadRow) => {
    getDb().run(
      `UPDATE thread_sources SET share_url = ?, note = ?, use_count = ?, found = ?, last_used_at = ?
       WHERE agent_id = ? AND url = ?`,
      given(into.share_url) ?? given(from.share_url) ?? from.url,
      given(from.note) ?? into.note,
      (into.use_count ?? 0) + (from.use_count ?? 0),
      (into.found ?? 0) + (from.found ?? 0),
      isoTime(),
      into.agent_id,
      into.url,
    );
    getDb().run('DELETE FROM thread_sources WHERE agent_id = ? AND url = ?', from.agent_id, from.url);
  };

  return {
    patchThreadSource,

    /** Stores that the user asked for people from a thread. */
    recordThreadSource(request: ThreadRequest): void {
      const db = getDb();
      db.run(RECORD, {
        agentId: request.agentId,
        url: request.url,
        shareUrl: given(request.shareUrl),
        title: given(request.title),
        subreddit: given(request.subreddit),
        note: given(request.note),
        requested: given(request.requested),
        now: isoTime(),
      });
      db.run('DELETE FROM thread_sources WHERE last_used_at < ?', isoTime(Date.now() - KEPT_FOR));
    },

    /**
     * Call this when a share link turned out to lead to a known post. The thread is then stored under the
     * post's own address.
     */
    resolveThreadSource(agentId: string, fromUrl: string, toUrl: string, facts: ThreadFacts = {}): void {
      if (!fromUrl || !toUrl || fromUrl === toUrl) return;
      getDb().transaction(() => {
        const from = find(agentId, fromUrl);
        if (!from) return;
        const known = find(agentId, toUrl);
        if (known) merge(from, known);
        else {
          getDb().run(
            'UPDATE thread_sources SET url = ?, share_url = ? WHERE agent_id = ? AND url = ?',
            toUrl,
            given(from.share_url) ?? fromUrl,
            agentId,
            fromUrl,
          );
        }
        patchThreadSource(agentId, toUrl, facts);
      });
    },

    bumpThreadFound(agentId: string, url: string, found: number): void {
      getDb().run(
        'UPDATE thread_sources SET found = coalesce(found, 0) + ? WHERE agent_id = ? AND url = ?',
        found,
        agentId,
        url,
      );
    },

    /** The known target of a share link, so that it need not be opened again. */
    lookupThreadByShare(agentId: string, shareUrl: string): string | null {
      const row = getDb().get<{ url: string }>(
        'SELECT url FROM thread_sources WHERE agent_id = ? AND share_url = ? AND url <> share_url LIMIT 1',
        agentId,
        shareUrl,
      );
      return row?.url ?? null;
    },

    listRecentThreads: (agentId: string, limit?: number): RecentThread[] =>
      getDb()
        .all<ThreadRow>(
          'SELECT * FROM thread_sources WHERE agent_id = ? ORDER BY last_used_at DESC LIMIT ?',
          agentId,
          rowLimit(limit, 10, Number.MAX_SAFE_INTEGER),
        )
        .map((row) => ({
          url: row.url,
          title: row.title ?? '',
          subreddit: row.subreddit ?? '',
          note: row.note ?? '',
          requested: row.requested ?? 0,
          found: row.found ?? 0,
          useCount: row.use_count || 1,
          lastUsedAt: row.last_used_at ?? '',
        })),
  };
}

const RECORD = `
  INSERT INTO thread_sources (agent_id, url, share_url, title, subreddit, note, requested, found, use_count,
    last_used_at)
  VALUES (:agentId, :url, :shareUrl, :title, :subreddit, :note, :requested, 0, 1, :now)
  ON CONFLICT (agent_id, url) DO UPDATE SET
    share_url = coalesce(excluded.share_url, share_url),
    title = coalesce(excluded.title, title),
    subreddit = coalesce(excluded.subreddit, subreddit),
    note = coalesce(excluded.note, note),
    requested = coalesce(excluded.requested, requested),
    use_count = coalesce(use_count, 0) + 1,
    last_used_at = excluded.last_used_at`;
