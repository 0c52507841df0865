// The markup of web pages, taken apart. Goes through a page once, whatever it holds: half a megabyte of broken markup
// must not hold anything up.

import { decodeHTMLStrict } from 'entities';

/** A text and the tag after it. */
export interface Piece {
  /** With a space for the tag itself. */
  text: string;
  /** In lower case; absent when no tag follows. */
  tag?: string;
  isEnd: boolean;
  /** The whole tag, but for its last sign. */
  markup: string;
  /** What stands in an element that holds no markup, such as a script. */
  raw: string;
  /** Where the reading goes on. */
  at: number;
}

/** Where something begins that is no text. */
const MARK = /<(?:(\/?)([a-z][^\s/>]{0,37})|[!?])/g;
/** What stands in them is no markup. */
const RAW = ['script', 'style', 'title', 'textarea'];

/** With every sign in its place: the small letter of the Turkish "İ" alone is written with two. */
export const lowered = (text: string): string => text.replaceAll('İ', 'i').toLowerCase();

export function* readMarkup(html: string): Generator<Piece> {
  const lower = lowered(html);
  const mark = new RegExp(MARK);
  for (let at = 0; at < html.length; ) {
    mark.lastIndex = at;
    const found = mark.exec(lower);
    const open = found?.index ?? html.length;
    const piece = { text: html.slice(at, open), isEnd: false, markup: '', raw: '' };
    if (!found) return yield { ...piece, at: open };
    const [, slash, tag] = found;
    // A remark, or what stands above the page.
    const isRemark = lower.startsWith('<!--', open);
    const end = tag
      ? endOfTag(html, open)
      : isRemark
        ? lower.indexOf('-->', open + 4)
        : lower.indexOf('>', open);
    if (end < 0) return yield { ...piece, at: html.length };
    at = end + (isRemark ? 3 : 1);
    if (!tag) {
      yield { ...piece, at };
      continue;
    }
    piece.text += ' ';
    const whole = { ...piece, tag, isEnd: slash === '/', markup: html.slice(open, end), at };
    if (whole.isEnd || !RAW.includes(tag)) {
      yield whole;
      continue;
    }
    const closes = lower.indexOf(`</${tag}`, at);
    if (closes < 0) return yield { ...piece, at: html.length };
    yield { ...whole, raw: html.slice(at, closes), at: closes };
    at = closes;
  }
}

/** What people can read on a page, with single spaces. Signs that are written by their names stay so. */
export function visibleText(html: string): string {
  let all = '';
  for (const { text, tag, raw } of readMarkup(html)) {
    all += text;
    if (tag === 'title' || tag === 'textarea') all += raw;
  }
  return all.replace(/\s+/g, ' ').trim();
}

/** The same, as people read it. */
export const readableText = (html: string): string => plain(visibleText(html));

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

export function attributesOf(tag: string): Record<string, string | undefined> {
  const found = tag.matchAll(/(?<![\w:-])([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/g);
  return Object.fromEntries(
    [...found].map(([, key, ...values]) => [key.toLowerCase(), values.find(Boolean) ?? '']),
  );
}

/** Nobody sees where a word may be parted. */
const UNSEEN = /[\u00ad\u200b]/g;

/** As people read it: signs that are written by their names or numbers stand for themselves. */
export const plain = (markup: string): string =>
  decodeHTMLStrict(markup).replace(UNSEEN, '').replace(/\s+/g, ' ').trim();
