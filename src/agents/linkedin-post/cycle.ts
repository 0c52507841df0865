// One run: a post on the next topic, or on what the user shipped, within the limits of the day.

import { type AgentModule, LEFT_TO_USER } from '../../engine/engine.ts';
import { linkedin } from '../../sites/sites.ts';
import {
  confirmAccount,
  followRun,
  heldBack,
  leftOf,
  linkedInRest,
  publishNextPost,
  say,
  waitForLinkedIn,
  writeNextPost,
} from '../common/common.ts';
import type { PostConfig, PostWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';
import { writePosts } from './writing.ts';

const BETWEEN_MS = 3 * 60 * 60_000;
const USUAL_TOPICS = ['professional development', 'industry trends'];

export function runCycle(work: PostWork, module: AgentModule<PostConfig, State>): Promise<void> {
  const reason =
    pauseReason(loadState(work.stateFile), work.config.postLimitPerDay) ??
    linkedInRest(work.account) ??
    // The full name under which the account writes shows only on a page.
    heldBack({ ...work, ownAccount: '' }, 'linkedin', 'post');
  return followRun(work, reason, () => post(work, module));
}

function pauseReason({ postCount, lastPostAt }: State, limit: number): string | undefined {
  if (postCount >= limit) {
    return `Daily post limit reached (${postCount}/${limit}). Skipping until tomorrow's reset.`;
  }
  const left = leftOf(BETWEEN_MS, lastPostAt);
  return left > 0 ? `Post pacing: ${Math.round(left / 60_000)}min until next LinkedIn post` : undefined;
}

async function post(work: PostWork, module: AgentModule<PostConfig, State>): Promise<boolean> {
  const { page, config, stateFile } = work;
  await linkedin.navigate(page, linkedin.feedUrl);
  if (!(await waitForLinkedIn(work))) return false;
  await confirmAccount(work, 'linkedin', config.linkedinHandle);
  const topics = config.topics.length > 0 ? config.topics : USUAL_TOPICS;
  const state = loadState(stateFile);
  const turn = state.topicOffset % topics.length;
  const written = await writeNextPost(work, topics[turn], {
    platform: 'linkedin',
    called: 'LinkedIn post',
    state,
    write: (subject) => writePosts(work, subject, 1),
  });
  if (!written.text) {
    say(work, 'The model wrote nothing that can be published.', 'warn');
    return false;
  }
  const result = await publishNextPost(work, module, written, written.text);
  // One that may be out takes its place in the day all the same.
  if (result.ok || result.mayBeOut || result.reason === LEFT_TO_USER) {
    changeState(stateFile, (now) => {
      now.topicOffset = (turn + 1) % topics.length;
    });
  }
  return result.ok;
}
