// The model picks the posts where an answer would be of use.

import {
  assertChoice,
  buildSelectionContext,
  type ChatMessage,
  isDailyLimit,
  material,
  POLITICAL_LINE,
  parseSelection,
  politicalIn,
} from '../../generation/generation.ts';
import type { reddit } from '../../sites/sites.ts';
import { introduction, reportNotChosen, say } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { ageText, minutesSince } from './signals.ts';
import { changeState, recordSkipped } from './state.ts';

/**
 * The most posts that go into one prompt. Candidates after these are not seen by the model and
 * cannot be picked by it.
 */
const MAX_SHOWN = 20;

/**
 * The best posts first, at most `count`. If the model fails, the posts that were found first, but in a run none:
 * nobody has read them.
 */
export async function pickTopPosts(
  work: RedditWork,
  candidates: reddit.ListingRow[],
  count: number,
): Promise<reddit.ListingRow[]> {
  const { config, chat, stateFile } = work;
  // Counted only for the message to the user. Lines that do not begin with "- " are not counted.
  const rejections = config.targetingContext.split('\n').filter((line) => line.trim().startsWith('- '));
  if (rejections.length > 0) say(work, `Applying ${rejections.length} thing(s) you've rejected before.`);
  // The model answers with places in this list, counted from 0. The prompt and the lookups below
  // must use the same array in the same order, or a number would lead to another post.
  const shown = candidates.slice(0, MAX_SHOWN);
  const withText = candidates.filter(({ excerpt }) => excerpt).length;
  say(work, `Reading ${shown.length} post(s) (${withText} with body text) to pick the best fit...`);
  try {
    const answer = await chat(selectionPrompt(work, shown, count), config);
    // Comes before anything is taken from the answer, so an answer that fails here marks no post
    // as skipped and ends in the catch below.
    assertChoice(answer);
    // Remembered, so that they do not take the place of others the next time.
    for (const place of politicalIn(answer)) {
      // A number outside the list gives undefined and is ignored.
      const url = shown[place]?.url;
      if (url) changeState(stateFile, (state) => recordSkipped(state, url, new Date().toISOString()));
    }
    const picked = parseSelection(answer, shown.length, count).map((index) => shown[index]);
    for (const { title, subreddit = '?' } of picked) {
      say(work, `Picked: "${title.slice(0, 90)}" (r/${subreddit})`);
    }
    if (picked.length === 0) {
      say(work, `Passed on all ${shown.length} post(s) — none were a good enough fit to reply to.`);
    }
    return picked;
  } catch (error) {
    // A used-up daily limit goes on to the caller. Handled like other failures, it would look like
    // a poor choice of posts, and the work would continue without a model.
    if (isDailyLimit(error)) throw error;
    reportNotChosen(work, error);
    if (work.gate.trigger === 'run') return [];
    say(work, `Falling back to the first ${count}.`);
    // Keeps the order in which the search found them: of 12 candidates and a count of 3, the first
    // three.
    return candidates.slice(0, count);
  }
}

function selectionPrompt(
  { persona, config }: RedditWork,
  candidates: reddit.ListingRow[],
  count: number,
): ChatMessage[] {
  // The first eight keywords are enough as a hint and keep the prompt short. Without keywords the
  // string is empty and the whole line is left out below.
  const signals = config.keywords.slice(0, 8).join(', ');
  const system = [
    'You help pick Reddit posts worth replying to as a community member with relevant expertise.',
    introduction(persona),
    '',
    buildSelectionContext({ persona, config }),
    ...(signals ? [`Domain/topic signals (match semantically — not just exact words): ${signals}.`] : []),
  ];
  // The advice on young posts becomes `false` when only comments may be answered, since a post
  // without comments then offers nobody to reply to. The filter at the end removes it.
  const user = [
    'Pick posts where a reply from someone with this background would add genuine value or insight — even if the post uses different words than the domain signals above (semantic match, not keyword match). Use your goal and brand posture above to break ties.',
    config.replyTarget !== 'comments' &&
      'A young post with few or no comments is a GOOD target, not a weak one: you can answer the original poster directly while they are still reading. Do not prefer a post just because it is busy.',
    `Posts:\n${material(candidates.map(describe).join('\n\n'))}`,
    `Return the numbers of the posts that are a strong fit, best first, comma-separated (e.g. "2,5,0") — at most ${count}. If none of them fit, return "-1". ${POLITICAL_LINE}`,
  ];
  // The system lines are joined unfiltered, so the empty string among them remains as a blank
  // line. The user's parts are filtered first, because one of them may be `false`.
  return [
    { role: 'system', content: system.join('\n') },
    { role: 'user', content: user.filter(Boolean).join('\n\n') },
  ];
}

/**
 * `index` comes from map and starts at 0, as the prompt's example "2,5,0" does. That is why "no
 * fit" has to be -1 and not 0.
 */
function describe({ subreddit = '?', title, excerpt, comments, created }: reddit.ListingRow, index: number) {
  const minutes = minutesSince(created);
  // An unknown number of comments is left out, while a known 0 is stated, because it speaks for
  // the post. The age is compared with undefined in the same way. A post from 90 minutes ago reads
  // "90m old", one from 200 minutes ago "3h old".
  const facts = [
    comments !== undefined && (comments === 0 ? 'no comments yet' : `${comments} comments`),
    minutes !== undefined && ageText(minutes),
  ].filter(Boolean);
  return [
    `${index}. [r/${subreddit}] ${title}`,
    ...(excerpt ? [`   ${excerpt.slice(0, 240)}`] : []),
    ...(facts.length > 0 ? [`   (${facts.join(', ')})`] : []),
  ].join('\n');
}
