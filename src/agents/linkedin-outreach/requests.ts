// Requests that only this agent answers: to search where the user says, to show where it searches by itself,
// and to show whether LinkedIn has limited the account.

import { type AgentTools, peopleWanted, type RunOptions } from '../../engine/engine.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import {
  type Agent,
  draftsCap,
  type Handlers,
  type IpcResult,
  orRefusal,
  platformChannel,
} from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { findAgent, type Store } from '../../store/store.ts';
import { kind, loadState } from './state.ts';

/**
 * Answers requests that carry an agent's id. Both searches check the agent, then the URL, then the
 * room in the draft queue, and the first check that fails becomes the answer; only after that does
 * `searchNow` get options that hold for this one run. The criteria request starts nothing and only
 * reads the agent and its stored state. The safety requests work on the one `linkedinSafety`
 * object of the outreach service, so a resume shows in every later status.
 */
const NO_POST = 'Paste a LinkedIn post URL from linkedin.com/posts/... or linkedin.com/feed/update/...';

export interface RequestServices {
  outreach: Outreach;
  store: Store;
}

/** Why the queue has no room. On LinkedIn the limit also applies to people whom the user asks for. */
export function fullQueue(outreach: Pick<Outreach, 'waitingForUser'>, agent: Agent): string | undefined {
  // Reaching the cap already counts as full: with a cap of 20, 19 waiting drafts let a search
  // begin and 20 refuse it.
  const waiting = outreach.waitingForUser(agent.id);
  const cap = draftsCap(agent);
  return waiting >= cap
    ? `${waiting} drafts wait in your Outreach queue already, and this agent stops at ${cap}. Send or skip some, then search again.`
    : undefined;
}

export function linkedinRequests(
  { host, searchNow }: Pick<AgentTools, 'host' | 'searchNow'>,
  { outreach, store }: RequestServices,
): Handlers {
  const { linkedinSafety } = outreach;

  // Gives undefined for a missing id, an unknown agent and an agent of another platform alike, so
  // callers need a single check and no other kind of agent can start this search.
  function agentOf(agentId: string | undefined): Agent | undefined {
    const agent = agentId ? findAgent(store, agentId) : undefined;
    return agent?.platform === kind.platform ? agent : undefined;
  }

  // The queue is checked before the engine is called, so a refused search opens no page. Otherwise
  // the engine's own answer is passed on unchanged.
  function begin(agent: Agent, options: RunOptions): IpcResult {
    const full = fullQueue(outreach, agent);
    return full ? { ok: false, error: full } : searchNow(agent.id, options);
  }

  /** The job titles that an earlier run found. */
  function foundTitles({ id }: Agent): string[] {
    const { peopleSearch } = loadState(store.getStateFile(id, kind.platform));
    return (peopleSearch?.titleQueries ?? []).filter(Boolean);
  }

  return {
    'find-prospects-from-linkedin-people'({ agentId, url, count }) {
      const agent = agentOf(agentId);
      if (!agent) return { ok: false, error: 'Agent not found' };
      // The normalized URL serves only as a check here; the run gets the URL as the user gave it.
      if (!linkedin.normalizePeopleSearchUrl(String(url ?? ''))) {
        return { ok: false, error: 'That is not a LinkedIn people-search URL.' };
      }
      // Tracked before the queue is checked, so requests that are then refused for a full queue
      // count too. A count that is no number, or 0, is recorded as 1.
      host.trackEvent('dm_find_prospects_clicked', {
        agent_id: agentId,
        platform: agent.platform,
        count_requested: Number(count) || 1,
        source: 'people_url',
      });
      // In `settings`, the URL becomes the only source of this run and the count replaces
      // `prospectsPerCycle`; the agent's saved settings stay as they are.
      return begin(agent, { prospectsOverride: peopleWanted(count, 1, 100), linkedinPeopleUrlOverride: url });
    },

    'find-prospects-from-linkedin-post'({ agentId, url, count }) {
      const agent = agentOf(agentId);
      if (!agent) return { ok: false, error: 'LinkedIn outreach agent not found' };
      // Unlike the people search, this hands on the canonical form, which becomes the only entry
      // in the run's `postUrls`.
      const linkedinPostOverride = linkedin.canonicalPostUrl(String(url ?? ''));
      if (!linkedinPostOverride) return { ok: false, error: NO_POST };
      return begin(agent, { prospectsOverride: peopleWanted(count, 5, 20), linkedinPostOverride });
    },

    'get-linkedin-search-criteria': orRefusal(({ agentId }) => {
      const agent = agentOf(agentId);
      if (!agent) return { ok: false, error: 'Agent not found' };
      // Saved URLs come first, then the titles in the ICP profile, then those an earlier run
      // found; with none of them the answer is 'pending'. URLs that cannot be normalized are
      // dropped, so if that happens to all of them, titles are shown instead.
      const urls = (agent.peopleSearchUrls ?? [])
        .map((url) => linkedin.normalizePeopleSearchUrl(url))
        .filter((url) => url !== undefined);
      if (urls.length > 0) return { ok: true, kind: 'urls', urls };
      const chosen = (agent.icpProfile?.linkedinTitleQueries ?? []).filter(Boolean);
      const titles = chosen.length > 0 ? chosen : foundTitles(agent);
      return { ok: true, kind: titles.length > 0 ? 'titles' : 'pending', titles };
    }),

    'linkedin-safety-status': orRefusal((wish) => ({
      ...linkedinSafety.status(agentOf(wish?.agentId) ?? {}),
      ok: true,
    })),

    // The pause applies to all agents of the account, so each of them may end it.
    'linkedin-safety-resume': orRefusal(({ agentId }) => {
      // Compares the channel and not the platform, so `agentOf` would be too narrow here: it
      // accepts outreach agents only.
      const agent = findAgent(store, agentId);
      if (!agent || platformChannel(agent.platform) !== 'linkedin') {
        return { ok: false, error: 'LinkedIn outreach agent not found' };
      }
      // Must come before the status is read below, so that the answer shows the account after the
      // pause has ended.
      linkedinSafety.resume();
      host.trackEvent('linkedin_safety_resumed', { agent_id: agentId });
      return { ...linkedinSafety.status(agent), ok: true };
    }),
  };
}
