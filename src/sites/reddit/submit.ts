// Types an answer into a composer, sends it, and checks that it appears on the page.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { pressShortcut } from '../keyboard.ts';
import type { Outgoing } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { listenForHandover } from './handover.ts';
import { humanType } from './typing.ts';

export interface ComposerResult {
  /** The answer appeared on the page. When false, it may still have been published. */
  ok: boolean;
  verified?: boolean;
  /** Reddit says that the account posts too fast. */
  rateLimited?: true;
  /** Nothing was sent. */
  error?:
    | 'reply-button-not-found'
    | 'composer-not-found'
    | 'root-composer-not-found'
    | 'composer-not-focused'
    | 'composer-disturbed';
}

export interface SubmitOutcome {
  verified: boolean;
  rateLimited: boolean;
  /** The position of the composer that still contains the text, or -1. */
  composer: number;
}

/** Where the page shows the first words of an answer, and what the site says. */
interface Sighting extends Pick<SubmitOutcome, 'composer'> {
  /** The focused editor contains exactly the text. The user may have typed there, too. */
  isWhole: boolean;
  /** Number of comments that contain the first words. */
  comments: number;
  /** How often the page contains the first words, outside of all composers. */
  places: number;
  /** How often the site says that somebody posts too fast. What people wrote does not count. */
  refusals: number;
}

/**
 * The site's words when somebody posts too fast, and the parts of the page in which people may write the
 * same.
 */
const TOO_FAST = {
  words: 'doing that too much|try again in a (few|couple|several) (seconds|minutes)|ratelimit',
  byPeople: 'shreddit-post, [slot="comment"], [contenteditable], textarea, a, h1, aside',
};

/** Replaces the text in the focused composer, and sends it once. */
export async function submitComposer(page: Page, outgoing: Outgoing): Promise<ComposerResult> {
  const { text } = outgoing;
  if (!(await readPage(page, isWriting))) return { ok: false, error: 'composer-not-focused' };
  const before = await readPage(page, sight, text, TOO_FAST);
  // Reddit restores unsent text.
  await empty(page);
  await pause(300);
  await humanType(page, text);
  await pause(600);
  if (!(await readPage(page, sight, text, TOO_FAST)).isWhole) {
    return { ok: false, error: 'composer-disturbed' };
  }

  await release(page, outgoing);
  const handover = listenForHandover(page, text);
  let outcome: SubmitOutcome;
  try {
    await pressShortcut(page, 'Enter');
    outcome = await awaitSubmitOutcome(page, text, 3000, 300, before);
  } finally {
    handover.stop();
  }
  if (!outcome.verified && !outcome.rateLimited) {
    // A second press could publish the answer twice.
    if (!handover.isDone()) {
      await release(page, outgoing);
      await actOnPage(page, clickSubmit, outcome.composer);
    }
    outcome = await awaitSubmitOutcome(page, text, 6000, 300, before);
  }
  if (outcome.rateLimited) return { ok: false, rateLimited: true };
  return { ok: outcome.verified, verified: outcome.verified };
}

/** Calls `release`. If the text must not be sent, it is deleted, since the next click could send it. */
async function release(page: Page, outgoing: Outgoing): Promise<void> {
  try {
    await outgoing.release();
  } catch (error) {
    if (await readPage(page, isWriting).catch(() => false)) await empty(page).catch(() => {});
    throw error;
  }
}

/** Deletes the text in the focused editor. */
export async function empty(page: Page): Promise<void> {
  await pressShortcut(page, 'KeyA', 'selectAll');
  await page.keyboard.press('Backspace');
}

/**
 * Checks the page until the text appears outside of the composers, Reddit refuses it, or the time is over.
 * Texts that were there `before` do not count, since somebody else may have written the same short answer.
 */
