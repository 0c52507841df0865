// Asks the model whom the user clearly has no use for, judging by what they wrote. This saves up to two pages
// per person, and drops only clear cases.

import { oneLine, POLITICAL } from '../../generation/generation.ts';
import type { RedditDmCandidate } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { askWhomToKeep, judge } from '../prospecting/prospecting.ts';
import type { RedditDmWork } from './settings.ts';

const MAX_AT_ONCE = 20;
const HEAD = 320;
const TAIL = 220;

const SYSTEM = `You shortlist Reddit users who may be worth deeper research before somebody writes to them, from what they wrote. This is a cheap first pass, not the final score.
Be inclusive: keep everybody whose words plausibly show the problem that the product solves, or that they match the ICP. Drop only clear mismatches: off-topic jokes, one-liners without any signal, moderators, bots, and words ${POLITICAL}.
Reply ONLY with a JSON object, no markdown: {"keep": ["username", "username"]}`;

/** The people who are left after the model has ruled out some; all of them if it gives no clear answer. */
export async function shortlist(
  work: RedditDmWork,
  found: RedditDmCandidate[],
): Promise<RedditDmCandidate[]> {
  const asked = work.config.icpProfile
    ? found.filter(({ source, hook }) => source !== 'engaged' && hook)
    : [];
  const dropped = new Set<RedditDmCandidate>();
  let screened = 0;
  for (let from = 0; from < asked.length; from += MAX_AT_ONCE) {
    const chunk = asked.slice(from, from + MAX_AT_ONCE);
    const kept = await askWhomToKeep(
      work,
      SYSTEM,
      chunk.map(({ username, hook }) => ({ handle: username, text: `u/${username} — ${excerpt(hook)}` })),
    );
    if (kept.length === 0) continue;
    screened += chunk.length;
    for (const person of chunk) if (!kept.includes(person.username)) dropped.add(person);
  }
  for (const { username } of dropped) judge(work, username, 'prescreen_reject');
  if (screened > 0) {
    say(work, `Pre-screen: ${screened - dropped.size}/${screened} comments look promising.`);
  }
  return found.filter((person) => !dropped.has(person));
}

/** The beginning and end of a long text: people say first who they are, and last what they want. */
function excerpt(hook: string): string {
  const text = oneLine(hook);
  return text.length > HEAD + TAIL ? `${text.slice(0, HEAD)} […] ${text.slice(-TAIL)}` : text;
}
