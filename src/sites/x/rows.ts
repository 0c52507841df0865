// The posts of a conversation or a profile, as the page shows them.

import type { Page } from 'puppeteer-core';
import { type Notices, type PageRead, type PostRow, pageRead } from '../own-posts/rows.ts';
import { readPage } from '../page-functions.ts';
import { STATUS_PATH, siteUrl } from './addresses.ts';
import { postElement, postText, type RawCard, readCards } from './cards.ts';
import { isRefused, WRITTEN_BY_PEOPLE } from './site-words.ts';

const NOTICES: Notices = {
  unavailable: /this post is unavailable|this page doesn.t exist|post was deleted|account is suspended/i,
  locked: /(people|accounts)\b[^.\n]{0,60}?\bcan reply\b|replies to this (post|conversation) are limited/i,
  rateLimited: /rate limit exceeded/i,
};

/** The site also says this about other parts of a page that does show posts. */
const NOTHING_LOADED: Notices = { ...NOTICES, rateLimited: /rate limit exceeded|something went wrong/i };

export async function readXRows(page: Page): Promise<PageRead> {
  const cards = await readPage(page, readCards, postElement, postText, STATUS_PATH);
  const siteText = await readPage(page, (dom, except) => dom.allText(undefined, except), WRITTEN_BY_PEOPLE);
  const read = pageRead(cards.map(rowOf), siteText, cards.length > 0 ? NOTICES : NOTHING_LOADED);
  return { ...read, rateLimited: read.rateLimited || (await isRefused(page)) };
}

function rowOf({ path, datetime, author, text, answered, isAd }: RawCard): PostRow {
  return {
    // A path without a time is the address of another post, such as a quoted one.
    url: path && datetime ? new URL(path, siteUrl).href : null,
    author,
    text,
    datetime,
    replyingTo: answered,
    promoted: isAd,
  };
}
