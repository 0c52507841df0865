/*
 * Creates a Facebook double with the given conversations and opens it as facebook.com, returning
 * both together for the tests.
 */
import { createFacebook, type FacebookDouble } from '../doubles/facebook/facebook.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  facebook: FacebookDouble;
}

export async function openFacebook(conversations = ''): Promise<Setup> {
  const facebook = createFacebook({ conversations, thinks: 20 });
  return { facebook, ...(await openSite(facebook, 'facebook.com')) };
}
