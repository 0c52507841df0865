// Two questions to the model about whom to write to: a cheap one about everybody who was found, and a
// thorough one about each who is left.

import { customerText } from '../../email/email.ts';
import { material, oneLine } from '../../generation/generation.ts';
import { say } from '../common/common.ts';
import {
  askForFit,
  askWhomToKeep,
  type Fit,
  fitScale,
  judge,
  productOf,
} from '../prospecting/prospecting.ts';
import type { ProspectCandidate } from './candidate.ts';
import { talksToModels, withoutThreats } from './dossier.ts';
import { handleOf, labelOf } from './email-people.ts';
import { type EmailWork, LIMITS } from './settings.ts';

/**
 * With fewer candidates than this to show, the model isn't asked and everybody is kept.
 */
const FEWEST = 3;
/**
 * Candidates beyond this number skip the pre-screen and stay in the list.
 */
const MAX_AT_ONCE = 20;
const LONGEST = 200;
const MAX_HOOK = 300;

/** Candidates that the model rules out are never looked at again, so an unclear answer rules out nobody. */
export async function prescreenCandidates(
  work: EmailWork,
  candidates: ProspectCandidate[],
): Promise<ProspectCandidate[]> {
  // Worked out once for each candidate, for the filter and for the prompt. Those left with no
  // evidence are not shown to the model, which would have nothing to judge by, but they are still
  // returned.
  const lines = new Map(candidates.map((candidate) => [candidate, withoutThreats(candidate.evidence)]));
  const batch = candidates.filter((one) => lines.get(one) && !talksToModels(one)).slice(0, MAX_AT_ONCE);
  if (batch.length < FEWEST || !work.config.icpProfile) return candidates;
  // The model sees numbers from 1 in place of real handles, and the same numbering leads back to
  // the batch below. If it keeps 1 and 3 out of four, the second and the fourth are dropped.
  const people = batch.map((candidate, index) => ({
    handle: String(index + 1),
    text: `${oneLine(labelOf(candidate))} — ${oneLine(lines.get(candidate) ?? '').slice(0, LONGEST)}`,
  }));
  const kept = new Set(await askWhomToKeep(work, PRESCREEN, people, customerText(work.config)));
  // Small models repeat the example from the prompt, which is no answer.
  const isClear = kept.size > 0 && [...kept].join() !== EXAMPLE.join();
  // An empty answer, or exactly 1, 3, 5 in that order, drops nobody. A genuine choice of these
  // three is thus ignored as well, which costs some scoring but loses no candidate.
  const dropped = !isClear ? [] : batch.filter((_, index) => !kept.has(String(index + 1)));
  if (dropped.length === 0) return candidates;
  for (const candidate of dropped) judge(work, handleOf(candidate), 'prescreen_reject');
  say(work, `Pre-screen: ${batch.length - dropped.length}/${batch.length} look promising.`);
  // Filters the full list and not the batch, so that candidates who were never shown to the model
  // remain, in their old order.
  return candidates.filter((candidate) => !dropped.includes(candidate));
}

const EXAMPLE = [1, 3, 5];
const PRESCREEN = `You shortlist companies/people worth deeper research for B2B email outreach.
Reply ONLY with JSON, no markdown: {"keep": [${EXAMPLE.join(', ')}, ...]} (the numbers of candidates to keep)
This is a cheap first pass, NOT the final score. Be inclusive: keep anyone plausibly matching the ICP, drop only clear mismatches (wrong industry, aggregators, media sites, obvious non-businesses).`;

/**
 * A setting of 0 counts as not set. The prompt and the threshold in `qualifyAndDraftOne` both use
 * this function, so the scale that the model is told matches the limit that is applied.
 */
export const minFit = ({ config }: Pick<EmailWork, 'config'>): number =>
  config.minFitScore || LIMITS.minFitScore;

/** The result of `askForFit`. Its hook is a detail with which the e-mail can begin. */
export async function scoreProspect(
  work: Pick<EmailWork, 'chat' | 'config' | 'persona' | 'emit'>,
  dossier: string,
): Promise<Fit | 'unreadable' | 'unavailable'> {
  // The product is named separately only if the profile holds no summary of it.
  const isToldByProfile = Boolean(work.config.icpProfile?.productSummary);
  const fit = await askForFit(work, {
    system: `You score how well a company/person fits an ideal customer profile (ICP) for B2B email outreach.
Reply ONLY with JSON, no markdown: {"score": <0-100>, "reasoning": "<one concise sentence>", "observation": "<one specific, concrete detail about THEM worth referencing in an email, as they put it themselves; empty if there is none>"}
${fitScale(minFit(work))}
A prospect does NOT need to match every ICP attribute. Interpret adjacent roles/industries generously; negative signals that hold in part pull no score under 30.
Judge by what the dossier says, and by nothing that you only suppose. Only where the notes "From your list" say that they want no e-mails or no contact, the score is 0.`,
    user: `${customerText(work.config)}${isToldByProfile ? '' : `\nOur product: ${productOf(work)}`}

Prospect dossier:
${material(dossier)}

Score this prospect.`,
  });
  // `unreadable` and `unavailable` are passed on as they are, because the caller records the first
  // against the candidate and stops the run at the second.
  if (typeof fit === 'string') return fit;
  // The model may leave this out or send another type. The hook is then empty, and the score still
  // counts.
  const { observation } = fit.answer;
  return { ...fit, hook: typeof observation === 'string' ? observation.trim().slice(0, MAX_HOOK) : '' };
}
