// The site that a person's profile links to, read without the browser: who somebody is stands there more often than
// in a profile.

import { hasSecurityThreat } from '../../generation/generation.ts';
import type { OutreachConfig } from '../../shared/shared.ts';
import type { Prospecting } from './work.ts';

const LONGEST = 1500;

/** Its first words; empty when it cannot be read, or talks to the model. */
export async function readWebsite(
  {
    outreach,
    readSite,
    config,
  }: Pick<Prospecting<OutreachConfig & { researchCacheDays: number }>, 'outreach' | 'readSite' | 'config'>,
  url: string,
): Promise<string> {
  const key = `site:${url}`;
  const known = outreach.cacheGet<{ excerpt?: string }>(key, config.researchCacheDays);
  if (known) return known.excerpt ?? '';
  try {
    const text = await readSite(url);
    const excerpt = hasSecurityThreat(text) ? '' : text.slice(0, LONGEST);
    outreach.cacheSet(key, { excerpt });
    return excerpt;
  } catch {
    return ''; // tried again when somebody links there next time
  }
}
