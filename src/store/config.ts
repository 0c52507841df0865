// `config.json`: all agents, and the defaults for new ones. Only this module writes it.

import type { SecretBox } from '../platform/platform.ts';
import type { Agent, AgentDefaults } from '../shared/shared.ts';
import { inShape } from './agent-shape.ts';
import { agentsOfFile, upgradeAgents } from './agent-upgrades.ts';
import { isUnreadable, keepAside, leaveAlone, readRecord, writeJson } from './json-file.ts';
import { createSealedFields } from './sealed-fields.ts';
import type { Store } from './store.ts';

export type Config = Pick<
  Store,
  'loadAgents' | 'knowsAgents' | 'saveAgents' | 'loadDefaults' | 'saveDefaults' | 'wasWithoutBook'
>;

const HOLDS = 'your agents';

interface Stored {
  agents: Agent[];
  defaults: AgentDefaults;
  /** The file is valid JSON, but not in a format that we know. It may be from a later version. */
  foreign: boolean;
}

export function createConfig(file: string, secrets: SecretBox): Config {
  const fields = createSealedFields(secrets);

  /** The content of the file as on disk, with its secrets encrypted. */
  const read = (): Stored => {
    const content = readRecord<Record<string, unknown>>(file, HOLDS);
    const agents = content && agentsOfFile(content);
    // If the user of an earlier version never finished an agent, the file contains none. That needs no
    // warning.
    if (content && !agents && (content.version ?? 1) !== 1) {
      leaveAlone(file, 'was written by another version of Tarvo AI', HOLDS);
    }
    const defaults = content?.defaults;
    return {
      agents: (agents ?? []).map(inShape),
      defaults: defaults && typeof defaults === 'object' ? (defaults as AgentDefaults) : {},
      foreign: content !== undefined && !agents,
    };
  };
  const openAgents = ({ agents }: Stored) => agents.map((agent) => fields.open(agent.id, agent));
  const openDefaults = ({ defaults }: Stored) =>
    defaults.ai ? { ...defaults, ai: fields.open('defaults', defaults.ai) } : defaults;

  const write = (stored: Stored, agents: Agent[], defaults: AgentDefaults) => {
    if (stored.foreign) keepAside(file);
    const earlier = new Map(stored.agents.map((agent) => [agent.id, agent]));
    const sealed = defaults.ai
      ? { ...defaults, ai: fields.seal('defaults', defaults.ai, stored.defaults.ai ?? {}) }
      : defaults;
    writeJson(file, {
      version: 2,
      // Earlier versions write the file without this flag. If it is missing, one of them was used in between.
      accountBook: true,
      agents: agents.map((agent) => fields.seal(agent.id, agent, earlier.get(agent.id))),
      defaults: Object.values(sealed).some((member) => member !== undefined) ? sealed : undefined,
    });
  };

  const saveAgents = (agents: Agent[]) => {
    const stored = read();
    write(stored, agents, openDefaults(stored));
  };

  const found = readRecord<Record<string, unknown>>(file, HOLDS);
  const isOurs = found !== undefined && agentsOfFile(found) !== undefined;
  return {
    wasWithoutBook: isOurs && found.accountBook === undefined,
    loadAgents() {
      const { agents, changed } = upgradeAgents(openAgents(read()));
      try {
        if (changed) saveAgents(agents);
      } catch {} // the disk may be full; the next call upgrades them again
      return agents;
    },
    knowsAgents() {
      read();
      return !isUnreadable(file);
    },
    saveAgents,
    loadDefaults: () => openDefaults(read()),
    saveDefaults(defaults) {
      const stored = read();
      write(stored, openAgents(stored), defaults);
    },
  };
}
