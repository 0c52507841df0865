// One run: a post, a reply, or both, once the user is logged in.

import { setTimeout as pause } from 'node:timers/promises';
import { x } from '../../sites/sites.ts';
import { confirmAccount, cooldownLeft, rest, say, waitForLogin } from '../common/common.ts';
import { answer } from './answering.ts';
import { post } from './posting.ts';
import type { XWork } from './settings.ts';
import { loadState } from './state.ts';

const BETWEEN_MS = 45_000;

export async function runCycle(work: XWork): Promise<void> {
  const { emit, stateFile } = work;
  emit('status', 'running');
  const left = cooldownLeft(loadState(stateFile));
  if (left > 0) {
    say(work, `Cooldown: ${Math.round(left / 1000)}s remaining`);
    return emit('status', 'idle');
  }
  let isComplete = false;
  try {
    isComplete = await workOnX(work);
  } finally {
    emit('status', 'idle');
    say(work, isComplete ? 'Cycle complete.' : 'Cycle ended early.');
  }
}

/** False when nobody logged in. */
async function workOnX(work: XWork): Promise<boolean> {
  const { page, persona, config } = work;
  await x.navigate(page, x.homeUrl, {
    onAbortRecovery: () => say(work, 'Recovered from an interrupted browser navigation to X.'),
  });
  await pause(3000);
  if (!(await waitForLogin(work, 'twitter'))) return false;
  const twitterHandle = await confirmAccount(work, 'twitter', persona.twitterHandle);
  const own = { ...work, persona: { ...persona, twitterHandle } };
  say(work, 'Logged in. Starting cycle...');
  const hasPosted = config.mode !== 'reply' && (await post(own));
  if (hasPosted && config.mode === 'both') {
    say(work, 'Waiting 45s before reply...');
    await rest(work, BETWEEN_MS);
  }
  if (config.mode !== 'post' && !config.shouldStop?.()) await answer(own);
  return true;
}
