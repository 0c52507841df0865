// Lets a model choose which posts to answer, and reads its choice. `assertChoice` tells an answer that is no choice.

import { readJsonObject } from '../json.ts';
import { oneLine } from '../one-line.ts';
import { UnreadableAnswer } from './answers.ts';
import { material } from './material.ts';
import { brandPosture } from './mention.ts';
import { buildGoalHint, goalOf } from './voice.ts';

/** What no business should join in. Only the model knows it in every language. */
export const POLITICAL = 'about party politics, elections, a war, or hatred of a group of people';

/** The end of a question that is answered with numbers; `parseSelection` reads the second line. */
export const POLITICAL_LINE = `Then add a second line: "Political:" and the numbers of all posts ${POLITICAL}, or "none". Choose none of those.`;

export interface Candidate {
  author?: string;
  text?: string;
}

export interface PickPersona {
  name?: string;
  bio?: string;
  productDesc?: string;
}

export interface PickConfig {
  agentGoal?: string;
  brandMentionMode?: string;
  topics?: string[];
  keywords?: string[];
  /** Posts that the user has turned down. */
  excludeIds?: string[];
  /** What the agent learned from posts that the user turned down. */
  targetingContext?: string;
}

export interface Prompt {
  system: string;
  user: string;
}

/** The agent's aims, one line each. */
export function buildSelectionContext({
  persona,
  config,
}: {
  persona: PickPersona;
  config: PickConfig;
}): string {
  const turnedDown = config.excludeIds?.length ?? 0;
  return [
    persona.productDesc && `What you're building: ${persona.productDesc}`,
    `Your goal: ${goalOf(config.agentGoal).line}`,
    brandPosture(config.brandMentionMode),
    turnedDown &&
      `The user has already turned down ${turnedDown} of your picks: find a meaningfully different angle.`,
    `When choosing: ${buildGoalHint(config.agentGoal)}`,
    'Skip milestone brags, political or sensitive content, whatever a child may have written, and posts where a reply would be forced.',
    config.targetingContext,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Asks for several posts at once; read the answer with `parseSelection`. */
export function buildSelectionPrompt({
  productDesc,
  goalHint,
  candidates,
  mustPick = false,
  max,
}: {
  productDesc?: string;
  goalHint: string;
  candidates: Candidate[];
  mustPick?: boolean;
  max?: number;
}): Prompt {
  const system = [
    'You decide which posts a business should start engaging with.',
    `The business: ${productDesc || 'A small business engaging on social media.'}`,
    goalHint,
    'Rank the posts by where a genuine, specific reply adds value. Leave out whatever a child may have written.',
    mustPick && 'Always choose at least the single best post.',
  ];
  const none = mustPick ? 'Do not answer -1.' : 'Answer -1 if none is worth a reply.';
  return {
    system: system.filter(Boolean).join('\n'),
    user: `${candidateList(candidates)}\n\nAnswer with only the numbers of up to ${maxPicks(max)} posts, best first, comma-separated; leave out those that are clearly weaker. ${none} ${POLITICAL_LINE}`,
  };
}

/** Some models write it behind the chosen posts, on the same line. */
const POLITICAL_ANSWER = /(?:^\W*political\b|(?<![\w-])political\b[^\d\n:]*:).*$/im;

/** Throws if the answer to a choice between posts is none: it names no post, and does not say that none fits. */
export function assertChoice(answer: string): void {
  if (/\d/.test(answer) || readJsonObject(answer) || /\b(none|nothing|neither|no|not)\b/i.test(answer))
    return;
  throw new UnreadableAnswer('It answered something else.');
}

/** The positions of the chosen posts, best first, without those that the model calls political. */
export function parseSelection(answer: string, count: number, max?: number): number[] {
  const political = politicalIn(answer);
  const numbers = numbersIn(answer.replace(POLITICAL_ANSWER, ''));
  const end = numbers.indexOf(-1);
  const chosen = (end < 0 ? numbers : numbers.slice(0, end)).filter((n) => n >= 0 && n < count);
  return [...new Set(chosen)].filter((n) => !political.includes(n)).slice(0, maxPicks(max));
}

/** The positions of the posts that the model calls political, in an answer of any form. */
export function politicalIn(answer: string): number[] {
  const named = readJsonObject(answer)?.political ?? POLITICAL_ANSWER.exec(answer)?.[0];
  const [numbers] = String(named ?? '').split(/\bnone\b/i);
  return numbersIn(numbers);
}

const numbersIn = (text: string) => [...text.matchAll(/-?\d+/g)].map(([digits]) => Number(digits));

/** Asks for the one post that fits the agent best; read the answer with `parsePick`. */
export function buildPickPrompt({
  persona,
  config,
  candidates,
  platformLabel,
  mustPick = false,
  choice = `These ${platformLabel} were already filtered for relevance and safety: find the one that fits best. ${
    mustPick
      ? 'Always pick one. Never return -1.'
      : 'Return -1 only when every option is genuinely off-topic, unsafe or spam-like.'
  }`,
}: {
  persona: PickPersona;
  config: PickConfig;
  candidates: Candidate[];
  /** What the posts are called, such as "tweets" or "LinkedIn posts". */
  platformLabel: string;
  mustPick?: boolean;
  /** When a post may be picked, for posts that were not filtered. */
  choice?: string;
}): Prompt {
  const interests = [...(config.topics ?? []), ...(config.keywords ?? [])].join(', ');
  const system = [
    `You are ${persona.name || 'a builder'}. ${persona.bio ?? ''}`.trim(),
    `Your areas of expertise and interest: ${interests || 'startups, building products'}`,
    buildSelectionContext({ persona, config }),
    choice,
  ];
  return {
    system: system.join('\n'),
    user: `Here are the ${platformLabel} you could reply to:
${candidateList(candidates)}

Pick the ONE that best serves your goal, and never a political one. Answer with ONLY JSON:
{"political": [<the numbers of all posts ${POLITICAL}>], "pick": <its number${mustPick ? '' : ', or -1 if none fit'}>, "reason": "<one short sentence>"}`,
  };
}

/** The chosen post; `index` is -1 for none. */
export function parsePick(answer: string, count: number): { index: number; reason: string } {
  const inRange = (pick: unknown) => {
    // Some models put the number in quotes, or in brackets as in the list.
    const place = typeof pick === 'string' && /^[^\w-]*\d+\W*$/.test(pick) ? Number(/\d+/.exec(pick)) : pick;
    return Number.isInteger(place) && Number(place) >= 0 && Number(place) < count ? Number(place) : -1;
  };
  const chosen = readJsonObject(answer);
  if (chosen) return { index: inRange(chosen.pick), reason: String(chosen.reason ?? '').slice(0, 200) };
  const digits = answer.replace(/[^\d-]/g, '');
  return { index: digits ? inRange(Number(digits)) : -1, reason: '' };
}

/** Each post is on a single line, so that it cannot pretend to be two. */
function candidateList(candidates: Candidate[]): string {
  return material(
    candidates
      .map(
        ({ author = '', text = '' }, index) =>
          `[${index}] @${oneLine(author) || 'unknown'}: "${oneLine(text).slice(0, 200)}"`,
      )
      .join('\n'),
  );
}

function maxPicks(max = 0): number {
  return max > 0 ? max : 3;
}
