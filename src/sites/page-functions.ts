// The only way to run code inside a page. A page function is an ordinary function next to the code that uses
// it. It is sent to the page as text, so it may use nothing but its arguments. The first argument is always
// `dom`: helpers that every page function needs, defined here.

import type { ElementHandle, Frame, Page } from 'puppeteer-core';
import { type Answer, type Label, SAYS, type says } from './labels.ts';

export interface Dom {
  /** The first match, also inside open shadow roots. */
  find(selector: string, root?: ParentNode): HTMLElement | null;
  /** All matches in the order of the page, also inside open shadow roots. */
  findAll(selector: string, root?: ParentNode): HTMLElement[];
  /** Rendered, not transparent, and larger than a dot. */
  isVisible(element: Element): boolean;
  /** Like `closest`, but also crosses the borders of open shadow roots. */
  enclosing(selector: string, element: Element): HTMLElement | null;
  /** The focused element, also inside open shadow roots. */
  focused(): HTMLElement | null;
  /** The visible text, with each run of white space replaced by one space. */
  textOf(element: Element | null | undefined): string;
  /** The visible text with its line breaks. */
  linesOf(element: Element | null | undefined): string;
  /**
   * All text of the page or an element, also in open shadow roots, except for elements that match `except`.
   */
  allText(root?: Element, except?: string): string;
  /** The name of a control: its label for screen readers, or else its text. */
  labelOf(element: Element): string;
  /**
   * Whether a control or a text says this in the site's words. Ask for roles, places, ids and addresses first:
   * in most languages the answer is `yes` or `unknown`.
   */
  says(what: Element | string, label: Label): Answer;
}

/** A function that only reads: it changes nothing, waits for nothing, and returns plain data. */
export type Reader<Arguments extends unknown[], Result> = (dom: Dom, ...args: Arguments) => Result;

/** A function that clicks, types or scrolls. */
export interface Action<Arguments extends unknown[], Result> {
  run(dom: Dom, ...args: Arguments): Result;
  /** The action loads more of the page. This counts as a page load when the account has a page limit. */
  scrolls?: boolean;
}

/** A page whose loads are counted. */
interface CountedPage {
  relationshipCharge?(): unknown;
}

/** A mistake of ours in a page function, such as a constant from outside. It says nothing about the page. */
export class PageFunctionError extends Error {
  override name = 'PageFunctionError';
}

const MISTAKES = ['ReferenceError', 'SyntaxError', 'TypeError'];
/** Functions whose mistake is on the console already. Some functions are called several times a second. */
const told = new Set<string>();

/**
 * Tells a mistake in a page function apart from a page that cannot be read now. Many callers go on without what
 * they could not read, so a mistake also leaves a trace on the console.
 */
async function tellingMistakes<T>(pageFunction: unknown, result: Promise<T>): Promise<T> {
  try {
    return await result;
  } catch (cause) {
    const error = cause as Error;
    if (!MISTAKES.includes(error?.name)) throw cause;
    const message = `A mistake in Tarvo AI kept it from reading the page: ${error.message}`;
    const where = String(pageFunction).slice(0, 200);
    if (!told.has(where)) console.error(`${message}\n${where}`);
    told.add(where);
    throw new PageFunctionError(message, { cause });
  }
}

/** What to go on with when a page could not be read. A mistake of ours is no reason to go on. */
export const unlessMistaken =
  <T>(value: T) =>
  (error: unknown): T => {
    if (error instanceof PageFunctionError) throw error;
    return value;
  };

/** Also works for frames. Arguments and result must be plain data. */
export async function readPage<Arguments extends unknown[], Result>(
  page: Page | Frame,
  reader: Reader<Arguments, Result>,
  ...args: Arguments
): Promise<Result> {
  return (await tellingMistakes(reader, page.evaluate(call(reader, args)))) as Result;
}

/**
 * Like `readPage`, for a function that returns an element, on which real clicks and keys can then be used.
 */
