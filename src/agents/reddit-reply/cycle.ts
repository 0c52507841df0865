// One run: makes sure that the account may write, finds posts, and answers the best of them.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentModule } from '../../engine/engine.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import {
  answerTargets,
  blockReason,
  confirmAccount,
  isRedditWaiting,
  knownStanding,
  reportBlocked,
  say,
  waitForLogin,
} from '../common/common.ts';
import { cooldown, settingsFault } from './limits.ts';
import type { RedditWork } from './settings.ts';
import { changeState, loadState, recordSkipped, type State } from './state.ts';

type Module = AgentModule<RedditReplyConfig, State>;

/**
 * Only the first names in the configured order are joined: with 12 communities, the last 4 are
 * left out every day.
 */
const MAX_JOINED = 8;

/**
 * Errors are not caught here; they reach the caller after the status has gone back to idle. The
 * early returns pass through the same `finally`.
 */
export async function runCycle(work: RedditWork, module: Module): Promise<void> {
  const { config, emit } = work;
  emit('status', 'running');
  try {
    const fault = settingsFault(config);
    if (fault) {
      say(work, fault, 'error');
      throw new Error(fault);
    }
    // The cooldown is looked at only when nothing else blocks the run, and both come before Reddit
    // is opened.
    const reason = blockReason(work, 'reply') ?? cooldown(work);
    if (reason) return reportBlocked(work, reason);
    const welcome = await openReddit(work);
    if (!welcome) return;
    // Takes `welcome`, not `work`, because only the copy carries the confirmed account name.
    await answerSomebody(welcome, module);
  } finally {
    emit('status', 'idle');
  }
}

async function answerSomebody(work: RedditWork, module: Module): Promise<void> {
  const { config, stateFile, gate } = work;
  const { commentsPerCycle, commentLimitPerDay: limit } = config;
  // Stamped before the search, so a cycle that finds nothing to answer leaves its time too.
  changeState(stateFile, (state) => {
    state.lastRedditCycleAt = new Date().toISOString();
  });
  await joinSubreddits(work);

  say(work, 'Collecting Reddit candidates...');
  // The smaller bound wins: 5 per cycle with room for 2 gives 2. The same number bounds both the
  // search and the answering.
  const max = Math.min(commentsPerCycle, gate.room('reply'));
  // A module without `answers` counts as having found nothing, and the cycle ends without the
  // closing message.
  const targets = (await module.answers?.find(work, { mustPick: false, max })) ?? [];
  if (targets.length === 0) return;
  const written = await answerTargets(work, module, targets, {
    max,
    say: (msg, level) => say(work, msg, level),
    nameOf: ({ context: { targetKind, targetCommentAuthor, postAuthor, title } }) => {
      const author = targetKind === 'comment' ? targetCommentAuthor : postAuthor;
      return `${author ? `u/${author}` : 'somebody'} below "${title}"`;
    },
    // Loads the state at each call, so a post entered since the search is noticed as well.
    isTurnedDown: ({ id }) => id in loadState(stateFile).repliedThreadUrls,
    setAside: ({ id }) =>
      void changeState(stateFile, (state) => recordSkipped(state, id, new Date().toISOString())),
    betweenMs: () => 30_000 + Math.random() * 30_000,
  });
  const { redditReplyCount: today } = loadState(stateFile);
  say(work, `Cycle complete. ${written} reply(s) posted today: ${today}/${limit}.`);
}

/**
 * Adds the name of the logged-in account to the work. Undefined when nobody is logged in, or when Reddit
 * would hide the account's replies, which is checked once a day.
 */
async function openReddit(work: RedditWork): Promise<RedditWork | undefined> {
  const { page, persona, config, emit, stateFile } = work;
  await reddit.navigate(page, reddit.homeUrl, { timeout: 30_000 });
  await pause(3000);
  // Whether Reddit asks for a wait is looked at only once somebody is logged in.
  if (!(await waitForLogin(work, 'reddit')) || (await isRedditWaiting(work))) return undefined;
  const redditUsername = await confirmAccount(work, 'reddit', persona.redditUsername, { mayLeave: true });
  // A new object, so the caller's `work` keeps its old persona, while state file and gate stay
  // shared.
  const own = { ...work, persona: { ...persona, redditUsername } };

  // A stored verdict that still holds spares the check below, whether it is good or bad.
  const known = knownStanding(loadState(stateFile).accountCheck, redditUsername, config);
  if (known?.eligible === false) {
    reportBlocked(
      work,
      'Reddit would hide what this account writes. It is looked at again tomorrow, or when you run the agent.',
    );
  }
  if (known) return known.eligible ? own : undefined;
  const result = await reddit.checkAccountEligibility(page, redditUsername, emit);
  // Bad results are stored too, along with the account name, so that a later run can tell whose
  // standing it was.
  changeState(stateFile, (state) => {
    state.accountCheck = { at: new Date().toISOString(), name: reddit.userName(redditUsername), result };
  });
  return result.eligible ? own : undefined;
}

/** Joins the agent's communities, once a day. */
async function joinSubreddits({ page, config, emit, stateFile }: RedditWork): Promise<void> {
  const { date, joinedSubredditsDate } = loadState(stateFile);
  // An empty list returns without setting the date, so communities added later that day are still
  // joined.
  if (joinedSubredditsDate === date || config.subreddits.length === 0) return;
  for (const name of config.subreddits.slice(0, MAX_JOINED)) {
    // Stopping returns before the date is set, so the next run starts again from the first name.
    if (config.shouldStop?.()) return;
    await reddit.joinSubreddit(page, name, emit);
  }
  // Stores the date read at the start: joining that runs past midnight still counts for the day it
  // began.
  changeState(stateFile, (state) => {
    state.joinedSubredditsDate = date;
  });
}
