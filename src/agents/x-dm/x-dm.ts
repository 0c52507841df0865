// Writes to people on X, one message at a time and only what the user has reviewed.

import type { AgentModule, RunOptions } from '../../engine/engine.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import { type Agent, readSettings, todayKey, type XDmConfig, type XDmState } from '../../shared/shared.ts';
import { stateFile } from '../common/common.ts';
import { createMessenger } from './messenger.ts';

export function createXDm(services: { outreach: Outreach }): AgentModule<XDmConfig, XDmState> {
  return {
    ...stateFile<XDmState>((stored) => ({ ...stored, date: todayKey(), log: stored.log ?? [] })),
    settings,
    messenger: createMessenger(services),
  };
}

function settings(agent: Agent, { force = false }: RunOptions) {
  const { persona, config } = readSettings('twitter-dm', agent);
  const met = { engagedHandles: [], suppressedXHandles: [], agentNames: {} };
  return { persona, config: { ...config, ...met, agentId: agent.id, force } };
}
