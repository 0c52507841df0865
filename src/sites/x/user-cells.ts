// People in the site's lists: search results, suggestions and followers.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { waitForElement } from '../settled.ts';
import { profileUrl, siteUrl } from './addresses.ts';
import { isLoginPage, navigate } from './navigation.ts';

export interface UserCell {
  handle: string;
  name: string;
  bio: string;
  followsYou: boolean;
}

/** The first 25 people. With `mainOnly`, all people of the main list, and none from the side of the page. */
export const readUserCells = (page: Page, { mainOnly = false } = {}): Promise<UserCell[]> =>
  readPage(page, userCells, mainOnly);

/** People whose names or profiles contain the words; may be empty. */
export async function searchPeople(page: Page, query: string): Promise<UserCell[]> {
  await navigate(page, `${siteUrl}search?q=${encodeURIComponent(query)}&f=user`);
  await waitForPeople(page);
  return readUserCells(page);
}

/** People further down in the same list. */
export async function readFurtherPeople(page: Page): Promise<UserCell[]> {
  await scrollOn(page);
  return readUserCells(page, { mainOnly: true });
}

/** Waits for people, since lists appear late. Also resolves when nobody appears in time. */
async function waitForPeople(page: Page): Promise<void> {
  await pause(2500 + Math.random() * 3000);
  await waitForElement(page, '[data-testid="UserCell"]');
}

const ROWS_PER_SCREEN = 6;
const MAX_STALE = 3;

/**
 * The first `count` followers in the order of the page. May return fewer, since it scrolls at most
 * `maxScrolls` times. `ended`: there are no more.
 */
export async function readFollowers(
  page: Page,
  own: string,
  count: number,
  maxScrolls = Number.POSITIVE_INFINITY,
): Promise<{ rows: UserCell[]; ended: boolean }> {
  await navigate(page, `${profileUrl(own)}/followers`);
  await waitForPeople(page);
  if (isLoginPage(page)) throw new SendError('not logged in to X', 'login_required');
  // Rows that are scrolled out of view are removed from the page.
  const found = new Map<string, UserCell>();
  let stale = 0;
  for (let scrolls = Math.min(Math.ceil(count / ROWS_PER_SCREEN) + 3, maxScrolls); ; scrolls--) {
    const before = found.size;
    for (const row of await readUserCells(page, { mainOnly: true })) {
      const key = row.handle.toLowerCase();
      // The site adds people to the list whom it suggests.
      if (row.followsYou && !found.has(key)) found.set(key, row);
    }
    stale = found.size > before ? 0 : stale + 1;
    if (found.size >= count || stale >= MAX_STALE || scrolls <= 0) break;
    await scrollOn(page);
  }
  return { rows: [...found.values()].slice(0, count), ended: stale >= MAX_STALE };
}

async function scrollOn(page: Page): Promise<void> {
  await actOnPage(page, scrollDown, 1100 + Math.floor(Math.random() * 300));
  await pause(1100 + Math.random() * 1000);
}

const scrollDown: Action<[pixels: number], void> = {
  scrolls: true,
  run: (_dom, pixels) => scrollBy(0, pixels),
};

function userCells(dom: Dom, mainOnly: boolean): UserCell[] {
  const column = mainOnly ? dom.find('[data-testid="primaryColumn"]') : null;
  return dom
    .findAll('[data-testid="UserCell"]', column ?? document)
    .filter((cell) => !mainOnly || !cell.closest('[data-testid="sidebarColumn"], aside'))
    .slice(0, mainOnly ? undefined : 25)
    .flatMap((cell) => {
      const lines = dom
        .linesOf(cell)
        .split('\n')
        .map((line) => line.trim())
        .filter(Boolean);
      if (lines.some((line) => dom.says(line, 'x.ad') === 'yes')) return [];
      // People can choose "@somebody" as their display name. Only the link contains the real handle.
      const linked = dom
        .findAll('a[href^="/"]', cell)
        .map((link) => /^\/(\w{1,15})\/?$/.exec(link.getAttribute('href') ?? '')?.[1])
        .find(Boolean);
      const handle = linked ?? lines.map((line) => /^@(\w{1,15})$/.exec(line)?.[1]).find(Boolean);
      if (!handle) return [];
      const isHandle = (line: string) => line.toLowerCase() === `@${handle.toLowerCase()}`;
      const name = isHandle(lines[0]) ? '' : lines[0];
      const told = lines.slice(name ? 1 : 0).filter((line) => !isHandle(line));
      const indicator = dom.find('[data-testid="userFollowIndicator"]', cell);
      const labels = [indicator, ...dom.findAll('button, [role="button"]', cell)].map(dom.textOf);
      const saysFollows = (line: string) => dom.says(line, 'x.follows-you') === 'yes';
      const isLabel = (line: string) =>
        labels.includes(line) || saysFollows(line) || dom.says(line, 'x.followed') === 'yes';
      return [
        {
          handle,
          name,
          bio: told.filter((line) => !isLabel(line)).join(' '),
          followsYou: indicator !== null || told.some(saysFollows),
        },
      ];
    });
}
