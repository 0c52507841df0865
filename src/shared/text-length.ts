// The length of texts: how much they say, how long they may be, and how the site counts them.

import type { Agent } from './records/records.ts';
import { lengthOnX } from './x-length.ts';

type Writer = Pick<Agent, 'platform' | 'twitterPremium'>;

/** X counts every link with this length. */
const TCO_URL_LENGTH = 23;
const URL_RE = /https?:\/\/\S+/gi;

export function effectiveLength(text: string | null | undefined, agent: Writer | null | undefined): number {
  if (!text || !agent?.platform?.startsWith('twitter')) return text?.length ?? 0;
  return lengthOnX(text.replace(URL_RE, 'x'.repeat(TCO_URL_LENGTH)));
}

/** Length of a text, where characters that stand for a syllable or a whole word count as two. */
export function textWeight(text: string): number {
  return text.length + (text.match(/[\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/gu)?.length ?? 0);
}
