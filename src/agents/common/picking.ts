// The model picks the post where a reply is of most use. No other check decides whether a post fits.

import {
  assertChoice,
  buildPickPrompt,
  isDailyLimit,
  type PickConfig,
  type PickPersona,
  parsePick,
  politicalIn,
  readJsonObject,
} from '../../generation/generation.ts';
import { messageOf, textIn } from '../../shared/shared.ts';
import { reportUnjudged, type Writing } from './work.ts';

const SHORTEST_EVIDENCE = 8;

type PickingConfig = PickConfig & {
  /** A post is only picked when its author fits the ideal customer. */
  relationshipSelection?: boolean;
};

/**
 * `post` is undefined if nothing fits. If the model fails, nobody has read the posts: then it is the first one
 * with `mustPick`, since the user reviews what is written for it, and none otherwise; `failure` contains the
 * error. `standIns` are the other posts worth an answer, the best first. Political posts are never chosen, and
 * handed to `passOver`, so that they do not take the place of others the next time.
 */
export async function pickPost<Post extends { author: string; text: string }>(
  work: Pick<Writing<PickingConfig>, 'chat' | 'config' | 'persona'>,
  candidates: Post[],
  {
    platformLabel,
    mustPick = false,
    passOver = () => {},
  }: { platformLabel: string; mustPick?: boolean; passOver?(post: Post): void },
): Promise<{ post?: Post; standIns: Post[]; reason: string; failure?: unknown }> {
  if (candidates.length === 0) return { standIns: [], reason: '' };
  const { chat, config, persona } = work;
  const isForCustomers = config.relationshipSelection === true;
  try {
    const answer = await chat(
      question({ persona, config, candidates, platformLabel, mustPick }, isForCustomers),
      config,
    );
    assertChoice(answer);
    const political = politicalIn(answer).flatMap((place) => candidates[place] ?? []);
    for (const post of political) passOver(post);
    const isFit = (post: Post) => !political.includes(post);
    const { index, reason } = parsePick(answer, candidates.length);
    const picked = candidates[index];
    const others = standInsOf(answer, candidates).filter(isFit);
    const fitting = picked && !isFit(picked) ? others[0] : picked;
    if (isForCustomers && !(fitting && isProven(answer, reason, fitting.text))) {
      return { standIns: [], reason: 'ICP relevance was not verified' };
    }
    const post = fitting ?? (mustPick ? candidates.find(isFit) : undefined);
    return { post, standIns: others.filter((other) => other !== post), reason };
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    const post = mustPick && !isForCustomers ? candidates[0] : undefined;
    return { post, standIns: [], reason: '', failure: error };
  }
}

/** Tells the user that no post was chosen, since the model failed. */
export const reportNotChosen = (work: Pick<Writing<unknown>, 'emit'>, failure: unknown): void =>
  reportUnjudged(work, failure, `The model could not choose a post: ${messageOf(failure)}`);

const FOR_CUSTOMERS =
  'These posts were not checked against the ideal customer profile. Only direct relevance to the profile above counts; for posts that merely come near it answer -1.';

function question(
  facts: {
    persona: PickPersona;
    config: PickConfig;
    candidates: { text: string }[];
    platformLabel: string;
    mustPick: boolean;
  },
  isForCustomers: boolean,
) {
  const choice = isForCustomers ? FOR_CUSTOMERS : undefined;
  const { system, user } = buildPickPrompt({ ...facts, choice });
  const others = `
Add "others": the numbers of those that are worth a reply of yours too, best first.`;
  const proof = `
Add "relevanceConfirmed": true only when the relevance is proven, and "evidence": a phrase of the chosen post, word for word, that shows it.`;
  return [
    { role: 'system' as const, content: system },
    { role: 'user' as const, content: user + (isForCustomers ? proof : others) },
  ];
}

function standInsOf<Post>(answer: string, candidates: Post[]): Post[] {
  const { others } = readJsonObject(answer) ?? {};
  const named = Array.isArray(others) ? [...new Set(others)] : [];
  return named.map((index) => candidates[Number(index)]).filter((post) => post !== undefined);
}

/** The model must quote its proof: models that want to please find relevance everywhere. */
function isProven(answer: string, reason: string, text: string): boolean {
  const { relevanceConfirmed, evidence } = readJsonObject(answer) ?? {};
  const quote = textIn(evidence);
  return (
    relevanceConfirmed === true && reason !== '' && quote.length >= SHORTEST_EVIDENCE && text.includes(quote)
  );
}
