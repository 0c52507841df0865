// Extracts what a page says about a business, one line per block. Leaves out menus, buttons, banners and
// legal notes, so that the business's own description remains.

import { attributesOf, lowered, readableText, readMarkup } from './markup.ts';

export interface PageWords {
  title: string;
  description: string;
  lines: string[];
  links: PageLink[];
}

export interface PageLink {
  text: string;
  /** The link's address as written in the page. */
  href: string;
}

const INLINE = new Set(
  'a abbr b bdi big br cite code em font i img ins kbd label mark q s small span strong sub sup time tt u wbr'.split(
    ' ',
  ),
);
const LEFT_OUT = new Set('aside button dialog footer iframe nav noscript select svg template'.split(' '));
/** Banners, empty carts, and text for screen readers only. */
const BANNER =
  /cart-?(drawer|notification)|\ba11y-|visually-?hidden|screen-reader-text|sr-only|cookie-?_?(banner|bar|box|consent|hint|info|law|message|modal|notice|notification|overlay|popup)|consent|gdpr|cmplz|onetrust|iubenda|borlabs|cc-window|cky-/i;
/** Text that is placed or sized so that nobody can see it. It is not meant for customers. */
const UNSEEN = /(left|top|right|text-indent):\s*-\d{3}|font-size:\s*[01](px|pt)?\s*(;|$)/i;
const HEADING = /^h[1-6]$/;
/** Never left out: these can have a banner's class name while a banner is open. */
const WHOLE = new Set(['html', 'body', 'main']);
const COPYRIGHT = /^(©|\(c\)|copyright)/i;

/** A page with more lines or links is not made for people. */
const [MAX_LINES, MAX_LINKS] = [3_000, 500];

/** If a larger part of a short line is a link, the line belongs to a menu or is a button. */
const MAX_LINKED = 0.8;
/** Shorter lines are labels and lists. They are dropped first when the text is too long. */
const SENTENCE = 60;
/** A line that appears this often is part of the layout, such as "Add to cart". */
const FURNITURE = 3;

export function readPageWords(html: string): PageWords {
  const page: PageWords = { title: '', description: '', lines: [], links: [] };
  const lower = lowered(html);
  const lastEnds = new Map<string, number>();
  const endsLater = (tag: string, at: number) => {
    if (!lastEnds.has(tag)) lastEnds.set(tag, lower.lastIndexOf(`</${tag}`));
    return at < (lastEnds.get(tag) ?? 0);
  };
  let line = { text: '', linked: 0, isHeading: false };
  let link: PageLink | undefined;
  let left: { tag: string; depth: number } | undefined;

  const endLine = () => {
    const text = line.text.trim() && readableText(line.text);
    const isLink = line.linked > MAX_LINKED * line.text.trim().length;
    const isMenu = isLink && !line.isHeading && text.length < SENTENCE;
    if (/\p{L}/u.test(text) && !isMenu && !COPYRIGHT.test(text)) page.lines.push(text);
    line = { text: '', linked: 0, isHeading: line.isHeading };
  };
  const endLink = () => {
    if (link) page.links.push({ ...link, text: readableText(link.text) });
    link = undefined;
  };

  for (const { text: written, tag = '', isEnd, markup, raw, at } of readMarkup(html)) {
    if (page.lines.length > MAX_LINES) break;
    const text = written.replaceAll('\u200b', '');
    if (link) link.text += text;
    if (!left) {
      line.text += text;
      if (link) line.linked += text.trim().length;
    }
    if (tag === 'a') {
      endLink();
      const { href } = isEnd || page.links.length > MAX_LINKS ? {} : attributesOf(markup);
      if (href) link = { text: '', href: readableText(href) };
    } else if (tag === 'title') page.title ||= readableText(raw);
    else if (tag === 'meta') {
      const { name, property, content = '' } = attributesOf(markup);
      if (/^(og:)?description$/i.test(name || property || '')) page.description ||= readableText(content);
    }
    if (left) {
      if (tag === left.tag) left.depth += isEnd ? -1 : 1;
      if (left.depth === 0 || !endsLater(left.tag, at)) left = undefined;
      continue;
    }
    // Keeps code in backquotes: `user.name` would look like a web address otherwise.
    if (tag === 'code') line.text = isEnd ? `${line.text.trimEnd()}\` ` : `${line.text}\``;
    if (INLINE.has(tag)) continue;
    endLine();
    if (HEADING.test(tag)) line.isHeading = !isEnd;
    // Headings in FAQ pages are often buttons that unfold the answer, so buttons in headings are kept.
    const isLeftOut = (LEFT_OUT.has(tag) && !line.isHeading) || (!WHOLE.has(tag) && isBanner(markup));
    if (!isEnd && isLeftOut && endsLater(tag, at)) left = { tag, depth: 1 };
  }
  endLine();
  endLink();
  page.lines = withoutFurniture(page.lines);
  return page;
}

