// The timed jobs and requests that the kinds of agents add.

import type { AgentModules, AgentServices, AgentTools } from '../engine/engine.ts';

/** Several kinds can share a module, which must be asked only once. */
export function agentServices(modules: AgentModules, tools: AgentTools): Required<AgentServices>[] {
  return [...new Set(Object.values(modules))].map((module) => {
    const { jobs = [], handlers = {} } = module.services?.(tools) ?? {};
    return { jobs, handlers };
  });
}
