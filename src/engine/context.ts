// Creates the settings with which an agent works, so that runs, drafts, trials and rewrites all use the same.
// They are created again for each call, so the receiver may change them.

import type { AgentBrowser } from '../browser/browser.ts';
import { buildTargetingContext, effectiveAi, loadMemory, visionCacheDir } from '../generation/generation.ts';
import type { Outreach } from '../outreach/outreach.ts';
import {
  type Agent,
  type AgentContext,
  AI_PROVIDERS,
  type AiSettings,
  type CommonConfig,
  MODEL_SETTINGS,
  type ModelSettings,
  normalizeBaseUrl,
  normalizePlatform,
  providerOf,
  tryOrLog,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { type AgentModules, moduleFor } from './contract/module.ts';
import type { RunOptions } from './contract/run-options.ts';

export interface ContextServices {
  modules: AgentModules;
  outreach: Pick<Outreach, 'xRelationships'>;
  browser: Pick<AgentBrowser, 'legacy' | 'newHiddenPage'>;
}

export type BuildAgentContext = (agent: Agent, options?: RunOptions) => AgentContext;

export function createContextBuilder(host: Host, services: ContextServices): BuildAgentContext {
  const { modules, browser } = services;

  return function buildAgentContext(agent, options = {}) {
    const own = moduleFor(modules, agent.platform)?.settings(agent, options);
    const config: CommonConfig = {
      ...modelSettings(effectiveAi(host, agent)),
      webResearchEnabled: agent.webResearchEnabled || false,
      researchGoal: agent.researchGoal || '',
      safeSearch: agent.safeSearch !== false,
      includeResearchUrl: agent.includeResearchUrl !== false,
      visionCacheDir: visionCacheDir(host.store),
      targetingContext: loadTargetingContext(host, agent),
      ...(!browser.legacy && { newPage: async () => (await browser.newHiddenPage()).page }),
    };
    return {
      persona: {
        name: agent.personaName || 'Agent',
        bio: agent.generatedPersona || agent.personaBio || '',
        ...own?.persona,
      },
      // The module knows the type of the agent's own settings, which is lost here.
      config: host.session.withTarvoAi({ ...config, ...own?.config } as AgentContext['config']),
    };
  };
}

/** What the agent learned from rejected posts about choosing targets; empty when there is nothing yet. */
function loadTargetingContext(
  { store }: Pick<Host, 'store'>,
  { id, platform }: Pick<Agent, 'id' | 'platform'>,
): string {
  const read = () => buildTargetingContext(loadMemory(store.getMemoryFile(id)), normalizePlatform(platform));
  return tryOrLog('what an agent learned', read) ?? '';
}

function modelSettings(ai: AiSettings) {
  const provider = providerOf(ai.aiProvider);
  const models = Object.fromEntries(MODEL_SETTINGS.map((name) => [name, ai[name] || '']));
  return {
    ...(models as Required<ModelSettings>),
    provider,
    apiKey: ai.apiKey || '',
    ollamaModel: ai.ollamaModel || AI_PROVIDERS.ollama.defaultModel,
    customBaseUrl: normalizeBaseUrl(ai.customBaseUrl),
    visionEnabled: ai.visionEnabled,
  } satisfies Partial<CommonConfig>;
}
