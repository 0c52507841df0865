// One run: a post or a reply, once the user is logged in.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentModule } from '../../engine/engine.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import {
  confirmAccount,
  cooldown,
  followRun,
  rest,
  say,
  waitForLogin,
  whySiteRests,
} from '../common/common.ts';
import { answer } from './answering.ts';
import { post } from './posting.ts';
import type { ThreadsWork } from './settings.ts';
import { loadState, type State } from './state.ts';

/**
 * The message before the wait states 45s in its own text, so both must change together.
 */
const BETWEEN_MS = 45_000;

/** A run that the user asked for skips the cooldown. */
export function runCycle(work: ThreadsWork, module: AgentModule<ThreadsConfig, State>): Promise<void> {
  // `force` lifts only the cooldown; a resting site still blocks the run. If both apply, the
  // cooldown is the reason given. This local name hides the imported timer inside this function.
  const pause = work.config.force ? undefined : cooldown(loadState(work.stateFile));
  return followRun(work, pause ?? whySiteRests(work), () => workOnThreads(work, module));
}

/** False if nobody logged in. */
async function workOnThreads(work: ThreadsWork, module: AgentModule<ThreadsConfig, State>): Promise<boolean> {
  const { page, persona, config } = work;
  await threads.navigate(page, threads.homeUrl, {
    onAbortRecovery: () => say(work, 'Recovered from an interrupted browser navigation to Threads.'),
  });
  // Gives the page three seconds to settle before the login check reads it.
  await pause(3000);
  if (!(await waitForLogin(work, 'threads'))) return false;
  const threadsHandle = await confirmAccount(work, 'threads', persona.threadsHandle, { mayLeave: true });
  // A copy carries the confirmed handle, so posting and answering work with the account that is
  // really logged in, not with the stored one.
  const own = { ...work, persona: { ...persona, threadsHandle }, ownAccount: threadsHandle };
  say(work, 'Logged in. Starting Threads cycle...');
  if (config.mode !== 'reply') await post(own, module);
  if (config.mode === 'both') {
    say(work, 'Waiting 45s before reply...');
    await rest(work, BETWEEN_MS);
  }
  // A stop request made during the post or the wait is honoured here, before the reply begins.
  // Mode `both` passes both conditions.
  if (config.mode !== 'post' && !config.shouldStop?.()) await answer(own, module);
  return true;
}
