// Describes a company by its web site. Its prices, address and opening hours are what strangers ask first,
// and are often only in the footer or on separate pages.

import { describePage, type PageFacts } from './html.ts';
import { lowered, readableText } from './markup.ts';
import { isMissing, pathsTo, readPageWords } from './page-words.ts';

const LONGEST_FOOTER = 600;
const LONGEST_PAGE = 1_200;
const FURTHER_MS = 5_000;

/** Links to prices, opening hours and directions. */
const PRACTICAL = [
  /pric|\brates\b|\bfees\b|preis|tarif|\bprix\b|precio|prezz|listino|preço|cennik|prijz|prijs|料金|价格/,
  /opening|\bhours\b|visit|find.us|contact|kontakt|contatt|contato|öffnungszeit|anfahrt|horaire|horario|orari|アクセス/,
];

/** `load` returns the HTML of a page, or throws. */
export async function describeSite(
  url: string,
  load: (url: string, longestMs?: number) => Promise<string>,
): Promise<PageFacts> {
  const html = await load(url);
  const facts = describePage(html);
  const texts = [footerOf(html)];
  const domain = new URL(url).hostname.replace(/^www\./, '');
  for (const path of pathsTo(readPageWords(html).links, domain, PRACTICAL)) {
    const page = await load(new URL(path, url).href, FURTHER_MS)
      .then(describePage)
      .catch(() => undefined);
    if (page && !isMissing(page.title)) texts.push(page.bodyText.slice(0, LONGEST_PAGE));
  }
  const practical = texts.filter(Boolean).join('\n');
  return practical ? { ...facts, practical } : facts;
}

function footerOf(html: string): string {
  const lower = lowered(html);
  const start = lower.lastIndexOf('<footer');
  const end = lower.indexOf('</footer', start);
  return start < 0 || end < 0 ? '' : readableText(html.slice(start, end)).slice(0, LONGEST_FOOTER);
}
