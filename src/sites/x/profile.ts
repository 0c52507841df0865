// What a person's profile says about them.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { profileUrl } from './addresses.ts';
import { postElement, postText } from './cards.ts';
import { navigate } from './navigation.ts';
import { readNotice } from './site-words.ts';

/** A profile, with its numbers as the page shows them. */
export interface XProfile {
  name: string;
  bio: string;
  location: string;
  /** The address of the link, usually a short one that redirects. */
  website: string;
  websiteText: string;
  joined: string;
  followers: string;
  following: string;
  verified: boolean;
  /** The profile has a button for messages. */
  dmOpen: boolean;
  recentTweets: string[];
}

const BUTTONS_MS = 4000;

/** Undefined when the page shows nobody. `slowDown`: the site wants fewer requests from the account. */
export async function readProfile(
  page: Page,
  handle: string,
): Promise<{ profile?: XProfile; slowDown: boolean }> {
  await navigate(page, profileUrl(handle));
  await pause(3000 + Math.random() * 3000);
  // The person may appear late.
  const read = () => readPage(page, facts, postElement, postText);
  let profile = await waitFor(read, { ms: 8000, everyMs: 500 });
  // The buttons of the profile appear after the person, and most profiles have none for messages.
  if (profile && !profile.dmOpen) {
    const readOpen = async () => {
      const now = await read();
      return now?.dmOpen && now;
    };
    profile = (await waitFor(readOpen, { ms: BUTTONS_MS, everyMs: 500 })) ?? profile;
  }
  const { slowDown, gone } = await readNotice(page);
  return { profile, slowDown: slowDown && !gone };
}

function facts(dom: Dom, post: string, postText: string): XProfile | undefined {
  const find = (name: string) => dom.find(`[data-testid="${name}"]`);
  const person = find('UserName');
  if (!person) return undefined;
  const firstLine = (element: Element | null) => dom.linesOf(element).split('\n')[0].trim();
  const count = (...endings: string[]) =>
    firstLine(endings.map((ending) => dom.find(`a[href$="/${ending}"]`)).find(Boolean) ?? null);
  const site = find('UserUrl');
  const link = site && (site.matches('a') ? site : dom.find('a', site));
  return {
    name: firstLine(person),
    bio: dom.linesOf(find('UserDescription')),
    location: dom.textOf(find('UserLocation')),
    website: link?.getAttribute('href') ?? '',
    websiteText: dom.textOf(site),
    joined: dom.textOf(find('UserJoinDate')),
    followers: count('verified_followers', 'followers'),
    following: count('following'),
    verified: dom.find('svg[data-testid="icon-verified"]', person) !== null,
    dmOpen: find('sendDMFromProfile') !== null,
    recentTweets: dom
      .findAll(post)
      .slice(0, 5)
      .map((article) => dom.linesOf(dom.find(postText, article)).slice(0, 200))
      .filter(Boolean),
  };
}
