// One run: a post, a reply, or both, once the user is logged in.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentModule } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import {
  confirmAccount,
  cooldown,
  followRun,
  meteredPage,
  rest,
  say,
  waitForLogin,
  whySiteRests,
} from '../common/common.ts';
import { answer } from './answering.ts';
import { post } from './posting.ts';
import type { XWork } from './settings.ts';
import { loadState, type State } from './state.ts';

const BETWEEN_MS = 45_000;

export function runCycle(work: XWork, module: AgentModule<XConfig, State>): Promise<void> {
  return followRun(work, cooldown(loadState(work.stateFile)) ?? whySiteRests(work), () =>
    workOnX(work, module),
  );
}

/** False if nobody logged in. */
async function workOnX(counted: XWork, module: AgentModule<XConfig, State>): Promise<boolean> {
  const { persona, config, book } = counted;
  const account = persona.twitterHandle ?? '';
  // Reading posts does not use up the account's pages, but while the account rests, no page is loaded.
  const page = meteredPage(counted.page, { book, account });
  const work = { ...counted, page };
  await x.navigate(page, x.homeUrl, {
    onAbortRecovery: () => say(work, 'Recovered from an interrupted browser navigation to X.'),
  });
  await pause(3000);
  if (!(await waitForLogin(work, 'twitter'))) return false;
  const twitterHandle = await confirmAccount(work, 'twitter', persona.twitterHandle, { mayLeave: true });
  const own = { ...work, persona: { ...persona, twitterHandle }, ownAccount: twitterHandle };
  say(work, 'Logged in. Starting cycle...');
  const hasPosted = config.mode !== 'reply' && (await post(own, module));
  if (hasPosted && config.mode === 'both') {
    say(work, 'Waiting 45s before reply...');
    await rest(work, BETWEEN_MS);
  }
  if (config.mode !== 'post' && !config.shouldStop?.()) await answer(own, module);
  return true;
}
