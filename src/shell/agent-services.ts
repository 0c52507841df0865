// The jobs and requests that kinds of agents bring along.

import type { AgentModules, AgentServices, AgentTools } from '../engine/engine.ts';

/** Several kinds can share a module, which is asked once. */
export function agentServices(modules: AgentModules, tools: AgentTools): Required<AgentServices>[] {
  return [...new Set(Object.values(modules))].map((module) => {
    const { jobs = [], handlers = {} } = module.services?.(tools) ?? {};
    return { jobs, handlers };
  });
}
