// Agents as the pages get them.

import type { EventPayload, LiveAgent } from '../../src/shared/shared.ts';

export function agent(id: string, fields: Partial<LiveAgent> = {}): LiveAgent {
  return {
    id,
    platform: 'reddit-reply',
    personaName: id,
    state: { date: '2026-03-05', log: [] },
    schedulerOn: false,
    nextRunAt: null,
    ...fields,
  } as LiveAgent;
}

/** The data that the main page gets after it has loaded. */
export function initial(
  agents: LiveAgent[],
  fields: Partial<EventPayload<'init'>> = {},
): EventPayload<'init'> {
  return {
    agents,
    user: { name: 'Ada Lind', email: 'ada@northwind.example' },
    highlightAgentId: null,
    openOutreachAgentId: null,
    openActionsAgentId: null,
    ...fields,
  };
}
