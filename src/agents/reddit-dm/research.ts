// Describes a person to the model, and asks how well they fit.

import { material, oneLine } from '../../generation/generation.ts';
import type { RedditDmCandidate, RedditDmConfig } from '../../shared/shared.ts';
import type { reddit } from '../../sites/sites.ts';
import { askForFit, fitScale, POLITICAL_FIELD } from '../prospecting/prospecting.ts';
import type { RedditDmWork } from './settings.ts';

/** The description of a person, without empty lines. */
export function dossier(
  { username, hook, hookRole, source, sourceContext }: RedditDmCandidate,
  { bio, commentKarma, cakeDay, recentActivity }: reddit.RedditProfile,
  siteExcerpt: string,
): string {
  // An empty subreddit adds nothing to the label: "[comment]" instead of "[comment in r/foo]".
  const activity = recentActivity.map(
    ({ kind, subreddit, text }) => `- [${kind}${subreddit && ` in r/${subreddit}`}] ${oneLine(text)}`,
  );
  // Parts that do not apply become false, null or empty and are filtered out at the end. Karma is
  // compared with null because a plain truth test would drop a karma of 0, which is a real value.
  // The hook stands before bio and activity, in line with the scoring prompt, which lets the
  // primary signal outweigh the rest.
  return [
    `Reddit user: u/${username}`,
    source === 'engaged' &&
      "Note: the user's Reddit reply agent engaged with this person before (warm prospect).",
    hook &&
      `PRIMARY SIGNAL — what surfaced them, their ${hookRole} in ${oneLine(sourceContext) || 'a thread'}:\n"${oneLine(hook)}"`,
    bio && `Bio: ${oneLine(bio)}`,
    commentKarma !== null && `Comment karma: ${commentKarma}`,
    cakeDay && `Account since: ${cakeDay}`,
    activity.length > 0 &&
      `Recent activity (background only: no sign of a fit, and never a disqualifier):\n${activity.join('\n')}`,
    siteExcerpt && `Their website says (excerpt): ${oneLine(siteExcerpt)}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * The ideal customer as the model reads it. The user's own words come first and count most: generated notes
 * may add to them, but never narrow them.
 */
function icpContext({
  icpDescription,
  icpProfile,
  productDesc,
}: Pick<RedditDmConfig, 'icpDescription' | 'icpProfile' | 'productDesc'>): string {
  // A missing profile or list turns into an empty one, so the length checks below need no guards.
  // The defaults cover undefined, not null.
  const { expandedDescription, examplePersonas = [], positiveSignals = [] } = icpProfile ?? {};
  const { negativeSignals = [], productSummary } = icpProfile ?? {};
  // An empty summary also falls back to the user's own product text, which `??` would not do.
  const product = productSummary || productDesc;
  // "(not specified)" appears only when both the user's text and the generated notes are missing.
  // The personas are joined with their heading as the first element, so each persona gets its own
  // "- " line and the heading gets none.
  return [
    icpDescription && `ICP, in the user's own words (authoritative):\n${icpDescription}`,
    expandedDescription &&
      `Generated notes on it (secondary: they may enrich the user's words, never narrow them):\n${expandedDescription}`,
    !icpDescription && !expandedDescription && 'ICP: (not specified)',
    examplePersonas.length > 0 &&
      ['Example personas (illustrations, not requirements):', ...examplePersonas].join('\n- '),
    positiveSignals.length > 0 && `Positive signals: ${positiveSignals.join('; ')}`,
    negativeSignals.length > 0 && `Negative signals (explicit disqualifiers): ${negativeSignals.join('; ')}`,
    product && `Our product: ${product}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * Builds the system prompt around the agent's own minimum score, which `fitScale` receives, so the
 * calibration text follows the setting. The wording about reasoning matters beyond the score:
 * `qualify` stores that sentence and hands it to `writeTo` for the message. The rule against
 * scores below 30 for missing evidence is an instruction to the model; nothing here enforces it.
 */
const scoringFor = (
  min: number,
) => `You score how well a Reddit user fits an ideal customer profile (ICP), from what they wrote.
Reply ONLY with a JSON object, no markdown: {"score": <0-100>, "reasoning": "<one concise sentence>", "site_summary": "<one sentence about their website, or empty>"}

SCORE THE PROBLEM, NOT THE PERSON
The only question is whether this person has the problem that the product solves.
- Never require seniority, a job title, an employer, a company of some size or stage, or professional standing. A hobby, a course or a side project counts when the ICP includes such people.
- Never require expertise. Whoever is still struggling scores higher; whoever has mastered the problem needs the product least.
- Read the ICP literally. Never replace it with a more senior version of it.

EVIDENCE
- The PRIMARY SIGNAL outweighs everything else.
- Unrelated interests, hobbies or subreddits disqualify nobody.

CALIBRATION
${fitScale(min)}
A disqualifier is a listed negative signal, a bot, a recruiter, a competitor, or somebody who sells the same.
Missing evidence disqualifies nobody, and is never a reason for less than 30.

The reasoning names the thing in their own words that shows the fit, so that somebody can write to them about it. Before you answer, read it again and drop every reason that the ICP never asked for.
${POLITICAL_FIELD}`;

/**
 * Puts the ideal customer first and the dossier after it. The dossier holds text that strangers
 * wrote, so it passes through `material`, while the user's own settings go in directly. Besides a
 * fit, `qualify` expects two other answers from this call: "unavailable", which ends the run, and
 * "unreadable", which counts as a failure for this person only.
 */
export function scoreProspect(work: RedditDmWork, about: string) {
  const user = `${icpContext(work.config)}\n\nProspect dossier:\n${material(about)}\n\nScore this prospect.`;
  return askForFit(work, { system: scoringFor(work.config.minFitScore), user });
}
