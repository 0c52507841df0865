// Describes a person to the model, and asks how well they fit.

import { material, oneLine } from '../../generation/generation.ts';
import type { x } from '../../sites/sites.ts';
import { askForFit, fitScale, icpText, POLITICAL_FIELD } from '../prospecting/prospecting.ts';
import type { Candidate, Source } from './candidates.ts';
import type { XDmWork } from './settings.ts';

/**
 * Turns what is known of a person into labelled lines of text, and puts that text with the ideal
 * customer into a prompt that asks for a score. `dossier` only builds the text and `scoreProspect`
 * takes any text, so the caller joins the two. A source without an entry here adds no note.
 */
const NOTES: Partial<Record<Source, string>> = {
  engaged: "Note: this person previously engaged with the user's posts (warm prospect).",
  followers: 'Note: this person already follows the user on X (warm signal, not proof of fit).',
};

/** The description of a person, without empty lines. */
export function dossier(
  { handle, source, post }: Pick<Candidate, 'handle' | 'source' | 'post'>,
  profile: x.XProfile,
  siteExcerpt: string,
): string {
  const { name, bio, location, followers, following, verified, joined, websiteText, recentTweets } = profile;
  // An empty or missing value comes back as it is and is filtered out below, so no bare title
  // appears. A count of "0" is a non-empty string and stays. `oneLine` keeps a value from breaking
  // into several rows.
  const row = (title: string, value: string | undefined) => value && `${title}: ${oneLine(value)}`;
  return [
    `Handle: @${handle}`,
    NOTES[source],
    row('Name', name),
    row('Bio', bio.slice(0, 300)),
    row('Location', location),
    row('Followers', followers),
    row('Following', following),
    verified && 'Verified / Premium: yes',
    joined,
    row('Website', websiteText),
    post && `Tweet that surfaced them: "${oneLine(post.text)}"`,
    recentTweets.length > 0 &&
      ['Recent posts:', ...recentTweets.map((text) => `- ${oneLine(text)}`)].join('\n'),
    row('Their website says (excerpt)', siteExcerpt),
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * `min` is the agent's own `minFitScore`, so the scale that the model reads fits the threshold set
 * for this agent.
 */
const scoringFor = (min: number) => `You score how well an X user fits an ideal customer profile (ICP).
Reply ONLY with JSON, no markdown: {"score": <0-100>, "reasoning": "<one concise sentence>", "site_summary": "<one sentence about their website, or empty>"}

${fitScale(min)}

Nobody has to match every attribute. Read roles, industries and interests generously, adjacent ones too.
The reasoning names what in their own words or work shows the fit, so that somebody can write to them about it.
${POLITICAL_FIELD}`;

/**
 * `about` holds words written by the person, so it goes through `material`, while the customer
 * description comes from the user's settings.
 */
export function scoreProspect(work: XDmWork, about: string) {
  const user = `${icpText(work.config)}\n\nProspect dossier:\n${material(about)}\n\nScore this prospect.`;
  return askForFit(work, { system: scoringFor(work.config.minFitScore), user });
}
