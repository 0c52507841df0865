// One run: looks for posts, and comments on the best.

import type { AgentModule } from '../../engine/engine.ts';
import { type FacebookConfig, MINUTE } from '../../shared/shared.ts';
import { answerTargets, heldBack, leftUntil, sayHeldBack } from '../common/common.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, enterToday, loadState, QUIET_MS, type State } from './state.ts';

export async function runCycle(
  work: FacebookWork,
  module: AgentModule<FacebookConfig, State>,
): Promise<void> {
  const { emit, config, stateFile } = work;
  emit('status', 'running');
  try {
    const obstacle = whatIsInTheWay(work);
    if (obstacle) return sayHeldBack(work, obstacle, 'info', say);
    const left = config.commentLimitPerDay - loadState(stateFile).commentCount;
    const most = Math.min(config.commentsPerCycle, left);
    const targets = (await module.answers?.find(work, { mustPick: false, most })) ?? [];
    if (targets.length === 0) return;
    const written = await answerTargets(work, module, targets, {
      most,
      say: (msg, level) => say(work, msg, level),
      nameOf: ({ context }) => `${context.author} (${context.source})`,
      isTurnedDown: ({ id }) => Object.hasOwn(loadState(stateFile).repliedPostKeys, id),
      setAside: ({ id }) => void changeState(stateFile, (state) => enterToday(state, id)),
    });
    const { commentCount } = loadState(stateFile);
    say(work, `Done — ${written} comment(s) this run, ${commentCount}/${config.commentLimitPerDay} today`);
  } finally {
    emit('status', 'idle');
  }
}

/** Before any page is loaded. */
function whatIsInTheWay(work: FacebookWork): string | undefined {
  const { stateFile, config } = work;
  const { commentCount, quietUntil } = loadState(stateFile);
  const { commentLimitPerDay: limit } = config;
  if (commentCount >= limit) return `Daily limit reached (${commentCount}/${limit})`;
  const minutes = Math.ceil(leftUntil(quietUntil, QUIET_MS) / MINUTE);
  if (minutes > 0) {
    return `Recently found nothing on-topic — cooling down ~${minutes} min before searching again.`;
  }
  // Who is logged in shows only on a page.
  return heldBack({ ...work, ownAccount: '' }, 'facebook', 'comment');
}
