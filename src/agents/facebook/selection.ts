// The model selects the posts that are worth a comment. If it fails, no post is selected unread.

import {
  assertChoice,
  buildGoalHint,
  buildSelectionPrompt,
  isDailyLimit,
  parseSelection,
  politicalIn,
} from '../../generation/generation.ts';
import { messageOf } from '../../shared/shared.ts';
import { reportUnjudged } from '../common/common.ts';
import type { Candidate } from './discovery.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, recordToday } from './state.ts';

/**
 * The best posts first, at most `max`; undefined when the model could not be asked. With `mustPick`, there is
 * always one, even when none really fits.
 */
export async function pickBestPosts(
  work: FacebookWork,
  candidates: Candidate[],
  { mustPick = false, max = 3 } = {},
): Promise<Candidate[] | undefined> {
  // An empty list means that nothing was there to choose, and no call is spent on it; undefined is
  // kept for a failed request.
  if (candidates.length === 0) return [];
  const { persona, config, chat } = work;
  const business = persona.productDesc || persona.bio;
  say(
    work,
    `🧠 Asking AI to pick from ${candidates.length} post(s). Business: "${business.slice(0, 90) || '(none set)'}"`,
  );
  // The printed numbers are the positions in `candidates`, which the model's answer also refers
  // to, so the log line with the picks can be read against this list.
  for (const [index, { author, text }] of candidates.entries()) {
    say(work, `  [${index}] ${author}: "${text.slice(0, 90)}"`);
  }
  try {
    const goalHint = [buildGoalHint(config.agentGoal), config.targetingContext].filter(Boolean).join('\n');
    const { system, user } = buildSelectionPrompt({
      productDesc: business,
      goalHint,
      candidates,
      mustPick,
      max,
    });
    const answer = await chat(
      [
        { role: 'system', content: system },
        { role: 'user', content: user },
      ],
      config,
    );
    // Comes before the parsing and inside the `try`: if it throws, nothing is picked from the
    // answer.
    assertChoice(answer);
    const chosen = parseSelection(answer, candidates.length, max);
    const political = politicalIn(answer);
    // Posts that the answer marks as political are recorded for today, even when others are
    // picked. A place beyond the list, such as 7 among 6 candidates, has no key and adds nothing.
    changeState(work.stateFile, (state) =>
      recordToday(state, ...political.flatMap((place) => candidates[place]?.key ?? [])),
    );
    // The fallback for `mustPick` is the first post not marked as political. With three
    // candidates, nothing chosen and place 0 marked, `picks` becomes [1]. If all are marked,
    // `first` is -1 and the result stays empty.
    const first = candidates.findIndex((_, place) => !political.includes(place));
    const picks = chosen.length === 0 && mustPick && first >= 0 ? [first] : chosen;
    const result = picks.length > 0 ? `picked [${picks.join(', ')}]` : 'picked NONE (no good fit)';
    say(work, `🧠 AI replied "${answer.trim().slice(0, 40)}" → ${result}`);
    return picks.map((index) => candidates[index]);
  } catch (error) {
    // A used-up daily limit goes up to the caller, as later requests would meet it too. Other
    // errors are reported here and give undefined.
    if (isDailyLimit(error)) throw error;
    reportUnjudged(work, error, `🧠 AI selection failed (${messageOf(error)}) — skipping to stay safe.`, say);
    return undefined;
  }
}
