// Reading any page that has a text.

import type { Dom } from './page-functions.ts';

/** The text that the page is about, without most of what surrounds it. */
export function readArticle(dom: Dom): string {
  const texts = dom.findAll('article, main, [role="main"]').map(dom.textOf);
  const longest = texts.reduce((best, text) => (text.length > best.length ? text : best), '');
  return longest || dom.textOf(document.body);
}
