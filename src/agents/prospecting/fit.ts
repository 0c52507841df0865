// Asks the model how well a person fits.

import {
  type ChatMessage,
  isDailyLimit,
  isYes,
  POLITICAL,
  type Prompt,
  readJsonObject,
  scoreIn,
} from '../../generation/generation.ts';
import { messageOf } from '../../shared/shared.ts';
import { sayUntilNextRun } from './failures.ts';
import type { Prospecting } from './work.ts';

const ATTEMPTS = 2;

export interface Fit {
  /** 0 to 100. */
  score: number;
  /** True if the prompt asked for it with `POLITICAL_FIELD`, and the model said so. */
  isPolitical: boolean;
  reasoning: string;
  /** One sentence about the person's web site, if it was requested. */
  siteSummary: string;
  /** The detail on which the message is based, if it was requested. */
  hook: string;
  /** The model's whole answer, for prompts that ask for more. */
  answer: Record<string, unknown>;
}

/**
 * Tells the model what the score decides. `min` is the user's own minimum: with another number in the
 * prompt, the wrong people would be accepted or rejected.
 */
export const fitScale = (
  min: number,
) => `Whoever gets ${min} or more gets one personal message, and nobody else does.
${min} and up: a plausible fit, partial matches and adjacent cases among them. The clearer the fit, the higher.
30 to ${Math.max(31, min - 1)}: a weak fit, or somebody who merely comes near.
Below 30: only for an explicit disqualifier, for whoever seems to be under 18, and for whoever sells what we sell: a competitor is no customer, however many positive signals they show. Whoever merely uses, needs or recommends such a thing is no competitor.`;

/** Ends a prompt about somebody who may get a direct message. */
export const POLITICAL_FIELD = `Add "political": true if their profile, or the post or comment that led to them, is ${POLITICAL}; else false.`;

/**
 * The prompt asks for JSON with `score` and `reasoning`, and with `site_summary` or `primaryHook` if needed.
 * `unreadable`: the model answered twice without a score. `unavailable`: the model did not answer, which says
 * nothing about the person; the user was told. Throws if the model refuses to answer today.
 */
export async function askForFit(
  work: Pick<Prospecting, 'chat' | 'config' | 'emit'>,
  { system, user }: Prompt,
): Promise<Fit | 'unreadable' | 'unavailable'> {
  const messages: ChatMessage[] = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ];
  let failure: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    try {
      failure = undefined;
      const answer = readJsonObject(await work.chat(messages, work.config));
      const score = answer ? scoreIn(answer) : undefined;
      if (answer && score !== undefined) return { score, ...fitIn(answer) };
    } catch (error) {
      if (isDailyLimit(error)) throw error;
      failure = error;
    }
  }
  if (failure === undefined) return 'unreadable';
  sayUntilNextRun(work, messageOf(failure));
  return 'unavailable';
}

function fitIn(answer: Record<string, unknown>): Omit<Fit, 'score'> {
  const textOf = (value: unknown, max: number) =>
    typeof value === 'string' ? value.trim().slice(0, max) : '';
  return {
    answer,
    isPolitical: isYes(answer.political),
    reasoning: textOf(answer.reasoning, 300),
    siteSummary: textOf(answer.site_summary, 300),
    hook: textOf(answer.primaryHook, 500),
  };
}
