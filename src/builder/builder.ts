// Building, changing and trying out agents.

import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { applyAgentPatch } from './apply-patch.ts';
import { redditDmCompanionRequests } from './companions/reddit-dm.ts';
import { xReplyCompanionRequests } from './companions/x-reply.ts';
import { onboardingRequests } from './onboarding.ts';
import { companyRequests } from './remembered-company.ts';

export interface Builder {
  handlers: Handlers;
}

export interface BuilderOptions {
  startAgentScheduler(agentId: string): unknown;
}

export function createBuilder(host: Host, options: BuilderOptions): Builder {
  return {
    handlers: {
      'apply-agent-patch': applyAgentPatch(host),
      ...companyRequests(host),
      ...onboardingRequests(host, options),
      ...redditDmCompanionRequests(host),
      ...xReplyCompanionRequests(host, options),
    },
  };
}
