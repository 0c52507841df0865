// Finds the agent that replies to people before an X DM agent writes to them. It must be on the same account;
// the user chooses it, or one is created.

import {
  type Agent,
  type DefaultAiSettings,
  type Handlers,
  normHandle,
  orRefusal,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { buildCompanion } from './reddit-dm.ts';

export interface LinkedCompanion {
  /**
   * The whole list, ready to save: the source is replaced by its linked copy, and a created
   * companion stands at the end. When no companion is wanted, it is the caller's own array.
   */
  agents: Agent[];
  /** The DM agent with its link. */
  source: Agent;
  /**
   * Missing only when the source does not engage before messaging.
   */
  companion?: Agent;
  created: boolean;
}

export function xReplyCompanionRequests(
  host: Host,
  { startAgentScheduler }: { startAgentScheduler(agentId: string): unknown },
): Handlers {
  const { store } = host;
  return {
    'configure-x-relationships': orRefusal(({ agentId, engage, follow, linkedAgentId }) => {
      const agents = store.loadAgents();
      const stored = agents.find(({ id, platform }) => id === agentId && platform === 'twitter-dm');
      if (!stored) throw new Error('Save your X outreach agent first.');
      // `stored` is an entry of `agents`, so these three assignments also change the list that is
      // saved below. ensureReplyCompanion throws before any call of saveAgents is reached.
      stored.engageBeforeMessaging = engage === true;
      stored.followQualifiedProspects = follow === true;
      stored.linkedTwitterReplyAgentId = linkedAgentId || null;
      const linked = ensureReplyCompanion(agents, stored, store.loadDefaults().ai);
      const { source: agent, companion, created } = linked;
      if (stored.isDraft && created) {
        // The companion is only created when the set-up is completed, so that an abandoned set-up leaves none
        // behind.
        stored.linkedTwitterReplyAgentId = null;
        // Saves `agents`, not `linked.agents`: the latter holds the new companion and a source
        // that links to it. The caller learns from plannedCompanion that one is still to come.
        store.saveAgents(agents);
        host.broadcastCalendarUpdate({ agentsChanged: true });
        return { ok: true as const, agent: stored, plannedCompanion: true as const };
      }
      store.saveAgents(linked.agents);
      // The companion is saved before its scheduler is started by id. One that was merely found
      // gets no start here.
      if (created && companion) startAgentScheduler(companion.id);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      const named = companion && { companion: { id: companion.id, name: companion.personaName ?? '' } };
      return { ok: true as const, agent, created, ...named };
    }),
  };
}

/** Throws a message for the user when they must choose the companion, or when none can be created. */
export function ensureReplyCompanion(
  agents: Agent[],
  source: Agent,
  defaults: DefaultAiSettings | null = {},
  now = Date.now(),
): LinkedCompanion {
  if (!source.engageBeforeMessaging) return { agents, source, created: false };
  // Candidates are matched by account, so without a handle there is nothing to match, and a new
  // companion would have no account to reply from.
  if (!normHandle(source.twitterHandle)) throw new Error('Add your X account before linking a reply agent.');
  const candidates = replyAgentsOf(agents, source);
  const wanted = source.linkedTwitterReplyAgentId;
  // Without a wanted id, a single candidate is linked without asking, and no candidate leaves this
  // undefined, so that a companion is built. With two, the first is picked here, but the check
  // below throws before it is used.
  const found = wanted ? candidates.find(({ id }) => id === wanted) : candidates[0];
  if (wanted && !found) {
    throw new Error('The linked reply agent is unavailable. Select another reply agent.');
  }
  if (!wanted && candidates.length > 1) throw new Error('Select which X Reply agent to link.');

  const companion = found ?? buildReplyAgent(source, defaults, now);
  // A copy: the caller's source keeps its own link, and only the returned list carries the new
  // one.
  const linked = { ...source, linkedTwitterReplyAgentId: companion.id };
  const others = agents.map((agent) => (agent.id === source.id ? linked : agent));
  return {
    agents: found ? others : [...others, companion],
    source: linked,
    companion,
    created: !found,
  };
}

/** Finished agents that reply from the same account. */
function replyAgentsOf(agents: readonly Agent[], source: Agent): Agent[] {
  const account = normHandle(source.twitterHandle);
  return agents.filter(
    ({ platform, onboardingComplete, twitterHandle }) =>
      (platform === 'twitter-reply' || platform === 'twitter') &&
      onboardingComplete &&
      normHandle(twitterHandle) === account,
  );
}

function buildReplyAgent(source: Agent, defaults: DefaultAiSettings | null, now: number): Agent {
  // The field for a Reddit post agent is dropped, since the origin is stored as
  // createdFromXOutreachAgentId below.
  const { createdFromRedditPostAgentId: _none, ...common } = buildCompanion(source, defaults, now);
  // The fallbacks apply to missing lists only; an empty list of search keywords stays empty.
  // topics and keywords each get their own copy, so changing one leaves the other and the source
  // alone.
  const terms = source.icpProfile?.searchKeywords ?? source.dmKeywords ?? [];
  return {
    ...common,
    id: `agent-${now}-x-reply`,
    platform: 'twitter-reply',
    personaName: `${source.personaName || 'Business'} X Replies`,
    twitterHandle: source.twitterHandle,
    topics: [...terms],
    keywords: [...terms],
    replyTone: source.replyTone || source.dmTone || 'helpful and conversational',
    replyLimitPerDay: 3,
    postLimitPerDay: 0,
    reviewDraftCap: 10,
    approvalMode: 'manual',
    postFreqHrs: 24,
    schedulerOn: true,
    automationMigratedAt: now,
    createdFromXOutreachAgentId: source.id,
  };
}
