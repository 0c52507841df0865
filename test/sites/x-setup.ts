/*
 * Opens an X double under x.com and twitter.com, and returns the double together with the opened
 * site.
 */
import { createX, type XDouble } from '../doubles/x/x.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  x: XDouble;
}

export async function openX(conversations = '', people?: string): Promise<Setup> {
  const x = createX({ conversations, people, thinks: 20 });
  return { x, ...(await openSite(x, 'x.com', 'twitter.com')) };
}
