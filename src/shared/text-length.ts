// How long a text may be, and how long the site will find it.

import { platformCharLimitMain } from './platforms.ts';
import type { Agent } from './records/records.ts';

type Writer = Pick<Agent, 'platform' | 'twitterPremium'>;

/** X counts every link as this long. */
const TCO_URL_LENGTH = 23;
const URL_RE = /https?:\/\/\S+/gi;

/** Null where there is no limit worth showing. */
export function platformCharLimit(agent: Writer | null | undefined): number | null {
  if (agent?.platform === 'facebook') return 8000;
  return platformCharLimitMain(agent) ?? null;
}

export function effectiveLength(text: string | null | undefined, agent: Writer | null | undefined): number {
  const plain = text?.length ?? 0;
  if (!agent?.platform?.startsWith('twitter')) return plain;
  const links = text?.match(URL_RE) ?? [];
  return Math.max(
    0,
    links.reduce((length, link) => length + TCO_URL_LENGTH - link.length, plain),
  );
}
