// Answers one post of somebody else: the model's choice, or the next one when the model has nothing to say to
// it.

import type { AgentModule } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { answerTargets, blockReason, reportBlocked, say } from '../common/common.ts';
import type { XWork } from './settings.ts';
import { changeState, loadState, recordToday, type State } from './state.ts';

export async function answer(work: XWork, module: AgentModule<XConfig, State>): Promise<void> {
  const { stateFile, config } = work;
  const reason = blockReason(work, 'reply');
  if (reason) return reportBlocked(work, reason);
  // A module without `answers` is treated like one that found nothing: the run ends here without a
  // message.
  const targets = (await module.answers?.find(work, { mustPick: false })) ?? [];
  if (targets.length === 0) return;
  const written = await answerTargets(work, module, targets, {
    max: 1,
    say: (msg, level) => say(work, msg, level),
    nameOf: ({ context }) => `@${context.author}`,
    // The state is loaded anew for each question, so a post recorded after the search is
    // recognised as well.
    isTurnedDown: ({ id }) => Object.hasOwn(loadState(stateFile).repliedPostIds, id),
    // Records the post under today, the same way `findCandidates` does for posts it passes over.
    setAside: ({ id }) => void changeState(stateFile, (state) => recordToday(state, id)),
  });
  // A run that was asked to stop ends without this message.
  if (written === 0 && !config.shouldStop?.()) say(work, 'No reply this cycle.');
}
