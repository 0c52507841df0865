// Finds people among the user's followers. Each run reads the next part of the list, so that everybody gets a
// turn.

import { RateLimitError } from '../../browser/browser.ts';
import { messageOf, normHandle, several } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import { rests, skipSourceForNow } from '../prospecting/prospecting.ts';
import { type Candidate, fromCell, type Search } from './candidates.ts';
import { changeState } from './state.ts';

/** The list is not read beyond this row. */
const MAX_ROWS = 200;
const WANTED = 5;
/** Rows read in a run: enough to find new people among many known ones. */
const ROWS_A_RUN = 40;
/** One empty run can be a slow page. */
const MAX_EMPTY_RUNS = 2;

export async function findFollowers(search: Search): Promise<Candidate[]> {
  const { work, budget } = search;
  const own = normHandle(work.persona.twitterHandle);
  const source = `followers of @${own}`;
  if (!own || budget.left() <= 0 || rests(work, source)) return [];
  const { followersOffset } = changeState(work.stateFile, (state) => {
    // After a change of account, the position in the old list means nothing.
    if (state.followersAccount && state.followersAccount !== own) state.followersOffset = 0;
    state.followersAccount = own;
  });
  say(work, 'Checking people who already follow you...');
  let read: Awaited<ReturnType<typeof x.readFollowers>>;
  try {
    // Each scroll counts as a page, and most pages are kept for looking at the people themselves.
    const scrolls = Math.floor(budget.left() / 3);
    read = await x.readFollowers(work.page, own, readTarget(followersOffset).readTo, scrolls);
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    say(work, `Could not read your followers (${messageOf(error)}). Continuing with other sources.`, 'warn');
    return [];
  }
  if (read.rows.length === 0) {
    const { followersEmptyRuns } = changeState(work.stateFile, (state) => void state.followersEmptyRuns++);
    if (followersEmptyRuns >= MAX_EMPTY_RUNS) skipSourceForNow(work, source);
    say(work, 'No followers were readable on your followers page. Continuing with other sources.', 'warn');
    return [];
  }
  const accept = (cell: x.UserCell) => fromCell(search, cell, 'followers');
  const { accepted, next, wrapped } = slice(read.rows, followersOffset, { accept, ended: read.ended });
  changeState(work.stateFile, (state) => {
    state.followersEmptyRuns = 0;
    state.followersOffset = next;
  });
  // The whole list was read, so it is skipped for a while.
  if (wrapped) skipSourceForNow(work, source);
  const count = accepted.length;
  say(
    work,
    count > 0 ? `${several(count, 'follower')} to research.` : 'No new followers to research this cycle.',
  );
  return accepted;
}

/** The first row to look at, and how many rows the page has to load for this run. */
export function readTarget(offset: number): { start: number; readTo: number } {
  const start = offset >= MAX_ROWS ? 0 : Math.max(0, offset || 0);
  return { start, readTo: Math.min(MAX_ROWS, start + ROWS_A_RUN) };
}

/**
 * Selects people from the rows, and returns where the next run continues. `ended` means that the list has no
 * more rows.
 */
export function slice<Row, Person>(
  rows: Row[],
  offset: number,
  {
    accept,
    want = WANTED,
    ended = false,
  }: { accept(row: Row): Person | undefined; want?: number; ended?: boolean },
): { accepted: Person[]; next: number; wrapped: boolean } {
  const { start } = readTarget(offset);
  const hasShrunk = start >= rows.length;
  const accepted: Person[] = [];
  let at = hasShrunk ? 0 : start;
  for (; at < rows.length && accepted.length < want; at++) {
    const person = accept(rows[at]);
    if (person) accepted.push(person);
  }
  const isOver = at >= rows.length && (ended || at >= MAX_ROWS);
  return { accepted, next: isOver ? 0 : at, wrapped: isOver || (hasShrunk && offset !== 0) };
}
