// Writes to people on Reddit, one message at a time and only what the user has reviewed.

import type { AgentModule, RunOptions } from '../../engine/engine.ts';
import { type Agent, type RedditDmConfig, readSettings } from '../../shared/shared.ts';
import { createMessenger, type MessengerServices } from './messenger.ts';
import { loadState, type State, saveState } from './state.ts';

export function createRedditDm(services: MessengerServices): AgentModule<RedditDmConfig, State> {
  return { loadState, saveState, settings, messenger: createMessenger(services) };
}

function settings(agent: Agent, { force = false }: RunOptions) {
  const { persona, config } = readSettings('reddit-dm', agent);
  const met = { engagedRedditUsers: [], agentNames: {} };
  return { persona, config: { ...config, ...met, agentId: agent.id, force } };
}