const LONGEST_TITLE = 300;

/**
 * A pattern for these numbers as an HTTP status, alone or before words such as "error". "503 Distillery" is a
 * business.
 */
export function statusOf(numbers: string): string {
  const words =
    'error|page|not|gone|bad|unauthori[sz]ed|forbidden|access|too|internal|server|service|gateway|proxy|temporar|backend';
  return `(?:error )?(?:${numbers})(?=\\s{0,9}(?:$|[^\\s\\p{L}\\d])|\\s{1,9}(?:${words}))`;
}

const MISSING = new RegExp(
  `^\\W*${statusOf('4\\d\\d')}|\\b(page )?not found\\b|nicht gefunden|non trouvée|introuvable|no encontrada|non trovata|niet gevonden|見つかりません`,
  'iu',
);

/** Recognises error pages that are sent with a normal status. */
export const isMissing = (title: string): boolean => MISSING.test(title.slice(0, LONGEST_TITLE));

/** Pages of the same site whose link text matches, at most one for each kind. */
export function pathsTo(links: PageLink[], domain: string, kinds: RegExp[]): string[] {
  const own = ownPages(links, domain);
  const paths = kinds.map((kind) => own.find(({ said }) => kind.test(said))?.path);
  return [...new Set(paths.filter((path) => path !== undefined))];
}

/** Pages of the same site, except those that match `leftOut`, in the order of their links. */
export const pathsBut = (links: PageLink[], domain: string, leftOut: RegExp): string[] => [
  ...new Set(
    ownPages(links, domain)
      .filter(({ said }) => !leftOut.test(said))
      .map(({ path }) => path),
  ),
];

const ownPages = (links: PageLink[], domain: string) =>
  links.flatMap(({ text, href }) => {
    const url = URL.parse(href, `https://${domain}/`);
    const isOwn = url && url.hostname.replace(/^www\./, '') === domain && url.pathname !== '/';
    return isOwn && !/\.(pdf|jpe?g|png|zip|docx?)$/i.test(url.pathname)
      ? [{ path: url.pathname + url.search, said: lowered(`${text} ${url.pathname}`) }]
      : [];
  });

function isBanner(markup: string): boolean {
  if (!BANNER.test(markup) && !UNSEEN.test(markup)) return false;
  const { id = '', class: names = '', style = '' } = attributesOf(markup);
  return BANNER.test(id) || BANNER.test(names) || UNSEEN.test(style);
}

function withoutFurniture(lines: string[]): string[] {
  const times = new Map<string, number>();
  const formOf = (line: string) => line.replace(/\d+/g, '0');
  for (const line of lines) times.set(formOf(line), (times.get(formOf(line)) ?? 0) + 1);
  return [...new Set(lines)].filter((line) => (times.get(formOf(line)) ?? 0) < FURNITURE);
}

/** As many of the lines as fit into `max` characters, sentences first, in their original order. */
export function mostTelling(lines: string[], max: number): string {
  const isSentence = (line: string) => line.length >= SENTENCE || /[。！？]/.test(line);
  const kept = new Set<string>();
  let length = 0;
  for (const line of [...lines.filter(isSentence), ...lines.filter((one) => !isSentence(one))]) {
    if (length + line.length >= max) continue;
    length += line.length + 1;
    kept.add(line);
  }
  return lines.filter((line) => kept.has(line)).join('\n');
}
