// Checks whether Reddit will deliver the messages of this account: those of new accounts are treated as spam,
// and harm the account.

import { reddit } from '../../sites/sites.ts';
import { knownStanding, reportBlocked } from '../common/common.ts';
import type { Pages } from './pages.ts';
import type { RedditDmWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

/**
 * A stored verdict is used where there is one, so most of the work happens only when knownStanding
 * gives nothing back. An account that falls short is reported and ends in false, which makes
 * runCycle skip the search.
 */
export async function isAccountReady(work: RedditDmWork, pages: Pages): Promise<boolean> {
  const { persona, config, emit, stateFile } = work;
  const { minAccountAgeDays, minCommentKarma } = config;
  const name = reddit.userName(persona.redditUsername);
  let result = knownStanding(loadState(stateFile).accountCheck, name, config);
  if (!result) {
    // The check runs in the agent's own browser page, so it uses up one page of the budget, taken
    // once it has returned.
    result = await reddit.checkAccountEligibility(work.page, name, emit, {
      minAccountAgeDays,
      minCommentKarma,
    });
    pages.take();
    // Ineligible results are stored too. The name goes with them because knownStanding is given
    // the current name to compare.
    const accountCheck = { at: new Date().toISOString(), name, result };
    changeState(stateFile, (state) => {
      state.accountCheck = accountCheck;
    });
  }
  if (result.eligible) return true;
  reportBlocked(
    work,
    `Your Reddit account doesn't meet the DM safety bar yet (need ${minAccountAgeDays}+ days old and ${minCommentKarma}+ comment karma). Cold DMs from newer accounts get spam-filtered and can hurt your account. Build karma with the Reddit reply agent first.`,
    'warn',
  );
  return false;
}
