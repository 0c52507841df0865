// Whether the page has handed a text over to the site. What the site then does with it nobody knows until it shows: also a
// page that says that something went wrong may have brought it out.

import type { HTTPRequest, Page } from 'puppeteer-core';
import { plainWording } from './comments.ts';

/** Words that are told apart from what pages report of themselves. */
const OPENING = 20;

/** Listens from now on. */
export function listenForHandover(page: Page, text: string) {
  const opening = plainWording(text.trim().split('\n')[0]).slice(0, OPENING);
  const underWay = new Set<HTTPRequest>();
  const begin = (request: HTTPRequest) => {
    if (request.method() === 'POST' && plainWording(bodyOf(request)).includes(opening)) underWay.add(request);
  };
  /** The site itself says that it did not take it. */
  const end = (request: HTTPRequest) => {
    const status = request.response()?.status() ?? 0;
    if (status >= 400 && status < 500) underWay.delete(request);
  };
  page.on('request', begin);
  page.on('requestfinished', end);
  return {
    isDone: () => underWay.size > 0,
    stop() {
      page.off('request', begin);
      page.off('requestfinished', end);
    },
  };
}

function bodyOf(request: HTTPRequest): string {
  const body = request.postData() ?? '';
  try {
    return decodeURIComponent(body.replaceAll('+', ' '));
  } catch {
    return body;
  }
}
