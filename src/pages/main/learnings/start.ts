// Subscribes to events about learning, and adds the buttons that open the modal.

import { type LiveAgent, missingExamples } from '../../../shared/shared.ts';
import type { MenuItem } from '../../kit/kit.ts';
import { openLearningsModal, redrawLearnings } from './modal.ts';
import { primeLearningMode } from './modes.ts';
import { showLearningToast } from './toast.ts';

/**
 * Turns the learning events from `tarvo` into toasts, and supplies the menu item that opens the
 * modal for one agent. A recorded lesson gets a fixed message, an updated rule its own text and a
 * longer time. Both use the same toast, so a later message replaces the earlier one.
 */
const RULE_TOAST_MS = 7000;

export function startLearnings(): void {
  tarvo.onLearningRecorded(({ agentId, feedbackId }) => {
    showLearningToast({ message: '✦ Tarvo AI learned from that', agentId, feedbackId });
  });
  tarvo.onLearningsUpdated(async ({ agentId, rule, feedbackId }) => {
    // Comes before the check, since an update without a rule must still reach the modal.
    redrawLearnings();
    if (!rule) return;
    const more = missingExamples(rule, await primeLearningMode(agentId));
    const message =
      rule.status === 'observed'
        ? `✦ Noted: "${rule.text}". ${more === 1 ? 'One more example' : 'Two more examples'} and I'll apply it.`
        : `✦ Learned: "${rule.text}"`;
    showLearningToast({ message, agentId, feedbackId, timeToLive: RULE_TOAST_MS });
  });
}

/** The menu item on an agent's card. */
export function learningsItem({ id }: LiveAgent): MenuItem {
  return { label: 'Learnings', icon: 'brain', run: () => openLearningsModal(id) };
}
