// Extracts the description of a company from the text of a web page.

import type { ScrapedSite } from '../../shared/shared.ts';
import { attributesOf, lowered, plain, readMarkup } from './markup.ts';

export type PageFacts = Omit<ScrapedSite, 'ok' | 'url' | 'requestedUrl'>;

const MAX_HEADINGS = 10;
const MAX_BODY = 4_000;

/** Elements whose content does not belong to the page's text. */
const LEFT_OUT = ['noscript', 'nav', 'footer'] as const;

function extractFromHtml(html: string): PageFacts {
  const lower = lowered(html);
  const metas = new Map<string, string>();
  const headings: string[] = [];
  // The position of the last end tag of each name, or -1. An element is skipped only while such an
  // end tag still lies ahead, so a `nav` that is never closed cannot swallow the rest of the page.
  const lastEnds = new Map(LEFT_OUT.map((name) => [name as string, lower.lastIndexOf(`</${name}`)]));
  let title: string | undefined;
  let heading: string | undefined;
  let body: string | undefined;
  let everything = '';
  let left: { name: string; depth: number } | undefined;

  // A heading collects its text even inside a skipped element, whereas the body does not. Until a
  // `body` tag appears, text goes to `everything`, which serves pages without that tag.
  const write = (text: string) => {
    if (heading !== undefined) heading += text;
    if (left) return;
    if (body === undefined) everything += text;
    else body += text;
  };

  for (const { text, tag = '', isEnd, raw, markup, at } of readMarkup(html)) {
    // The text of a piece stands before its tag, so it has to be written before the tag changes
    // where text goes.
    write(text);
    const isHeading = tag === 'h1' || tag === 'h2';
    if (isEnd) {
      if (isHeading && heading !== undefined) {
        headings.push(plain(heading));
        heading = undefined;
      }
      if (left?.name === tag) left.depth--;
    } else if (isHeading) heading = '';
    else if (tag === 'body') body = '';
    else if (tag === 'meta') {
      const { name: called, property, content } = attributesOf(markup);
      const key = (called || property || '').toLowerCase();
      // The first tag with a key wins, even if its content is empty.
      if (content !== undefined && !metas.has(key)) metas.set(key, plain(content));
    } else if (tag === 'title') title ??= plain(raw);
    else if (tag === 'textarea') write(raw);
    else if (left?.name === tag) left.depth++;
    else if (!left && at < (lastEnds.get(tag) ?? 0)) left = { name: tag, depth: 1 };
    // If two `nav` elements are opened and only one is closed, the depth is still 1 after that end
    // tag. No other follows, so skipping ends here as well.
    if (left && (left.depth === 0 || at > (lastEnds.get(left.name) ?? 0))) left = undefined;
  }
  return {
    title: title ?? '',
    description: metas.get('description') || metas.get('og:description') || '',
    ogTitle: metas.get('og:title') ?? '',
    ogSiteName: metas.get('og:site_name') ?? '',
    headings: headings.filter(Boolean).slice(0, MAX_HEADINGS),
    bodyText: plain(body ?? everything).slice(0, MAX_BODY),
  };
}

/** Like `extractFromHtml`; throws when the page says nothing. */
export function describePage(html: string): PageFacts {
  const facts = extractFromHtml(html);
  if (!facts.title && !facts.description && !facts.bodyText) throw new Error('no readable content');
  return facts;
}
