// Looking for a text that was sent earlier, on sites that say nothing better of it.

import type { Page } from 'puppeteer-core';
import { readPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

/** What people wrote may come long after the page. */
const LATE_MS = 6000;

/**
 * Whether the page shows how a text begins, now or in a moment; what still stands in an editor does not count. Sites
 * change spaces, signs and links, so only letters and digits are compared. Throws when the page cannot be read.
 */
export async function showsText(page: Page, text: string, ms = LATE_MS): Promise<boolean> {
  return (await waitFor(() => look(page, text), { ms })) === true;
}

function look(page: Page, text: string): Promise<boolean> {
  return readPage(
    page,
    (dom, text) => {
      const plain = (written: string) => written.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
      const opening = plain(text).slice(0, 60);
      const editors = '[contenteditable]:not([contenteditable="false"]), [role="textbox"], textarea';
      const shown = dom.allText(document.body, editors);
      return opening !== '' && plain(shown).includes(opening);
    },
    text,
  );
}
