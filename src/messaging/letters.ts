// A stored message together with the agent that wrote it and the code for its site.

import { type AgentModules, type Messenger, moduleFor } from '../engine/engine.ts';
import type { Outreach, StoredMessage } from '../outreach/outreach.ts';
import type { Agent } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';

export interface Letter {
  agent: Agent;
  message: StoredMessage;
  messenger: Messenger;
}

export type Letters = ReturnType<typeof createLetters>;

/** Reads the current data on each call. Throws a message for the user when something is missing. */
export function createLetters(
  { store }: Pick<Host, 'store'>,
  { outreach, modules }: { outreach: Pick<Outreach, 'getMessage'>; modules: AgentModules },
) {
  const messengerOf = ({ platform }: Agent) => moduleFor(modules, platform)?.messenger;

  function ownMessage(agentId: string, messageId: number): StoredMessage {
    const message = outreach.getMessage(Number(messageId));
    if (!message) throw new Error('Draft not found');
    if (message.agent_id !== agentId) throw new Error('Draft does not belong to this agent');
    return message;
  }

  function agentOf(agentId: string): Agent {
    const agent = findAgent(store, agentId);
    if (!agent) throw new Error('Agent not found');
    return agent;
  }

  function writerOf(agent: Agent): Messenger {
    const messenger = messengerOf(agent);
    if (!messenger) throw new Error('This agent cannot send messages yet.');
    return messenger;
  }

  return {
    messengerOf,
    ownMessage,
    agentOf,
    writerOf,
    letter(agentId: string, messageId: number): Letter {
      const message = ownMessage(agentId, messageId);
      const agent = agentOf(agentId);
      return { message, agent, messenger: writerOf(agent) };
    },
  };
}
