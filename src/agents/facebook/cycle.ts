// One run: looks for posts, and comments on the best.

import type { AgentModule } from '../../engine/engine.ts';
import type { FacebookConfig } from '../../shared/shared.ts';
import { answerTargets, blockReason, quietMinutes, reportBlocked } from '../common/common.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, loadState, recordToday, type State } from './state.ts';

export async function runCycle(
  work: FacebookWork,
  module: AgentModule<FacebookConfig, State>,
): Promise<void> {
  const { emit, config, stateFile, gate } = work;
  emit('status', 'running');
  try {
    const obstacle = whatIsInTheWay(work);
    if (obstacle) return reportBlocked(work, obstacle, 'info', say);
    const max = Math.min(config.commentsPerCycle, gate.room('comment'));
    const targets = (await module.answers?.find(work, { mustPick: false, max })) ?? [];
    if (targets.length === 0) return;
    const written = await answerTargets(work, module, targets, {
      max,
      say: (msg, level) => say(work, msg, level),
      nameOf: ({ context }) => `${context.author} (${context.source})`,
      isTurnedDown: ({ id }) => Object.hasOwn(loadState(stateFile).repliedPostKeys, id),
      setAside: ({ id }) => void changeState(stateFile, (state) => recordToday(state, id)),
    });
    const { commentCount } = loadState(stateFile);
    say(work, `Done — ${written} comment(s) this run, ${commentCount}/${config.commentLimitPerDay} today`);
  } finally {
    emit('status', 'idle');
  }
}

/** Why the run cannot begin. Checked before any page is loaded. */
function whatIsInTheWay(work: FacebookWork): string | undefined {
  // `ownAccount` is empty, since we do not know who is logged in before a page is loaded.
  const reason = blockReason({ ...work, ownAccount: '' }, 'comment');
  if (reason) return reason;
  const minutes = quietMinutes(loadState(work.stateFile));
  return minutes > 0
    ? `Recently found nothing on-topic — cooling down ~${minutes} min before searching again.`
    : undefined;
}
