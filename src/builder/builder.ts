// Creating and changing agents, in a conversation or setting by setting.

import type { Llm } from '../generation/generation.ts';
import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { applyAgentPatch, type PatchServices } from './apply-patch.ts';
import { builderChat } from './builder-chat.ts';
import { redditDmCompanionRequests } from './companions/reddit-dm.ts';
import { xReplyCompanionRequests } from './companions/x-reply.ts';
import { editChat, type Schedules } from './edit-chat.ts';
import { type LoginAccountServices, loginAccountRequests } from './login-account.ts';
import { onboardingRequests } from './onboarding.ts';
import { companyRequests } from './remembered-company.ts';

export { isOtherServer, patchedNames } from './agent-rules.ts';
export { rememberedCompany } from './remembered-company.ts';
export { createTrials } from './trials/trials.ts';

/**
 * Handlers are keyed by the name of the request that they answer, so the caller can merge them
 * with those of other modules.
 */
export interface Builder {
  handlers: Handlers;
}

/**
 * One object carries what all the features need. Each feature declares a narrower type and sees
 * only its own part, while the interview gets just the model.
 */
export interface BuilderServices extends PatchServices, LoginAccountServices {
  llm: Llm;
  schedules: Schedules;
}

/**
 * Only assembles the table; the work starts when a handler is called. The groups are spread into
 * one object, so if two of them used the same request name, the later one would silently win.
 */
export function createBuilder(host: Host, services: BuilderServices): Builder {
  return {
    handlers: {
      'agent-builder-chat': builderChat(host, services.llm),
      'agent-edit-chat': editChat(host, services),
      'apply-agent-patch': applyAgentPatch(host, services),
      ...companyRequests(host),
      ...loginAccountRequests(host, services),
      ...onboardingRequests(host, services),
      ...redditDmCompanionRequests(host),
      ...xReplyCompanionRequests(host, services),
    },
  };
}
