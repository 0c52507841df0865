// Reads the web site that a profile links to, without the browser: it often tells more about a person than
// the profile.

import { hasSecurityThreat } from '../../generation/generation.ts';
import type { OutreachConfig } from '../../shared/shared.ts';
import type { Prospecting } from './work.ts';

const LONGEST = 1500;

/** The site's first words; empty when it cannot be read, or has instructions for the model. */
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
    return ''; // not stored, so it is tried again when the next person links there
  }
}
