/*
 * Creates an Instagram double with the given people and conversations, opens it as instagram.com,
 * and returns both together for the tests.
 */
import { createInstagram, type InstagramDouble } from '../doubles/instagram/instagram.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  instagram: InstagramDouble;
}

export async function openInstagram(conversations = '', people = ''): Promise<Setup> {
  const instagram = createInstagram({ conversations, people, thinks: 20 });
  return { instagram, ...(await openSite(instagram, 'instagram.com')) };
}
