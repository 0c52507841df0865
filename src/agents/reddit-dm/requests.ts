// Requests for "Find people in this thread": the next runs take people only from there, and the thread is
// suggested again later.

import { type AgentTools, peopleWanted } from '../../engine/engine.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import { type Handlers, orRefusal, tryOrLog } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { findAgent, type Store } from '../../store/store.ts';
import { collectRecentRedditThreads } from './known-people.ts';
import { kind } from './state.ts';

const NO_THREAD =
  "That doesn't look like a Reddit post link. Paste a post URL (reddit.com/r/<sub>/comments/...) or a Share link (reddit.com/r/<sub>/s/...).";
const LONGEST_NOTE = 1000;

export function threadRequests(
  { host, searchNow }: Pick<AgentTools, 'host' | 'searchNow'>,
  { outreach, store }: { outreach: Outreach; store: Store },
): Handlers {
  /**
   * The post to which a share link leads, from an earlier look-up or a new one. If neither works, the browser
   * opens the link itself.
   */
  const postBehind = async (agentId: string, shareUrl: string): Promise<string> =>
    outreach.lookupThreadByShare(agentId, shareUrl) ?? (await reddit.resolveShareUrl(shareUrl)) ?? shareUrl;

  return {
    async 'find-prospects-from-thread'({ agentId, url, count, note }) {
      // An unknown id gives undefined here, which also differs from the platform, so missing
      // agents and agents of another platform get the same refusal.
      if (findAgent(store, agentId)?.platform !== kind.platform)
        return { ok: false, error: 'Agent not found' };
      const link = reddit.parseThreadLink(url);
      if (!link.ok) return { ok: false, error: NO_THREAD };
      const shareUrl = link.kind === 'share' ? link.url : undefined;
      // Only share links need a look-up; a direct post link is used as parsed. The result may
      // still be the share link itself, when nothing could resolve it.
      const thread = shareUrl ? await postBehind(agentId, shareUrl) : link.url;
      const batchCount = peopleWanted(count, 5, 100);
      // Trimming before the cut keeps leading blanks from using up the 1000 characters. A missing
      // or blank note ends as undefined, so `has_note` below is false for it.
      const batchNote =
        String(note ?? '')
          .trim()
          .slice(0, LONGEST_NOTE) || undefined;
      tryOrLog('a thread to search', () =>
        outreach.recordThreadSource({
          agentId,
          url: thread,
          shareUrl,
          subreddit: link.subreddit || undefined,
          note: batchNote,
          requested: batchCount,
        }),
      );
      // `share_resolved` is true only for a share link that led to another address. It is false
      // both for direct links and for share links that stayed as they were.
      host.trackEvent('dm_source_from_thread_clicked', {
        agent_id: agentId,
        count_requested: batchCount,
        has_note: batchNote !== undefined,
        link_kind: link.kind,
        share_resolved: shareUrl !== undefined && thread !== shareUrl,
      });
      return searchNow(agentId, { threadOverride: thread, batchCount, batchNote });
    },

    'get-thread-suggestions': orRefusal(
      (wish) => {
        // Without an agent id there are no recent threads, and so no thread below is marked as
        // used.
        const recent = wish?.agentId ? outreach.listRecentThreads(wish.agentId, 10) : [];
        const used = new Set(recent.map(({ url }) => url));
        // These threads come from the reply agents in the store, while the mark compares them with
        // the ten recent threads of the requesting agent. An older search therefore does not count
        // as used, and addresses must match exactly.
        const commented = collectRecentRedditThreads(store, 20).map((thread) => ({
          ...thread,
          alreadyUsed: used.has(thread.url),
        }));
        return { ok: true, recent, commented };
      },
      { recent: [], commented: [] },
    ),
  };
}
