// The agent's settings as a run reads them, including what the user wants from this run and what other agents
// know.

import type { RunOptions } from '../../engine/engine.ts';
import { suppressedSlugs } from '../../outreach/outreach.ts';
import {
  type Agent,
  type ContextPersona,
  type LinkedinOutreachConfig,
  linkedinSources,
  readSettings,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import type { Prospecting, ProspectingServices } from '../prospecting/prospecting.ts';
import { collectEngagedLinkedInProfiles } from './known-people.ts';

export interface LinkedInOutreachServices extends ProspectingServices {
  store: Store;
}

/** A run, or a search for one person. */
export type OutreachWork = Prospecting<LinkedinOutreachConfig> & Pick<LinkedInOutreachServices, 'store'>;

export function settings(
  store: LinkedInOutreachServices['store'],
  agent: Agent,
  options: RunOptions = {},
): { persona: Partial<ContextPersona>; config: LinkedinOutreachConfig } {
  const { persona, config } = readSettings('linkedin-outreach', agent);
  const { force = false, prospectsOverride } = options;
  return {
    persona,
    config: {
      ...config,
      agentId: agent.id,
      force,
      prospectsOverride,
      ...(prospectsOverride && { prospectsPerCycle: prospectsOverride }),
      discoverySources: linkedinSources(agent),
      ...onlySource(options),
      suppressedProfiles: suppressedSlugs(store.loadDefaults().linkedinSuppression),
      engagedLinkedInProfiles: collectEngagedLinkedInProfiles(store, agent.linkedinHandle ?? '', agent.id),
    },
  };
}

/** The source that the user chose for this one run, in place of the agent's own. */
function onlySource(options: RunOptions): Partial<LinkedinOutreachConfig> {
  const only = (source: string) => ({ discoverySources: [source], explicitSourceRun: true });
  const { linkedinPostOverride: post, linkedinPeopleUrlOverride: search } = options;
  if (post) return { ...only('posts'), postUrls: [post] };
  if (search) return { ...only('people'), peopleSearchUrls: [search] };
  if (options.linkedinTopicOverride) return { ...only('topics'), postUrls: [] };
  return options.linkedinPeopleOverride ? only('people') : {};
}
