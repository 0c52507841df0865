// One run: a comment or two, each on the best post found by one of the keywords.

import type { AgentModule } from '../../engine/engine.ts';
import type { LinkedinCommentConfig } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import {
  answerTargets,
  blockReason,
  confirmAccount,
  linkedInRest,
  reportBlocked,
  say,
  waitForLinkedIn,
} from '../common/common.ts';
import type { CommentWork } from './settings.ts';
import { changeState, hasRepliedToPost, keysOf, loadState, recordToday, type State } from './state.ts';
import { streamTargets } from './targets.ts';

const BETWEEN_MS = 60_000;

type Module = AgentModule<LinkedinCommentConfig, State>;

export async function runCycle(work: CommentWork, module: Module): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  try {
    const obstacle = whatIsInTheWay(work);
    if (obstacle) reportBlocked(work, obstacle);
    else await comment(work, module);
  } finally {
    emit('status', 'idle');
  }
}

/** Why the run cannot begin. Checked before any page is loaded. */
function whatIsInTheWay(work: CommentWork): string | undefined {
  // The account's full name is not known before a page is loaded.
  return linkedInRest(work.account) ?? blockReason({ ...work, ownAccount: '' }, 'comment');
}

async function comment(work: CommentWork, module: Module): Promise<void> {
  const { page, stateFile, config, gate } = work;
  await linkedin.navigate(page, linkedin.feedUrl);
  if (!(await waitForLinkedIn(work))) return;
  await confirmAccount(work, 'linkedin', config.linkedinHandle, { mayLeave: true });
  const written = await answerTargets(work, module, streamTargets(work), {
    max: Math.min(config.commentsPerCycle, gate.room('comment')),
    betweenMs: () => BETWEEN_MS,
    say: (msg, level) => say(work, msg, level),
    nameOf: ({ context }) => context.author ?? '',
    isTurnedDown: ({ context }) => hasRepliedToPost(loadState(stateFile), keysOf(context)),
    setAside: ({ context }) => void changeState(stateFile, (state) => recordToday(state, keysOf(context))),
  });
  say(work, `Cycle complete. ${written} comment(s) posted.`);
}
