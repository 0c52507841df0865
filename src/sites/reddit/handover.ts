// Whether the page has sent a text to the site. What the site does with it is not known until it shows: even
// if the page says that something went wrong, the text may be out.

import type { HTTPRequest, Page } from 'puppeteer-core';
import { plainWording } from './comments.ts';

/** This many letters tell the request with the text from other requests of the page. */
const OPENING = 20;

/** Listens for the request from now on. */
export function listenForHandover(page: Page, text: string) {
  const opening = plainWording(text.trim().split('\n')[0]).slice(0, OPENING);
  const underWay = new Set<HTTPRequest>();
  const begin = (request: HTTPRequest) => {
    if (request.method() === 'POST' && plainWording(bodyOf(request)).includes(opening)) underWay.add(request);
  };
  /** Forgets a request that the site itself refused. */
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
