// "Find people now": each request puts one run of the agent into the run queue and answers at once; with a source
// that the user names the run works on nothing else.

import { type Engine, type RunOptions, type SearchingServices, searchNow } from '../engine/engine.ts';
import type { Outreach } from '../outreach/outreach.ts';
import {
  type Agent,
  type DmKey,
  draftsCap,
  type Handlers,
  type IpcResult,
  type LinkedinOutreachState,
  messageOf,
  orRefusal,
} from '../shared/shared.ts';
import { linkedin, reddit } from '../sites/sites.ts';
import { collectRecentRedditThreads, findAgent, type Host } from '../store/store.ts';

const WRITERS: readonly string[] = [
  'twitter-dm',
  'instagram-dm',
  'reddit-dm',
  'linkedin-outreach',
] satisfies DmKey[];

const NO_THREAD =
  "That doesn't look like a Reddit post link. Paste a post URL (reddit.com/r/<sub>/comments/...) or a Share link (reddit.com/r/<sub>/s/...).";
const NO_POST = 'Paste a LinkedIn post URL from linkedin.com/posts/... or linkedin.com/feed/update/...';

export interface FindingServices extends SearchingServices {
  outreach: Outreach;
  engine: SearchingServices['engine'] & Pick<Engine, 'loadAgentState'>;
}

export function createFinding(host: Host, services: FindingServices): Handlers {
  const { outreach, engine } = services;
  const { store, trackEvent } = host;

  const agentOf = (agentId: string, ...kinds: readonly string[]): Agent | undefined => {
    const agent = findAgent(store, agentId);
    return agent && kinds.includes(agent.platform) ? agent : undefined;
  };

  /** On LinkedIn the queue's limit holds for everybody, and a run would end at once. */
  function fullQueue(agentId: string): string | undefined {
    const agent = agentOf(agentId, 'linkedin-outreach');
    if (!agent) return undefined;
    const { pending, approved } = outreach.stats(agentId);
    const waiting = pending + approved;
    return waiting >= draftsCap(agent)
      ? `${waiting} drafts wait in your Outreach queue already, and this agent stops at ${draftsCap(agent)}. Send or skip some, then search again.`
      : undefined;
  }

  function begin(agentId: string, options: RunOptions): IpcResult {
    const full = fullQueue(agentId);
    if (full) return { ok: false, error: full };
    return searchNow(host, services, agentId, options);
  }

  const clicked = ({ id, platform }: Agent, count: unknown, more = {}) =>
    trackEvent('dm_find_prospects_clicked', {
      agent_id: id,
      platform,
      count_requested: Number(count) || 1,
      ...more,
    });

  return {
    'find-prospects-now'({ agentId, count }) {
      const agent = agentOf(agentId, ...WRITERS);
      if (!agent) return { ok: false, error: 'Agent not found' };
      clicked(agent, count);
      return begin(agentId, { prospectsOverride: between(count, 1, 100) });
    },

    'find-prospects-from-linkedin-people'({ agentId, url, count }) {
      const agent = agentOf(agentId, 'linkedin-outreach');
      if (!agent) return { ok: false, error: 'Agent not found' };
      if (!linkedin.normalizePeopleSearchUrl(String(url ?? ''))) {
        return { ok: false, error: 'That is not a LinkedIn people-search URL.' };
      }
      clicked(agent, count, { source: 'people_url' });
      return begin(agentId, {
        prospectsOverride: between(count, 1, 100),
        linkedinPeopleUrlOverride: url,
      });
    },

    async 'find-prospects-from-thread'({ agentId, url, count, note }) {
      if (!agentOf(agentId, 'reddit-dm')) return { ok: false, error: 'Agent not found' };
      const link = reddit.parseThreadLink(url);
      if (!link.ok) return { ok: false, error: NO_THREAD };
      const shareUrl = link.kind === 'share' ? link.url : undefined;
      const thread = shareUrl ? await postBehind(agentId, shareUrl) : link.url;
      const batchCount = between(count, 5, 100);
      const batchNote =
        String(note ?? '')
          .trim()
          .slice(0, 1000) || undefined;
      try {
        outreach.recordThreadSource({
          agentId,
          url: thread,
          shareUrl,
          subreddit: link.subreddit || undefined,
          note: batchNote,
          requested: batchCount,
        });
      } catch (error) {
        console.warn(`[outreach] thread source record failed: ${messageOf(error)}`);
      }
      trackEvent('dm_source_from_thread_clicked', {
        agent_id: agentId,
        count_requested: batchCount,
        has_note: batchNote !== undefined,
        link_kind: link.kind,
        share_resolved: shareUrl !== undefined && thread !== shareUrl,
      });
      return begin(agentId, { threadOverride: thread, batchCount, batchNote });
    },

    'find-prospects-from-linkedin-post'({ agentId, url, count }) {
      if (!agentOf(agentId, 'linkedin-outreach')) {
        return { ok: false, error: 'LinkedIn outreach agent not found' };
      }
      const linkedinPostOverride = linkedin.canonicalPostUrl(String(url ?? ''));
      if (!linkedinPostOverride) return { ok: false, error: NO_POST };
      return begin(agentId, { prospectsOverride: between(count, 5, 20), linkedinPostOverride });
    },

    'get-linkedin-search-criteria': orRefusal(({ agentId }) => {
      const agent = agentOf(agentId, 'linkedin-outreach');
      if (!agent) return { ok: false, error: 'Agent not found' };
      const urls = (agent.peopleSearchUrls ?? [])
        .map((url) => linkedin.normalizePeopleSearchUrl(url))
        .filter((url) => url !== undefined);
      if (urls.length > 0) return { ok: true, kind: 'urls', urls };
      const chosen = (agent.icpProfile?.linkedinTitleQueries ?? []).filter(Boolean);
      const titles = chosen.length > 0 ? chosen : foundTitles(agent);
      return { ok: true, kind: titles.length > 0 ? 'titles' : 'pending', titles };
    }),

    'get-thread-suggestions': orRefusal(
      (wish) => {
        const recent = wish?.agentId ? outreach.listRecentThreads(wish.agentId, 10) : [];
        const used = new Set(recent.map(({ url }) => url));
        const commented = collectRecentRedditThreads(store, 20).map((thread) => ({
          ...thread,
          alreadyUsed: used.has(thread.url),
        }));
        return { ok: true, recent, commented };
      },
      { recent: [], commented: [] },
    ),
  };

  /** Where it led the last time, else where it leads now; the browser opens one that leads nowhere. */
  async function postBehind(agentId: string, shareUrl: string): Promise<string> {
    return (
      outreach.lookupThreadByShare(agentId, shareUrl) ?? (await reddit.resolveShareUrl(shareUrl)) ?? shareUrl
    );
  }

  /** Of an earlier run. */
  function foundTitles(agent: Agent): string[] {
    try {
      const { peopleSearch } = engine.loadAgentState(agent) as LinkedinOutreachState;
      return (peopleSearch?.titleQueries ?? []).filter(Boolean);
    } catch {
      return [];
    }
  }
}

/** From 1 up to `most`; `usual` when there is no number. */
function between(count: unknown, usual: number, most: number): number {
  return Math.min(Math.max(Math.round(Number(count)) || usual, 1), most);
}
