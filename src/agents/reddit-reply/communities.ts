// What the communities forbid in which the agent writes. Read once a week for each.

import type { CommunityRules } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { bansIn, say } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

/** How much of the rules the model gets to read before it writes. */
const MAX_RULES = 12;
const MAX_LENGTH = 1500;

/** The rules of a community, from the page of one of its posts. `place` is its key. */
export async function rulesOf(work: RedditWork, place: string): Promise<CommunityRules> {
  const known = loadState(work.stateFile).communities[place];
  if (known) return known;
  const rules = await reddit.readRules(work.page, place);
  if (rules) say(work, `Read ${rules.length} r/${place} rules`);
  else say(work, `The rules of r/${place} could not be read.`, 'warn');
  const read: CommunityRules = {
    at: new Date().toISOString(),
    rules: numbered(rules ?? []),
    ...(rules && (await bansIn(work, rules))),
  };
  changeState(work.stateFile, (state) => {
    state.communities[place] = read;
  });
  return read;
}

const numbered = (rules: string[]) =>
  rules
    .slice(0, MAX_RULES)
    .map((rule, index) => `${index + 1}. ${rule}`)
    .join('\n')
    .slice(0, MAX_LENGTH);
