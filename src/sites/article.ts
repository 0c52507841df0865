// Reads the text of any web page.

import type { Dom } from './page-functions.ts';

/** The main text of the page, without most of what is around it. */
export function readArticle(dom: Dom): string {
  const texts = dom.findAll('article, main, [role="main"]').map(dom.textOf);
  const longest = texts.reduce((best, text) => (text.length > best.length ? text : best), '');
  return longest || dom.textOf(document.body);
}
