// Building, changing and trying out agents.

import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { applyAgentPatch } from './apply-patch.ts';
import { companyRequests } from './remembered-company.ts';

export interface Builder {
  handlers: Handlers;
}

export function createBuilder(host: Host): Builder {
  return { handlers: { 'apply-agent-patch': applyAgentPatch(host), ...companyRequests(host) } };
}
