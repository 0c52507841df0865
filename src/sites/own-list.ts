// Looks for a text that was sent earlier in the list of everything that the account wrote. Sites show this
// list on the user's profile, newest first.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Ms } from '../shared/shared.ts';
import { type Action, actOnPage, type Dom } from './page-functions.ts';

/**
 * The result of a search for a text: its place, or why it was not found. `not-there` means that the list was
 * read back to the time when the text was sent, or to its end. Otherwise the text may exist even if we did not
 * see it.
 */
export type Sighting<Place extends object = object> = Place | 'not-there' | 'cannot-tell';

export interface OwnText {
  /** When the text was written; NaN when the page does not show it. */
  at: Ms;
}

export interface OwnList<Text extends OwnText> {
  /** Loads the list from the top. */
  open(): Promise<unknown>;
  /** The texts that the page shows now. Older ones appear when scrolling. */
  read(): Promise<Text[]>;
  /**
   * Whether the page shows the end of the list, and nothing is being loaded. Absent: nobody can tell, so only
   * an older text proves that the sought one is missing.
   */
  isAtEnd?(): Promise<boolean>;
}

/** Reading on for longer would look like a machine, and would keep other agents waiting. */
const MAX_LOOKS = 15;
const MAX_WAITS = 10;
/** A slow site may load more after a while, so one look does not prove that the list has ended. */
const LOOKS_AT_END = 3;
const MAX_LOOKS_WITHOUT_NEWS = 5;
const SCROLL_PIXELS = 1400;
/** New texts take a moment to appear in the list. */
const LISTED_MS = 4000;

/** Finds a text that was written after the given time. */
export async function findInOwnList<Text extends OwnText>(
  page: Page,
  list: OwnList<Text>,
  isSought: (text: Text) => boolean,
  since: Ms,
): Promise<Sighting<Text>> {
  const isIt = (text: Text) => !(text.at < since) && isSought(text);
  const seen = await readBack(page, list, isIt, since);
  if (typeof seen === 'object') return seen;
  await pause(LISTED_MS);
  return (await readTop(list)).find(isIt) ?? seen;
}

/** Loads the list, and waits for its first texts: a slow page looks like an account that has written nothing. */
async function readTop<Text extends OwnText>({ open, read }: OwnList<Text>): Promise<Text[]> {
  await open();
  let texts = await read();
  for (let waits = 0; waits < MAX_WAITS && texts.length === 0; waits++) {
    await pause(1000);
    texts = await read();
  }
  return texts;
}

async function readBack<Text extends OwnText>(
  page: Page,
  list: OwnList<Text>,
  isIt: (text: Text) => boolean,
  since: Ms,
): Promise<Sighting<Text>> {
  let texts = await readTop(list);
  let last = Number.NaN;
  let shown = '';
  let withoutNews = 0;
  let atEnd = 0;
  for (let looks = 1; ; looks++) {
    const found = texts.find(isIt);
    if (found) return found;
    const oldest = texts.findLast(({ at }) => !Number.isNaN(at))?.at ?? Number.NaN;
    // A pinned text comes first even if it is old. Newer ones may appear below it later, so one more read
    // must confirm the result.
    if (oldest < since && last < since) return 'not-there';
    withoutNews = JSON.stringify(texts) === shown ? withoutNews + 1 : 0;
    if (withoutNews > 0 && !list.isAtEnd) return 'cannot-tell';
    atEnd = withoutNews > 0 && (await list.isAtEnd?.()) ? atEnd + 1 : 0;
    if (atEnd === LOOKS_AT_END) return 'not-there';
    if (looks === MAX_LOOKS || withoutNews === MAX_LOOKS_WITHOUT_NEWS) return 'cannot-tell';
    last = oldest;
    shown = JSON.stringify(texts);
    await actOnPage(page, scrollOn, SCROLL_PIXELS);
    await pause(2000);
    texts = await list.read();
  }
}

export const scrollOn: Action<[pixels: number], void> = {
  scrolls: true,
  run: (_dom, pixels) => scrollBy(0, pixels),
};

/** Whether the page is scrolled to its end. More of a list may still be loading there. */
export function isAtBottom(_dom: Dom): boolean {
  const { scrollTop, clientHeight, scrollHeight } = document.scrollingElement ?? document.documentElement;
  return scrollTop + clientHeight >= scrollHeight - 2;
}
