// Finds people on LinkedIn who fit the user's ideal customer, and drafts a first message or an invitation to
// each. Nothing is sent before the user has reviewed it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import type { LinkedinOutreachConfig } from '../../shared/shared.ts';
import { withLinkedInLimits } from '../common/common.ts';
import { directMessages, outreachOf } from '../prospecting/prospecting.ts';
import { findPeople, runCycle } from './cycle.ts';
import type { Profile } from './dossier.ts';
import { createMessenger } from './messenger.ts';
import { fullQueue, linkedinRequests } from './requests.ts';
import { type LinkedInOutreachServices, type OutreachWork, settings } from './settings.ts';
import { kind, loadState, type State, saveState } from './state.ts';
import { generateDraft } from './writing.ts';

export function createLinkedInOutreach(
  services: LinkedInOutreachServices,
): AgentModule<LinkedinOutreachConfig, State> {
  const { outreach, store } = services;
  const account = outreach.linkedinSafety;
  const own = (work: PageWork<LinkedinOutreachConfig>): OutreachWork => ({
    ...work,
    ...services,
    kind,
    people: directMessages(services.outreach, kind.platform, work.agentId),
  });
  const finding = outreachOf<LinkedinOutreachConfig>(services, {
    async find(work) {
      const [message] = await withLinkedInLimits(account, () => findPeople(own(work), 1, { isHasty: true }));
      return message;
    },
    async write(work, { handle, action_type, source_type, source_url, source_context }) {
      const prospect = outreach.getProspect(handle, kind.platform);
      const read = JSON.parse(prospect?.profile_json || '{}') as Partial<Profile>;
      // The stored profile may be outdated: people who were invited may be connections by now.
      const isConnected = action_type === 'direct_message';
      const profile = isConnected ? { ...read, degree: '1st' as const, messageAvailable: true } : read;
      const lead = {
        key: handle,
        profileUrl: prospect?.profile_url ?? '',
        name: prospect?.display_name ?? '',
        headline: profile.headline ?? '',
        hook: source_context ?? '',
        sourceUrl: source_url,
        sourceType: (source_type ?? 'search') as 'search',
      };
      const reasoning = prospect?.score_reasoning ?? '';
      return (await generateDraft({ ...work, ...services }, { lead, profile, reasoning })).draft;
    },
  });
  return {
    loadState,
    saveState,
    settings: (agent, options) => settings(store, agent, options),
    runCycle: (work) => withLinkedInLimits(account, () => runCycle(own(work))),
    outreach: { ...finding, fullQueue: (agent) => fullQueue(outreach, agent) },
    messenger: createMessenger(services),
    services: (tools) => ({ handlers: linkedinRequests(tools, services) }),
  };
}
