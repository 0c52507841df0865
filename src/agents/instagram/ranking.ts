// The model judges whether posts are worth a comment. No post gets a comment without this.

import {
  buildGoalHint,
  isDailyLimit,
  isYes,
  material,
  oneLine,
  POLITICAL,
  readJsonRows,
  readScore,
  UnreadableAnswer,
} from '../../generation/generation.ts';
import { type InstagramConfig, messageOf, type WatchProfile } from '../../shared/shared.ts';
import { reportUnjudged } from '../common/common.ts';
import type { Candidate } from './inspection.ts';
import { tokensFor } from './rows.ts';
import { type InstagramWork, say } from './settings.ts';

/**
 * A candidate with the model's verdict, which lives only as long as one ranking.
 */
interface Ranked extends Candidate {
  fit: number;
  reason: string;
}

/**
 * At most `max` posts, the best first, and one of each author; undefined when the model gives no judgement.
 */
export async function pickBestPosts(
  work: InstagramWork,
  candidates: Candidate[],
  max = 3,
): Promise<Candidate[] | undefined> {
  // An empty list means that no post was good enough, unlike undefined: `streamTargets` sets the
  // post aside on the first and ends its search on the second.
  if (candidates.length === 0) return [];
  const { chat, config } = work;
  const business = config.productDesc || config.personaBio || '';
  say(
    work,
    `🧠 Asking AI to pick from ${candidates.length} post(s). Business: "${business.slice(0, 90) || '(none set)'}"`,
  );
  // The numbers logged here are the same that the model sees and answers with.
  for (const [index, { author, caption }] of candidates.entries()) {
    say(work, `  [${index}] @${author}: "${caption.slice(0, 90)}"`);
  }
  try {
    const answer = await chat(question(config, business, candidates), config, tokensFor(candidates.length));
    const rows = readJsonRows(answer);
    if (!rows) throw new UnreadableAnswer('It gave no ranking.');
    const ranked = rank(rows, candidates);
    // Throws, because posts that count as judged are never looked at again.
    if (rows.length > 0 && ranked.length === 0) throw new UnreadableAnswer('It judged none of them.');
    // Cut only after `choose` has left one post for each author, so `max` counts people.
    const picks = choose(ranked).slice(0, max);
    // Logs the posts that were not picked too, with the score they would have needed.
    for (const { author, fit, reason, profile } of ranked) {
      const needed = postOpportunityThreshold(profile);
      say(work, `@${author}: post opportunity ${fit}/100 (needs ${needed})${reason && ` — ${reason}`}`);
    }
    say(work, `🧠 Ranked ${ranked.length} candidate(s), selected ${picks.length}.`);
    return picks;
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    reportUnjudged(work, error, `🧠 AI selection failed (${messageOf(error)}) — skipping to stay safe.`, say);
    return undefined;
  }
}

/** Small models repeat the prompt's example as their answer. */
const EXAMPLE_REASON = 'short reason';

/**
 * Matches the model's rows to the candidates by index, and drops rows that point to none or carry
 * no usable score.
 */
function rank(rows: Record<string, unknown>[], candidates: Candidate[]): Ranked[] {
  const ranked = rows.flatMap(({ index, fit, political, reason }): Ranked[] => {
    // `Number` turns null and an empty string into 0, which would credit the row to the first
    // post.
    const candidate = index === null || index === '' ? undefined : candidates[Number(index)];
    if (!candidate) return [];
    // A political post gets 0 instead of being dropped. It then counts as judged, yet stays below
    // even the lowest threshold of 25. A row that repeats the example reason is dropped first,
    // since its other values may be copied as well.
    const rated = reason === EXAMPLE_REASON ? undefined : isYes(political) ? 0 : readScore(fit);
    return rated === undefined
      ? []
      : [{ ...candidate, fit: rated, reason: oneLine(String(reason ?? '')).slice(0, 240) }];
  });
  // Among equal scores the newer post comes first.
  return ranked.sort((one, other) => other.fit - one.fit || other.postedAt.localeCompare(one.postedAt));
}

/** Picks each person's newest fitting post, not the best one. */
function choose(ranked: Ranked[]): Ranked[] {
  const ofAuthor = new Map<string, Ranked>();
  for (const post of ranked) {
    const { author, profile, fit, postedAt } = post;
    // A good post is not enough: its author must have been judged and be active at this moment.
    const isFit =
      profile.qualifiedAt && profile.status === 'active' && fit >= postOpportunityThreshold(profile);
    const known = ofAuthor.get(author);
    // If an author with score 90 has an older post rated 80 and a newer one rated 40, the newer
    // wins, as both reach 25. At equal times the first stays, which is the better rated.
    if (isFit && (!known || postedAt > known.postedAt)) ofAuthor.set(author, post);
  }
  // Sorted again, because a newer post takes over the place of the one it replaced, though its
  // score may be lower.
  return [...ofAuthor.values()].sort((one, other) => other.fit - one.fit);
}

/** The score that a post needs: lower when its author fits well. */
export function postOpportunityThreshold({ score }: Pick<WatchProfile, 'score'>): number {
  // A score of 85 needs 25, 75 needs 30, and 70, the lowest that qualifies, needs 35. A missing
  // score counts as 0 and needs 35.
  if ((score ?? 0) >= 85) return 25;
  return (score ?? 0) >= 75 ? 30 : 35;
}

function question(
  { agentGoal, targetingContext }: InstagramConfig & { targetingContext?: string },
  business: string,
  candidates: Candidate[],
) {
  const system = [
    'You rank Instagram posts as opportunities for a genuine, useful human comment that earns relevant reach.',
    `Return ONLY a JSON array of objects: [{"index":0,"political":false,"fit":0,"reason":"${EXAMPLE_REASON}"}].`,
    `political says whether the post is ${POLITICAL}. Those get no comment.`,
    'fit, from 0 to 100, says whether the person represented by this business can add a specific, natural observation to the post, in front of the audience of its author. Include every candidate, best first.',
    'The post need not be about the business or its product: the work of that audience, its decisions, lessons, launches, failures and industry are useful. Reject unrelated lifestyle content, sensitive topics, whatever a child may have written, engagement bait without substance, and posts without a concrete detail to respond to.',
    buildGoalHint(agentGoal),
    `Business: ${business || '(none set)'}`,
    targetingContext || '',
  ];
  // The index must be the position in `candidates`, because `rank` looks the post up by it. Bio
  // and caption are put on one line each, so that their line breaks do not blur where a post
  // begins.
  const posts = candidates.map(({ author, profile, postedAt, caption }, index) => {
    const bio = oneLine(profile.bio) || '(unknown)';
    return `[${index}] @${author}\nBio: ${bio}\nPosted: ${postedAt}\nCaption: ${oneLine(caption).slice(0, 700)}`;
  });
  return [
    { role: 'system' as const, content: system.join('\n') },
    { role: 'user' as const, content: material(posts.join('\n\n')) },
  ];
}
