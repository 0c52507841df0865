// Shows the model a post as the page that the agent is using shows it: in words, and with a picture where there
// is one. Providers charge as much for a picture as for thousands of words.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { capturePage, RateLimitError, showsTarget, withCdpTimeout } from '../../browser/browser.ts';
import { CUT_MARK, excerpt } from '../../shared/shared.ts';
import { load, type Place, platformLogins, readPage, showPost, viewPlace } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import { type VisionConfig, visionEnabled } from './message.ts';
import { keepScreenshot } from './screenshots.ts';

/** A picture in the form in which the model gets it. */
export interface PostImage {
  /** Base64. */
  data: string;
  mediaType: 'image/jpeg';
  bytes: number;
}

const LOAD_MS = 20_000;
const FIND_MS = 12_000;
const IMAGES_MS = 3_000;
/** Sites draw the text of a post first, and its picture a moment later. */
const LATE_MS = 1_000;
const ANSWER_MS = 5_000;
const MAX_WIDTH = 1568;
const MAX_HEIGHT = 1400;
const MAX_BYTES = 1_500_000;

export interface ShownPost {
  /** The post's address. It is loaded unless the page already shows it. If absent, the current page is used. */
  url?: string;
  /** Selects the post's element. Several selectors are tried in order. */
  selector: string | string[];
  /** Whether to use the whole window when the element is not found. Default: true. */
  fallbackToViewport?: boolean;
}

/**
 * A picture of the post. Null when the post shows none, when the model cannot see pictures, when the post
 * contains instructions for the model, or when no picture can be taken. Throws only a `RateLimitError`. The page
 * stays on the post.
 */
export function capturePostImage(
  page: Page,
  post: ShownPost,
  config: VisionConfig,
): Promise<PostImage | null> {
  return look(page, post, config, ({ showsPicture }) => showsPicture);
}

/**
 * What only the post's own page shows: its picture, as above, and its whole text. `text` is what a list has shown
 * of it. Lists cut long texts, and may leave out a quoted post.
 */
export async function seePost(
  page: Page,
  { text, ...post }: ShownPost & { text: string },
  config: VisionConfig,
): Promise<{ image?: string; wholeText?: string }> {
  let wholeText: string | undefined;
  const image = await look(page, post, config, ({ showsPicture, words }) => {
    wholeText = wholeTextIn(words, text);
    return showsPicture || wholeText === undefined;
  });
  return { image: image?.data, wholeText };
}

async function look(
  page: Page,
  { url, selector, fallbackToViewport = true }: ShownPost,
  config: VisionConfig,
  needsPicture: (place: Place) => boolean,
): Promise<PostImage | null> {
  if (!visionEnabled(config)) return null;
  try {
    if (url && !showsTarget(page.url(), url)) await open(page, url, config);
    if (url && !isAt(page, url)) return null;
    const place =
      (await findPlace(page, [selector].flat(), config)) ??
      (fallbackToViewport ? await bounded(() => readPage(page, viewPlace), config) : null);
    // Some sites only now redirect visitors to the login.
    if (!place || (url && !isAt(page, url))) return null;
    if (hasSecurityThreat(place.text) || !needsPicture(place)) return null;
    const data = await takePicture(page, place, config);
    const bytes = Buffer.byteLength(data, 'base64');
    if (bytes > MAX_BYTES) return null;
    keepScreenshot(config.visionCacheDir, data);
    return { data, mediaType: 'image/jpeg', bytes };
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return null;
  }
}

/** So many letters of a text tell where it begins. */
const OPENING = 40;
/**
 * Below its text, each post has a few words of the site, such as its time. More than that may be a quoted post, a
 * poll or a link, without which the text can mean something else.
 */
const WORDS_OF_SITE = 30;
const LONGEST_TEXT = 4000;

/** The text from its known beginning on; undefined when the page does not show that. */
export function wholeTextIn(words: string, known: string): string | undefined {
  const opening = (known.split(CUT_MARK)[0].match(/[\p{L}\p{N}]/gu) ?? []).slice(0, OPENING);
  const start = opening.length > 0 ? words.search(new RegExp(opening.join('[^\\p{L}\\p{N}]*'), 'u')) : -1;
  if (start < 0) return undefined;
  const shown = words.slice(start).trim();
  return shown.length > known.length + WORDS_OF_SITE ? excerpt(shown, LONGEST_TEXT) : known;
}

const open = (page: Page, url: string, { onStall }: VisionConfig): Promise<void> =>
  load(page, url, platformOf(url), { timeout: LOAD_MS, onStall, isForReading: true });

/** Whether the page still shows the post. Sites may add to its address, but keep its last part. */
function isAt(page: Page, url: string): boolean {
  if (showsTarget(page.url(), url)) return true;
  const [shown, wanted] = [page.url(), url].map((address) => new URL(address).pathname.split('/'));
  const name = wanted.findLast(Boolean);
  return name !== undefined && shown.includes(name);
}

function platformOf(url: string): string {
  const { hostname } = new URL(url);
  const isHere = (host: string) => hostname === host || hostname.endsWith(`.${host}`);
  return Object.entries(platformLogins).find(([, { hosts }]) => hosts.some(isHere))?.[0] ?? hostname;
}

/** The position of the post, once it and its pictures are loaded. */
async function findPlace(page: Page, selectors: string[], config: VisionConfig): Promise<Place | null> {
  const look = () => bounded(() => showPost(page, selectors), config);
  const loaded = () => until((found) => !found || found.hasImages, IMAGES_MS, look);
  const place = (await until((found) => found !== null, FIND_MS, look)) && (await loaded());
  if (!place || place.showsPicture) return place;
  await pause(LATE_MS);
  return loaded();
}

/** The first good result, or the last one when the time is over. */
async function until<T>(isGood: (seen: T) => boolean, ms: number, look: () => Promise<T>): Promise<T> {
  const end = Date.now() + ms;
  let seen = await look();
  while (!isGood(seen) && Date.now() < end) {
    await pause(250);
    seen = await look();
  }
  return seen;
}

async function takePicture(page: Page, place: Place, { onStall }: VisionConfig): Promise<string> {
  const width = Math.min(place.width, MAX_WIDTH);
  const height = Math.min(place.height, MAX_HEIGHT);
  const capture = () =>
    capturePage(page, {
      quality: 85,
      clip: { x: place.x, y: place.y, width, height },
      beyondView: height > place.viewHeight,
    });
  return withCdpTimeout(capture, 2 * ANSWER_MS, 'screenshot', onStall);
}

function bounded<T>(look: () => Promise<T>, { onStall }: VisionConfig): Promise<T> {
  return withCdpTimeout(look, ANSWER_MS, 'read post', onStall);
}
