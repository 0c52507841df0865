// How much a text says, how long it may be, and how long the site will find it.

import { platformCharLimitMain } from './platforms.ts';
import type { Agent } from './records/records.ts';
import { lengthOnX } from './x-length.ts';

type Writer = Pick<Agent, 'platform' | 'twitterPremium'>;

/** X counts every link as this long. */
const TCO_URL_LENGTH = 23;
const URL_RE = /https?:\/\/\S+/gi;

/** Characters that a text of this agent may have; null where there is no limit worth showing. */
export function platformCharLimit(agent: Writer | null | undefined): number | null {
  if (agent?.platform === 'facebook') return 8000;
  return platformCharLimitMain(agent) ?? null;
}

export function effectiveLength(text: string | null | undefined, agent: Writer | null | undefined): number {
  if (!text || !agent?.platform?.startsWith('twitter')) return text?.length ?? 0;
  return lengthOnX(text.replace(URL_RE, 'x'.repeat(TCO_URL_LENGTH)));
}

/** Length in letters of an alphabet: a sign that stands for a syllable or a word counts as two. */
export function textWeight(text: string): number {
  return text.length + (text.match(/[\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/gu)?.length ?? 0);
}
