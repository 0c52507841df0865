// Finds out whether the page has sent a text to the site. The result is not known until the text appears:
// even if the page shows an error, the text may have been published.

import type { HTTPRequest, Page } from 'puppeteer-core';
import { plainWording } from './comments.ts';

/** This many letters identify the request that contains the text. */
const OPENING = 20;

/** Starts listening for the request. */
export function listenForHandover(page: Page, text: string) {
  const opening = plainWording(text.trim().split('\n')[0]).slice(0, OPENING);
  const sending = new Set<HTTPRequest>();
  const begin = (request: HTTPRequest) => {
    if (request.method() === 'POST' && plainWording(bodyOf(request)).includes(opening)) sending.add(request);
  };
  /** Ignores a request that the site has refused. */
  const end = (request: HTTPRequest) => {
    const status = request.response()?.status() ?? 0;
    if (status >= 400 && status < 500) sending.delete(request);
  };
  page.on('request', begin);
  page.on('requestfinished', end);
  return {
    isDone: () => sending.size > 0,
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
