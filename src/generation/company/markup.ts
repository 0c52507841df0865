// Splits the HTML of web pages into pieces. Each page is read only once from start to end, so that half a
// megabyte of broken markup cannot block the application.

import { decodeHTMLStrict } from 'entities';

/** A text and the tag after it. */
export interface Piece {
  /** The text, with a space for the tag after it. */
  text: string;
  /** The tag's name in lower case; absent when no tag follows. */
  tag?: string;
  isEnd: boolean;
  /** The whole tag without its closing `>`. */
  markup: string;
  /** The content of an element that holds no markup, such as a script. */
  raw: string;
  /** The position at which reading continues. */
  at: number;
}

/** The beginning of a tag, a comment or a declaration. */
const MARK = /<(?:(\/?)([a-z][^\s/>]{0,37})|[!?])/g;
/** Elements whose content is no markup. */
const RAW = ['script', 'style', 'title', 'textarea'];

/** Lower case with the same length. Normally "İ" would become two characters. */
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
    // Neither a tag nor text, but a comment or a declaration such as the doctype.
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

/** The text that people can read on a page, with single spaces. Entities such as `&amp;` stay as they are. */
export function visibleText(html: string): string {
  let all = '';
  for (const { text, tag, raw } of readMarkup(html)) {
    all += text;
    if (tag === 'title' || tag === 'textarea') all += raw;
  }
  return all.replace(/\s+/g, ' ').trim();
}

/** Like `visibleText`, with entities replaced by their characters. */
export const readableText = (html: string): string => plain(visibleText(html));

/** The end of a tag is not searched further than this. */
const LONGEST_VALUE = 2_000;

/** The position of the `>` that ends a tag; one inside a quoted value does not count. */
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

/** Invisible characters that only mark where a word may be broken. */
const UNSEEN = /[\u00ad\u200b]/g;

/** The text as people read it: entities are replaced by their characters. */
export const plain = (markup: string): string =>
  decodeHTMLStrict(markup).replace(UNSEEN, '').replace(/\s+/g, ' ').trim();
