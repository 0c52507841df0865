// Finds the agent that writes to promising commenters of a Reddit Post agent. Uses one for the same brand, or
// creates a new one, paused and with low limits.

import {
  type Agent,
  type AiSettings,
  type DefaultAiSettings,
  type Handlers,
  MODEL_SETTINGS,
  messageOf,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';

/**
 * The settings that say which model is used and how it is reached. They are copied as a group,
 * since a key is of use only with its provider and address.
 */
const AI_SETTINGS: (keyof AiSettings)[] = ['aiProvider', 'apiKey', 'customBaseUrl', ...MODEL_SETTINGS];

/**
 * Can be repeated: a second call finds the agent linked by the first and reports `created: false`.
 */
export function redditDmCompanionRequests(host: Host): Handlers {
  const { store } = host;
  return {
    'ensure-reddit-dm-companion'(agentId) {
      try {
        const agents = store.loadAgents();
        const source = agents.find(({ id, platform }) => id === agentId && platform === 'reddit-post');
        if (!source) return { ok: false, error: 'Save the Reddit Post agent before creating its DM agent.' };
        const found = findCompanion(agents, source);
        const companion = found ?? buildCompanion(source, store.loadDefaults().ai);
        // `source` is an element of `agents`, so this change is stored by the save below, together
        // with a new companion. One save means that neither is stored without the other.
        source.linkedRedditDmAgentId = companion.id;
        store.saveAgents(found ? agents : [...agents, companion]);
        host.broadcastCalendarUpdate({ agentsChanged: true });
        host.trackEvent(found ? 'reddit_dm_companion_linked' : 'reddit_dm_companion_created', {
          agent_id: companion.id,
          source_agent_id: source.id,
          scheduler_on: false,
        });
        // A companion built here is complete and needs no set-up; one that was found may still be
        // a draft.
        return {
          ok: true,
          created: !found,
          agentId: companion.id,
          agentName: companion.personaName ?? '',
          needsSetup: companion.isDraft === true || companion.onboardingComplete !== true,
          linkedRedditDmAgentId: companion.id,
        };
      } catch (error) {
        return { ok: false, error: messageOf(error) || 'Could not create the Reddit DM agent.' };
      }
    },
  };
}

/** The linked agent, or else the first of the same brand, even if its set-up is not finished. */
function findCompanion(agents: readonly Agent[], source: Agent): Agent | undefined {
  // A link to a deleted agent matches nothing, and the search goes on by brand.
  const candidates = agents.filter(({ platform }) => platform === 'reddit-dm');
  return (
    candidates.find(({ id }) => id === source.linkedRedditDmAgentId) ??
    candidates.find((candidate) => isSameBrand(source, candidate))
  );
}

/** Compares the product's address; without one its description; without that the names. */
function isSameBrand(one: Agent, other: Agent): boolean {
  const ways = [
    (agent: Agent) => productHost(agent.productUrl),
    (agent: Agent) => plainWords(agent.productDesc),
    (agent: Agent) => plainWords(agent.personaName),
  ];
  // Takes the first way that gives a text for both agents. If only one has an address, the
  // descriptions decide. Once two addresses exist, they alone count: different hosts mean
  // different brands, even under the same name.
  const decisive = ways.find((way) => way(one) && way(other)) ?? ways[2];
  return decisive(one) === decisive(other);
}

function productHost(address = ''): string {
  const text = address.trim();
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`);
  return url?.hostname.replace(/^www\./, '') ?? '';
}

/**
 * "Blue-Sky  Bakery!" becomes "blue sky bakery". Letters, marks and digits of every script are
 * kept, so names in other alphabets can be compared too.
 */
const plainWords = (text = '') =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** The agent's model settings, with those for new agents as defaults. */
function inheritedAi(source: Agent, defaults: DefaultAiSettings | null = {}): AiSettings {
  // Empty values are left out, or they would overwrite the defaults in the spread below.
  const own = Object.fromEntries(AI_SETTINGS.flatMap((name) => (source[name] ? [[name, source[name]]] : [])));
  const ai: AiSettings = { ...defaults, ...own };
  // A key is never sent to another company or address than it was entered for.
  const isOther = source.aiProvider && source.aiProvider !== defaults?.aiProvider;
  // Key and address are replaced together. An agent with its own key but no address gets an empty
  // address, not the default one, which would receive that key.
  if (isOther || source.apiKey || source.customBaseUrl) {
    ai.apiKey = source.apiKey ?? '';
    ai.customBaseUrl = source.customBaseUrl ?? '';
  }
  // If neither the agent nor the defaults name a provider, a fixed one is used, with an empty key.
  return ai.aiProvider ? ai : { ...ai, aiProvider: 'tarvo-ai', apiKey: '' };
}

/**
 * Stores nothing itself. `now` is a parameter so that the result can be repeated: 1000 gives the
 * id "agent-1000-reddit-dm". Lists are copied, so that a later change to one agent's list leaves
 * the other's alone.
 */
export function buildCompanion(
  source: Agent,
  defaults: DefaultAiSettings | null = {},
  now = Date.now(),
): Agent {
  const { personaBio = '', productDesc = '', productUrl = '', generatedPersona = '' } = source;
  // A name of spaces only becomes empty, and the texts below then use "Brand" or "this brand".
  const name = source.personaName?.trim();
  return {
    ...inheritedAi(source, defaults),
    id: `agent-${now}-reddit-dm`,
    platform: 'reddit-dm',
    personaName: `${name || 'Brand'} Reddit DM`,
    personaBio,
    productDesc,
    productUrl,
    generatedPersona,
    redditUsername: source.redditUsername ?? '',
    subreddits: [...(Array.isArray(source.subreddits) ? source.subreddits : [])],
    keywords: [...(Array.isArray(source.keywords) ? source.keywords : [])],
    threadUrls: [],
    icpDescription:
      source.icpDescription ||
      `People who leave substantive comments on ${name || 'this brand'}'s Reddit posts and whose comment or profile shows a genuine need for ${productDesc.trim() || 'the product'}. Prioritize people actively describing the problem or working on a relevant project. Exclude bots, competitors, recruiters, and unrelated commenters.`,
    ...(source.icpProfile && { icpProfile: source.icpProfile }),
    messageGoal: 'Start a helpful conversation with qualified people who commented on our Reddit posts.',
    dmTone: source.dmTone || source.replyTone || 'warm and direct',
    linkMode: 'earn',
    sourceCommenters: true,
    sourceOriginalPosters: false,
    dailyProspectGoal: 8,
    prospectsPerCycle: 3,
    minFitScore: 55,
    reviewDraftCap: 10,
    postFreqHrs: 24,
    approvalMode: 'manual',
    schedulerOn: false,
    onboardingComplete: true,
    isDraft: false,
    createdFromRedditPostAgentId: source.id,
  };
}
