// What a web page says about itself, from its text alone. Goes through the text once, whatever it holds:
// half a megabyte of broken markup must not hold anything up.

import type { ScrapedSite } from '../../shared/shared.ts';

export type PageFacts = Omit<ScrapedSite, 'ok' | 'url' | 'requestedUrl'>;

export const MOST_HEADINGS = 10;
export const MOST_BODY = 4_000;

/** What stands in them is no part of the page's text. */
const LEFT_OUT = ['noscript', 'nav', 'footer'] as const;
/** What stands in them is no markup. */
const RAW = ['script', 'style', 'title', 'textarea'];

export function extractFromHtml(html: string): PageFacts {
  const lower = html.toLowerCase();
  const metas = new Map<string, string>();
  const headings: string[] = [];
  const lastEnds = new Map(LEFT_OUT.map((name) => [name as string, lower.lastIndexOf(`</${name}`)]));
  let title: string | undefined;
  let heading: string | undefined;
  let body: string | undefined;
  let everything = '';
  let left: { name: string; depth: number } | undefined;

  const write = (text: string) => {
    if (heading !== undefined) heading += text;
    if (left) return;
    if (body === undefined) everything += text;
    else body += text;
  };

  for (let at = 0; at < html.length; ) {
    const open = html.indexOf('<', at);
    write(html.slice(at, open < 0 ? undefined : open));
    if (open < 0) break;
    if (lower.startsWith('<!--', open)) {
      const end = lower.indexOf('-->', open + 4);
      if (end < 0) break;
      at = end + 3;
      continue;
    }
    const [, closing, name = ''] = /^<(\/?)([a-z][^\s/>]*)/.exec(lower.slice(open, open + 40)) ?? [];
    const end = name ? endOfTag(html, open) : open;
    if (end < 0) break;
    at = end + 1;
    write(name ? ' ' : '<');
    const isHeading = name === 'h1' || name === 'h2';
    if (closing) {
      if (isHeading && heading !== undefined) {
        headings.push(plain(heading));
        heading = undefined;
      }
      if (left?.name === name) left.depth--;
    } else if (isHeading) heading = '';
    else if (name === 'body') body = '';
    else if (name === 'meta') {
      const { name: called, property, content } = attributesOf(html.slice(open, end));
      const key = (called || property || '').toLowerCase();
      if (content !== undefined && !metas.has(key)) metas.set(key, plain(content));
    } else if (RAW.includes(name)) {
      const closes = lower.indexOf(`</${name}`, at);
      if (closes < 0) break;
      if (name === 'title') title ??= plain(html.slice(at, closes));
      else if (name === 'textarea') write(html.slice(at, closes));
      at = closes;
    } else if (left?.name === name) left.depth++;
    else if (!left && at < (lastEnds.get(name) ?? 0)) left = { name, depth: 1 };
    if (left && (left.depth === 0 || at > (lastEnds.get(left.name) ?? 0))) left = undefined;
  }
  return {
    title: title ?? '',
    description: metas.get('description') || metas.get('og:description') || '',
    ogTitle: metas.get('og:title') ?? '',
    ogSiteName: metas.get('og:site_name') ?? '',
    headings: headings.filter(Boolean).slice(0, MOST_HEADINGS),
    bodyText: plain(body ?? everything).slice(0, MOST_BODY),
  };
}

export const hasContent = ({ title, description, bodyText }: PageFacts) =>
  Boolean(title || description || bodyText);

/** No quoted value in a tag is worth looking further for. */
const LONGEST_VALUE = 2_000;

/** The `>` that ends a tag; one inside a quoted value does not. */
function endOfTag(html: string, open: number): number {
  for (let at = open + 1, quote = ''; at < html.length && at < open + LONGEST_VALUE; at++) {
    const mark = html[at];
    if (quote) {
      if (mark === quote) quote = '';
    } else if (mark === '>') return at;
    else if ((mark === '"' || mark === "'") && html[at - 1] === '=') quote = mark;
  }
  return html.indexOf('>', open);
}

function attributesOf(tag: string): Record<string, string | undefined> {
  const found = tag.matchAll(/([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/g);
  return Object.fromEntries(
    [...found].map(([, key, ...values]) => [key.toLowerCase(), values.find(Boolean) ?? '']),
  );
}

const NAMED: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  szlig: 'ß',
  euro: '€',
  pound: '£',
  ndash: '–',
  mdash: '—',
  lsquo: '‘',
  rsquo: '’',
  ldquo: '“',
  rdquo: '”',
  hellip: '…',
  aelig: 'æ',
  AElig: 'Æ',
  oslash: 'ø',
  Oslash: 'Ø',
  copy: '©',
  reg: '®',
  trade: '™',
};
const ACCENTS: Record<string, string> = {
  grave: '\u0300',
  acute: '\u0301',
  circ: '\u0302',
  tilde: '\u0303',
  uml: '\u0308',
  ring: '\u030a',
  caron: '\u030c',
  cedil: '\u0327',
};

function plain(markup: string): string {
  return markup
    .replace(/&(#x[\da-f]{1,6}|#\d{1,7}|\w{2,8});/gi, (_, name: string) => characterOf(name) ?? ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

function characterOf(name: string): string | undefined {
  if (name.startsWith('#')) {
    const code = Number(name.slice(1).replace(/^x/i, '0x'));
    return code > 0 && code < 0x11_00_00 ? String.fromCodePoint(code) : undefined;
  }
  const accent = ACCENTS[name.slice(1)];
  return accent ? (name[0] + accent).normalize('NFC') : NAMED[name];
}
