// What is heard about learning, and the ways to the modal.

import type { LiveAgent } from '../../../shared/shared.ts';
import type { MenuItem } from '../../kit/kit.ts';
import { openLearningsModal, redrawLearnings } from './modal.ts';
import { showLearningToast } from './toast.ts';

const RULE_TOAST_MS = 7000;

export function startLearnings(): void {
  tarvo.onLearningRecorded(({ agentId, feedbackId }) => {
    showLearningToast({ message: '✦ Tarvo AI learned from that', agentId, feedbackId });
  });
  tarvo.onLearningsUpdated(({ agentId, rule, feedbackId }) => {
    redrawLearnings();
    if (!rule) return;
    const message =
      rule.status === 'observed'
        ? `✦ Noted: "${rule.text}". One more example and I'll apply it.`
        : `✦ Learned: "${rule.text}"`;
    showLearningToast({ message, agentId, feedbackId, timeToLive: RULE_TOAST_MS });
  });
}

/** In the menu of an agent's card. */
export function learningsItem({ id }: LiveAgent): MenuItem {
  return { label: 'Learnings', icon: 'brain', run: () => openLearningsModal(id) };
}