export async function findElement<Arguments extends unknown[]>(
  page: Page | Frame,
  finder: Reader<Arguments, Element | null | undefined>,
  ...args: Arguments
): Promise<ElementHandle<Element> | null> {
  const handle = await tellingMistakes(finder, page.evaluateHandle(call(finder, args)));
  const element = handle.asElement() as ElementHandle<Element> | null;
  if (!element) await handle.dispose();
  return element;
}

export async function actOnPage<Arguments extends unknown[], Result>(
  page: Page | Frame,
  action: Action<Arguments, Result>,
  ...args: Arguments
): Promise<Awaited<Result>> {
  if (action.scrolls) countPage(page);
  return (await tellingMistakes(action.run, page.evaluate(call(action.run, args)))) as Awaited<Result>;
}

/** Counts a page that was loaded without opening an address, when the account has a page limit. */
export function countPage(page: Page | Frame): void {
  (page as CountedPage).relationshipCharge?.();
}

function call(pageFunction: (...args: never[]) => unknown, args: unknown[]): string {
  // The source of a method starts with its name, so it is not a valid expression without `function`.
  const text = String(pageFunction).replace(
    /^(async\s+)?(?!function\b|async\b|\()([\w$]+)\s*\(/,
    '$1function $2(',
  );
  const values = args.map((value) => JSON.stringify(value) ?? 'undefined');
  return `(${text})(${[`(${createDom})(${SAYS})`, ...values].join(', ')})`;
}

function createDom(saysIn: typeof says): Dom {
  const search = (selector: string, root: ParentNode, max: number, found: HTMLElement[] = []) => {
    const hidden = root instanceof Element ? root.shadowRoot : null;
    if (hidden) search(selector, hidden, max, found);
    for (const element of root.querySelectorAll<HTMLElement>('*')) {
      if (found.length >= max) break;
      if (element.matches(selector)) found.push(element);
      if (element.shadowRoot) search(selector, element.shadowRoot, max, found);
    }
    return found;
  };
  const singleSpaced = (text: string) => text.replace(/\s+/g, ' ').trim();
  const linesOf = (element: Element | null | undefined) => {
    // biome-ignore lint/performance/useDomNodeTextContent: only `innerText` leaves out what is not visible.
    const text = element instanceof HTMLElement ? element.innerText : element?.textContent;
    return (text ?? '').trim();
  };
  const textOf = (element: Element | null | undefined) => singleSpaced(linesOf(element));
  return {
    find: (selector, root = document) => search(selector, root, 1)[0] ?? null,
    findAll: (selector, root = document) => search(selector, root, Number.POSITIVE_INFINITY),
    isVisible(element) {
      const { width, height } = element.getBoundingClientRect();
      return (
        width > 1 &&
        height > 1 &&
        element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
      );
    },
    enclosing(selector, element) {
      for (let from: Element | undefined = element; from; ) {
        const found = from.closest<HTMLElement>(selector);
        if (found) return found;
        const root = from.getRootNode();
        from = root instanceof ShadowRoot ? root.host : undefined;
      }
      return null;
    },
    focused() {
      let element = document.activeElement;
      while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
      return element as HTMLElement | null;
    },
    textOf,
    linesOf,
    allText(root = document.body, except = '') {
      const range = document.createRange();
      const read = (node: Node): string => {
        if (node instanceof Text) {
          range.selectNode(node);
          return range.getClientRects().length > 0 ? node.data : '';
        }
        if (!(node instanceof Element) || (except && node.matches(except))) return '';
        return [...(node.shadowRoot?.childNodes ?? []), ...node.childNodes].map(read).join(' ');
      };
      return singleSpaced(read(root));
    },
    labelOf: (element) => element.getAttribute('aria-label')?.trim() || textOf(element),
    says(what, label) {
      const { lang } = document.documentElement;
      if (typeof what === 'string') return saysIn([what], label, lang);
      const names = ['aria-label', 'aria-placeholder', 'placeholder'].map((name) => what.getAttribute(name));
      // The text in an editor is the user's.
      const isEditor = what.matches('[contenteditable], textarea');
      return saysIn(
        [...names, isEditor ? '' : textOf(what)].flatMap((name) => name || []),
        label,
        lang,
      );
    },
  };
}
