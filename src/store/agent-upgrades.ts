// Converts agents that were stored by earlier versions. Each rule changes an agent at most once.

import {
  type AccountSettings,
  type Agent,
  accountOn,
  platformFacts,
  SETTINGS,
  type SettingFacts,
  settingsReadImages,
  watchedSite,
} from '../shared/shared.ts';

type Stored = Record<string, unknown>;

const DAY_MINUTES = 1440;

/** The agents in a parsed `config.json`; undefined when it is not a file of this application. */
export function agentsOfFile(file: Stored): Agent[] | undefined {
  if (file.version === 2) {
    if (!Array.isArray(file.agents)) return undefined;
    return file.agents.filter((agent) => agent && typeof agent === 'object').flatMap(splitXAgent);
  }
  // Before there could be several agents, the file contained a single one, always for X.
  const { version = 1, platform: _platform, defaults: _defaults, ...agent } = file;
  return version === 1 && agent.onboardingComplete ? [{ ...agent, id: 'agent-default' } as Agent] : undefined;
}

/** Splits an X agent that both posted and replied into two agents. */
function splitXAgent(agent: Agent): Agent[] {
  if (agent.platform !== 'twitter') return [agent];
  return [
    { ...agent, id: `${agent.id}-post`, platform: 'twitter-post' },
    { ...agent, id: `${agent.id}-reply`, platform: 'twitter-reply' },
  ];
}

export function upgradeAgents(agents: Agent[]): { agents: Agent[]; changed: boolean } {
  const upgraded = upgradeWatchLinks(agents.map(fillIn));
  return { agents: upgraded, changed: upgraded.some((agent, index) => agent !== agents[index]) };
}

/** Returns the same object when nothing was missing. */
function fillIn(agent: Agent): Agent {
  const { account } = platformFacts(agent.platform) ?? {};
  const known = account && accountIn(agent, account.setting);
  const wanted: Partial<Agent> = { ...known, ...rulesOf(agent) };
  const stale = Object.entries(wanted).some(([name, value]) => agent[name] !== value);
  return stale ? { ...agent, ...wanted } : agent;
}

/** Some people entered the address of their profile. The agent could then not recognise its own account. */
function accountIn(agent: Agent, setting: keyof AccountSettings): Partial<Agent> {
  const stored = agent[setting];
  if (typeof stored !== 'string' || !stored.includes('/')) return {};
  const settings: Partial<Record<string, SettingFacts>> = SETTINGS[agent.platform];
  return { [setting]: settings[setting]?.clean?.(stored) || stored };
}

function rulesOf(agent: Agent): Partial<Agent> {
  // While an agent is being set up, the user has not been asked yet. A stored value would count as their
  // answer.
  if (platformFacts(agent.platform)?.purpose === 'reply') return agent.isDraft ? {} : replyDefaults(agent);
  if (agent.platform === 'reddit-post') return agent.isDraft ? {} : redditPostRules(agent);
  return agent.platform === 'email-outreach' ? { isOutreachProfile: true, schedulerOn: false } : {};
}

function replyDefaults(agent: Agent): Partial<Agent> {
  return {
    agentGoal: agent.agentGoal || 'build-authority',
    brandMentionMode: agent.brandMentionMode || (agent.productMentionEnabled === true ? 'relevant' : 'off'),
    visionEnabled: agent.visionEnabled ?? settingsReadImages(agent),
  };
}

/** Subreddits ban accounts that post often, so looser settings of earlier versions are tightened. */
function redditPostRules(agent: Agent): Partial<Agent> {
  const rule = agent.automationSchedule;
  return {
    approvalMode: 'manual',
    redditPostDraftsPerRun: 2,
    redditPostCooldownDays: Math.max(7, Number(agent.redditPostCooldownDays) || 0),
    inspirationUrls: Array.isArray(agent.inspirationUrls) ? agent.inspirationUrls : [],
    postFreqHrs: agent.postFreqHrs === 168 ? 168 : 24,
    ...(rule &&
      rule.frequencyMinutes < DAY_MINUTES && {
        automationSchedule: { ...rule, frequencyMinutes: DAY_MINUTES, revision: (rule.revision ?? 0) + 1 },
      }),
  };
}

const POSTING: Partial<Record<string, ReturnType<typeof watchedSite>>> = {
  'twitter-post': 'twitter',
  'threads-post': 'threads',
};

/**
 * Replies to the user's posts used to be watched through a link from the post agent to a reply agent. Now the
 * reply agent of the account does it alone. Accounts that were watched before are still watched.
 */
function upgradeWatchLinks(agents: Agent[]): Agent[] {
  const watching = new Set<string>();
  for (const agent of agents) {
    const site = POSTING[agent.platform];
    if (!site || !agent.ownedPostReplyNurtureEnabled) continue;
    const linked = agents.find(
      (other) => other.id === agent.linkedReplyAgentId && watchedSite(other) === site,
    );
    if (linked && accountOn(site, linked) === accountOn(site, agent)) watching.add(linked.id);
  }
  return agents.map((agent) => {
    if (
      POSTING[agent.platform] &&
      ('ownedPostReplyNurtureEnabled' in agent || 'linkedReplyAgentId' in agent)
    ) {
      const { ownedPostReplyNurtureEnabled: _switch, linkedReplyAgentId: _link, ...rest } = agent;
      return rest as Agent;
    }
    return watching.has(agent.id) && agent.watchOwnPostReplies !== true
      ? { ...agent, watchOwnPostReplies: true }
      : agent;
  });
}
