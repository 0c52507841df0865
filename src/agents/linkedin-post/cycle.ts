// One run: a post on the next topic, or on what the user shipped, within the limits of the day.

import type { AgentModule } from '../../engine/engine.ts';
import { HOUR } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import {
  blockReason,
  confirmAccount,
  followRun,
  linkedInRest,
  minutesToNextPost,
  postInTurn,
  say,
  waitForLinkedIn,
} from '../common/common.ts';
import type { PostConfig, PostWork } from './settings.ts';
import { loadState, type State } from './state.ts';
import { writePosts } from './writing.ts';

/**
 * Looks for a reason not to post before it touches the browser, and hands `followRun` that reason
 * together with the work as a callback. The work opens the feed, waits for LinkedIn, confirms the
 * account and then leaves the choice of topic and the publishing flow to `postInTurn`, which gets
 * callbacks for writing and for the final check of the text.
 */
const BETWEEN_MS = 3 * HOUR;

export function runCycle(work: PostWork, module: AgentModule<PostConfig, State>): Promise<void> {
  // The order decides which reason is given: `??` stops at the first one, so the stored state is
  // loaded only if neither the account nor the general block objects.
  const reason =
    linkedInRest(work.account) ??
    // The account's full name is not known before a page is loaded.
    blockReason({ ...work, ownAccount: '' }, 'post') ??
    pauseReason(loadState(work.stateFile));
  return followRun(work, reason, () => post(work, module));
}

/**
 * With 45 minutes left the reason names 45min; at 0 or less it is undefined and the run may go on.
 */
function pauseReason({ lastPostAt }: State): string | undefined {
  const minutes = minutesToNextPost(BETWEEN_MS, lastPostAt);
  return minutes > 0 ? `Post pacing: ${minutes}min until next LinkedIn post` : undefined;
}

async function post(work: PostWork, module: AgentModule<PostConfig, State>): Promise<boolean> {
  const { page, config } = work;
  // The feed has to be open before the account is confirmed, because its name is not known until a
  // page has loaded.
  await linkedin.navigate(page, linkedin.feedUrl);
  if (!(await waitForLinkedIn(work))) return false;
  await confirmAccount(work, 'linkedin', config.linkedinHandle, { mayLeave: true });
  return postInTurn(work, module, {
    platform: 'linkedin',
    called: 'LinkedIn post',
    usualTopics: ['professional development', 'industry trends'],
    turn: 'topicOffset',
    write: (subject) => writePosts(work, subject, 1),
    // Missing text is returned as it is, after a warning, so the user learns why nothing came of
    // the run.
    finish({ text }) {
      if (!text) say(work, 'The model wrote nothing that can be published.', 'warn');
      return text;
    },
  });
}
