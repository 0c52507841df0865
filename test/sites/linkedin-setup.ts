/*
 * Creates a LinkedIn double, opens it as linkedin.com and returns both together, so that tests can
 * steer the site and its page.
 */
import { createLinkedIn, type LinkedInDouble } from '../doubles/linkedin/linkedin.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  linkedin: LinkedInDouble;
}

export async function openLinkedIn(conversations = ''): Promise<Setup> {
  const linkedin = createLinkedIn({ conversations, thinks: 20 });
  return { linkedin, ...(await openSite(linkedin, 'linkedin.com')) };
}
