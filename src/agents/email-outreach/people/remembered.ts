// Remembers what a look-up found, or that it found nothing, for two weeks. When a site or service did not
// answer, a look-up that found nothing is not remembered.

import type { ResearchContext } from '../candidate.ts';

const DAYS = 14;

export async function remembered<T>(
  key: string,
  context: ResearchContext,
  look: (context: ResearchContext) => Promise<T | null>,
): Promise<T | null> {
  const known = context.cacheGet<T | ''>(key, DAYS);
  if (known !== null) return known || null;
  let isWhole = true;
  const unanswered = () => {
    isWhole = false;
  };
  const found = await look({ ...context, unanswered });
  if (found !== null || isWhole) context.cacheSet(key, found ?? '');
  else context.unanswered();
  return found;
}
