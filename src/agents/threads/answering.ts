// Answers one post of somebody else.

import type { AgentModule, PageWork, Target } from '../../engine/engine.ts';
import { scrapeEngagement, seePost, visionEnabled } from '../../generation/generation.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import { answerTargets, blockReason, reportBlocked, say, textOf } from '../common/common.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, loadState, recordToday, type State } from './state.ts';

/** Expects the home page to be open. */
export async function answer(work: ThreadsWork, module: AgentModule<ThreadsConfig, State>): Promise<void> {
  const { stateFile } = work;
  const reason = blockReason(work, 'reply');
  if (reason) return reportBlocked(work, reason);
  // `mustPick: false` lets the search come back with nothing. A module without `answers` gives an
  // empty list as well.
  const targets = (await module.answers?.find(work, { mustPick: false })) ?? [];
  await answerTargets(work, module, targets, {
    max: 1,
    say: (msg, level) => say(work, msg, level),
    nameOf: ({ context }) => `@${context.author}`,
    // The state is loaded anew for each check, so a post recorded after the search is still turned
    // down.
    isTurnedDown: ({ id }) => Object.hasOwn(loadState(stateFile).repliedPostIds, id),
    setAside: ({ id }) => void changeState(stateFile, (state) => recordToday(state, id)),
  });
}

/** A run answers on the post's page, so that page is opened before anything is written. */
export async function lookAt(work: PageWork<ThreadsConfig>, target: Target): Promise<Target> {
  const { page, config, gate } = work;
  const isSeeing = visionEnabled(config);
  // Without vision, only a run needs the page, so other callers get the target back without any
  // navigation.
  if (!isSeeing && gate.trigger !== 'run') return target;
  await threads.ensurePostReady(page, target.context.postUrl ?? '', (notice) => say(work, notice, 'warn'));
  // The page must be ready before this return, since a run without vision still answers there.
  if (!isSeeing) return target;
  const selector = threads.elementOf(target.id);
  const post = { selector, fallbackToViewport: false, text: textOf(target) };
  const seen = await seePost(page, post, config);
  const engagement = await scrapeEngagement(page, selector, config);
  // What was seen overrides equal fields of the target, and the target passed in stays unchanged.
  return { ...target, ...seen, engagement };
}
