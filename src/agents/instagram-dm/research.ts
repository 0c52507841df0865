// Describes a person to the model, and asks how well they fit.

import { material, oneLine } from '../../generation/generation.ts';
import type { InstagramCandidate } from '../../shared/shared.ts';
import type { instagram } from '../../sites/sites.ts';
import { askForFit, fitScale, icpText, POLITICAL_FIELD } from '../prospecting/prospecting.ts';
import type { InstagramDmWork } from './settings.ts';

export interface PostSummary {
  caption: string;
  url: string;
  /** What the post's picture shows, for models that can see. */
  visualSummary: string;
}

/**
 * What was found out about a person. It is stored, so that another text can be written without opening their
 * profile again.
 */
export interface Research {
  candidate: InstagramCandidate;
  profile: Pick<instagram.InstagramProfile, 'name' | 'bio' | 'followers'>;
  posts: PostSummary[];
}

/** The description of a person, without empty lines. `inbound`: what they have written to the user. */
export function dossierText({ candidate, profile, posts }: Research, inbound = ''): string {
  const { handle, source, caption, comment } = candidate;
  const { name, bio, followers } = profile;
  const row = (title: string, value: string | number | null | undefined) =>
    value && `${title}: ${oneLine(String(value))}`;
  const summaries = posts.map(({ caption: text, visualSummary }, index) =>
    [`${index + 1}. ${oneLine(text)}`, row('Visual', visualSummary)].filter(Boolean).join(' '),
  );
  return [
    `Instagram: @${handle}`,
    name !== handle && row('Name', name),
    row('Profile', bio),
    row('Followers', followers),
    source === 'engaged' && "Warm signal: the founder recently commented on this person's post.",
    row(source === 'topic' ? 'Discovery post' : 'Engagement post', caption),
    row('Founder comment', comment),
    summaries.length > 0 && ['Recent posts:', ...summaries].join('\n'),
    row('Inbound messages', inbound),
  ]
    .filter(Boolean)
    .join('\n');
}

const WROTE_FIRST =
  'This person wrote to the user first and waits for an answer. Whoever asks about the offer, or simply talks, gets one however little the profile fits: only spam, abuse and sales pitches score low.';

const scoringFor = (
  min: number,
  isReply: boolean,
) => `You score how well a person on Instagram fits an ideal customer profile (ICP).
Reply ONLY with JSON, no markdown: {"score": <0-100>, "reasoning": "<one concise sentence>", "primaryHook": "<one detail from their own words or work>"}

${fitScale(min)}${isReply ? `\n${WROTE_FIRST}` : ''}

The reasoning says what in their words or work shows the fit. The hook is the single detail that a message to them could begin with: something they wrote, made or showed, in their own words, never a trait or a compliment. Leave it empty where there is none.
${POLITICAL_FIELD}`;

export function scoreProspect(work: InstagramDmWork, dossier: string, isReply: boolean) {
  const { instagramDiscoveryTerms: topics, productDesc, icpProfile } = work.config;
  const about = [
    icpText(work.config),
    `Targeting notes: ${topics.join(', ') || '(none)'}`,
    !icpProfile?.productSummary && productDesc && `Our product: ${productDesc}`,
    `Mode: ${isReply ? 'reply to inbound conversation' : 'cold first touch'}`,
  ];
  const user = `${about.filter(Boolean).join('\n')}\n\nProspect dossier:\n${material(dossier)}\n\nScore this prospect.`;
  return askForFit(work, { system: scoringFor(work.config.minFitScore, isReply), user });
}
