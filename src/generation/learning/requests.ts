// Requests of the pages to show, change and withdraw what was learned.

import {
  type Agent,
  type AgentLearnings,
  type Handlers,
  normalizePlatform,
  orRefusal,
} from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../../store/store.ts';
import { changeLearned, type Learned, loadMemory } from '../memory/memory.ts';
import type { RecordFeedback } from './learning.ts';
import { asLearningMode, defaultLearningMode, learningModeOf } from './mode.ts';
import { applyWhenProven, unlearn } from './rules.ts';

/**
 * Answers the pages' requests about learned rules, stored signals and learning modes. Changes to
 * rules and signals run as a callback on the agent's memory, while modes are kept with the agent
 * or in the defaults. New signals go through the given record function, so the gate's checks apply
 * to them too. Taking back a signal also takes back its share in a rule, whereas deleting a rule
 * leaves the signals in place.
 */
export function learningHandlers(
  { store, emit }: Host,
  record: RecordFeedback,
  markTargetRejected?: (agent: Agent, url: string) => void,
): Handlers {
  const change = <T>(agentId: string, how: (learned: Learned) => T) =>
    changeLearned(store.getMemoryFile(agentId), how);

  const learningsOf = ({ id, platform: key, personaName }: Agent): AgentLearnings => {
    const { rules, feedback } = loadMemory(store.getMemoryFile(id));
    const platform = normalizePlatform(key);
    // Items learned for another platform stay in memory but are neither listed nor counted.
    const own = (item: { platform: string }) => item.platform === platform;
    return {
      agentId: id,
      agentName: personaName || id,
      platform,
      feedbackCount: feedback.filter(own).length,
      rules: rules.filter(own),
    };
  };

  return {
    'save-feedback': ({ agentId, entry }) => record(agentId, entry),

    'get-learnings': orRefusal(
      ({ agentId }) => {
        const agents = store.loadAgents().filter(({ id }) => !agentId || id === agentId);
        const learned = agents.map(learningsOf).filter((one) => one.rules.length || one.feedbackCount);
        return { ok: true, agents: learned };
      },
      { agents: [] },
    ),

    'update-learning': orRefusal(({ agentId, ruleId, status, muted }) =>
      change(agentId, ({ rules }) => {
        const rule = rules.find(({ id }) => id === ruleId);
        if (!rule) return { ok: false, rule: null };
        if (status === 'active' || status === 'observed') rule.status = status;
        // Must be read before the next line overwrites rule.muted. The new value must in turn be
        // set before applyWhenProven, which skips muted rules. A rule that gathered enough hits
        // while muted thus becomes active as soon as the user unmutes it.
        const heardAgain = rule.muted && muted === false;
        if (typeof muted === 'boolean') rule.muted = muted;
        if (heardAgain) applyWhenProven(rule, learningModeOf(store, agentId));
        return { ok: true, rule };
      }),
    ),

    'delete-learning': orRefusal(({ agentId, ruleId }) => {
      change(agentId, (learned) => {
        // The signals behind the rule stay. If a lesson still in progress refers to this rule by
        // its id, learn finds nothing and does not bring it back.
        learned.rules = learned.rules.filter(({ id }) => id !== ruleId);
      });
      return { ok: true };
    }),

    'clear-learnings': orRefusal(({ agentId, scope }) => {
      // Without an agent id, this clears every saved agent, and the count in the answer includes
      // those that had nothing to clear.
      const agentIds = agentId ? [agentId] : store.loadAgents().map(({ id }) => id);
      for (const id of agentIds) {
        change(id, (learned) => {
          learned.rules = [];
          // This also stops lessons still in progress, since the distiller checks that their
          // signal is still stored.
          if (scope === 'all') learned.feedback = [];
        });
      }
      return { ok: true, cleared: agentIds.length };
    }),

    'undo-learning': orRefusal(({ agentId, feedbackId }) => {
      const undone = change(agentId, (learned) => {
        const { length } = learned.feedback;
        learned.feedback = learned.feedback.filter(({ id }) => id !== feedbackId);
        // An unchanged length means that no signal had this id. The null is distinct from the
        // object returned below, whose rule may itself be null, when the signal had led to no rule
        // or its rule lost its last hit.
        if (learned.feedback.length === length) return null;
        const { rules, rule } = unlearn(learned.rules, feedbackId, learningModeOf(store, agentId));
        learned.rules = rules;
        return { rule };
      });
      if (!undone) return { ok: false, reason: 'not_found' };
      emit('learnings-updated', { agentId, reverted: feedbackId });
      return { ok: true, ...undone };
    }),

    'get-learning-mode': orRefusal(
      ({ agentId }) => {
        const defaultMode = defaultLearningMode(store);
        if (!agentId) return { ok: true, mode: defaultMode, isDefault: true };
        // An agent that is not found also counts as inheriting the default.
        const inherited = !findAgent(store, agentId)?.learningMode;
        return { ok: true, mode: learningModeOf(store, agentId), inherited, defaultMode };
      },
      { mode: 'adaptive' },
    ),

    'set-learning-mode': orRefusal(({ agentId, mode: wanted }) => {
      // Any value other than "cautious" and "off" becomes "adaptive".
      const mode = asLearningMode(wanted);
      if (!agentId) {
        store.saveDefaults({ ...store.loadDefaults(), learningMode: mode });
        return { ok: true, mode, scope: 'default' };
      }
      const agent = changeAgent(store, agentId, () => ({ learningMode: mode }));
      return agent ? { ok: true, mode, scope: 'agent' } : { ok: false, error: 'agent_not_found' };
    }),

    ...(markTargetRejected && {
      'mark-target-rejected': orRefusal(({ agentId, url }: { agentId: string; url: string }) => {
        const agent = findAgent(store, agentId);
        if (!agent || !url) return { ok: false };
        markTargetRejected(agent, url);
        return { ok: true };
      }),
    }),
  };
}