async function awaitSubmitOutcome(
  page: Page,
  text: string,
  budgetMs: number,
  intervalMs = 300,
  before?: Sighting,
): Promise<SubmitOutcome> {
  const end = Date.now() + budgetMs;
  let outcome: SubmitOutcome = { verified: false, rateLimited: false, composer: -1 };
  for (;;) {
    outcome = await readPage(page, sight, text, TOO_FAST).then(
      (seen) => judge(text, seen, before),
      () => outcome,
    );
    if (outcome.verified || outcome.rateLimited || Date.now() >= end) return outcome;
    await pause(intervalMs);
  }
}

function judge(
  text: string,
  seen: Sighting,
  { comments, places, refusals } = { comments: 0, places: 0, refusals: 0 },
): SubmitOutcome {
  const { composer } = seen;
  // Some pages first show a new comment as plain text. The comment itself may contain the words of a refusal.
  const newPlaces = Math.max(0, seen.places - places);
  const own = newPlaces * (text.match(new RegExp(TOO_FAST.words, 'gi')) ?? []).length;
  const rateLimited = seen.refusals - refusals > own;
  const isThere = seen.comments > comments || (composer < 0 && newPlaces > 0);
  return { verified: !rateLimited && isThere, rateLimited, composer };
}

/** How often the site says that somebody posts too fast. */
export function countRefusals(page: Page): Promise<number> {
  const count = (dom: Dom, { words, byPeople }: typeof TOO_FAST) =>
    (dom.allText(document.body, byPeople).match(new RegExp(words, 'gi')) ?? []).length;
  return readPage(page, count, TOO_FAST);
}

function isWriting(dom: Dom): boolean {
  const focused = dom.focused();
  return (
    focused !== null &&
    focused !== document.body &&
    (focused.isContentEditable || focused.matches('textarea'))
  );
}

function sight(dom: Dom, text: string, tooFast: typeof TOO_FAST): Sighting {
  // The editor turns Markdown into formatting, and lines into paragraphs.
  const plain = (written: string) =>
    `${written} `
      .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
      .replace(/\b\d+[.)]\s/g, '')
      .replace(/[\s*_~`^>#\\+-]/g, '');
  const opening = plain(text).slice(0, 60);
  const count = (written: string) => (opening ? plain(written).split(opening).length - 1 : 0);
  const bodies = dom.findAll('shreddit-comment > [slot="comment"]');
  const writing = dom.focused();
  const written = writing instanceof HTMLTextAreaElement ? writing.value : dom.linesOf(writing);
  const letters = (text: string) => plain(text).replace(/[^\p{L}\p{N}]/gu, '');
  return {
    isWhole: letters(written) === letters(text),
    refusals: (dom.allText(document.body, tooFast.byPeople).match(new RegExp(tooFast.words, 'gi')) ?? [])
      .length,
    comments: bodies.filter((body) => count(dom.textOf(body)) > 0).length,
    places: count(dom.allText(document.body, 'shreddit-composer, comment-composer-host')),
    composer: dom.findAll('shreddit-composer').findIndex((composer) => count(dom.allText(composer)) > 0),
  };
}

/**
 * Clicks only the button of the composer that still contains the text, and does not click while it is
 * sending.
 */
const clickSubmit: Action<[holder: number], void> = {
  run(dom, holder) {
    const focused = dom.focused();
    const composer =
      (focused && dom.textOf(focused) && dom.enclosing('shreddit-composer', focused)) ||
      dom.findAll('shreddit-composer')[holder];
    if (!composer) return;
    const id = 'comment-composer-submit-button';
    const buttons = dom
      .findAll('button')
      .filter((button) => button.id === id || dom.says(dom.textOf(button), 'reddit.comment') === 'yes');
    const of = (place: Element | null) =>
      buttons.filter((button) => dom.enclosing('shreddit-composer', button) === place);
    const own = of(composer);
    const off = ':disabled, [aria-disabled="true"]';
    const usable = (own.length > 0 ? own : of(null)).filter((button) => !button.matches(off));
    (usable.find((button) => button.id === id) ?? usable[0])?.click();
  },
};
