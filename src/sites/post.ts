// What an agent can do with a post in the same way on all sites.

import type { Page } from 'puppeteer-core';
import { type Action, actOnPage, type Dom } from './page-functions.ts';

/** A position on the page, in pixels. */
export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
  /** The height of the visible part of the page. */
  viewHeight: number;
  hasImages: boolean;
  /** There is more to see than words and small pictures, such as the author's, or that is not certain. */
  showsPicture: boolean;
  /** The text of the post, and the descriptions of its pictures. */
  text: string;
  /** The text without the comments below the post, and without buttons that have an icon, unlike those of polls. */
  words: string;
}

const SMALLEST_PICTURE = 100;

/** Scrolls to the first visible match and returns its position. The selectors are tried in order. */
export const showPost = (page: Page, selectors: string[]): Promise<Place | null> =>
  actOnPage(page, showFirst, selectors, SMALLEST_PICTURE);

const showFirst: Action<[selectors: string[], smallest: number], Place | null> = {
  run(dom, selectors, smallest) {
    const isPicture = (element: Element) => {
      const { width, height } = element.getBoundingClientRect();
      const isLoading = element instanceof HTMLImageElement && !element.complete;
      if (isLoading && width * height === 0) return element.checkVisibility();
      if (width < smallest || height < smallest) return false;
      const isMedium = element.matches('img, video, canvas, svg, iframe, embed, object');
      return isMedium || getComputedStyle(element).backgroundImage !== 'none';
    };
    for (const selector of selectors) {
      const post = dom.findAll(selector).find(dom.isVisible);
      if (!post) continue;
      post.scrollIntoView({ block: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = post.getBoundingClientRect();
      const images = dom.findAll('img', post) as HTMLImageElement[];
      const comment = 'article, [role="article"]';
      const comments = dom.findAll(comment, post);
      const own = dom.findAll('*', post).filter((part) => !comments.some((other) => other.contains(part)));
      return {
        x: x + scrollX,
        y: y + scrollY,
        width,
        height,
        viewHeight: innerHeight,
        hasImages: images.every((image) => image.complete),
        showsPicture: own.some(isPicture),
        text: [dom.allText(post), ...images.map(({ alt }) => alt)].join('\n'),
        words: [...post.children]
          .map((part) => dom.allText(part, `${comment}, :is(button, [role="button"]):has(svg, img, i)`))
          .join(' '),
      };
    }
    return null;
  },
};

export function viewPlace(dom: Dom): Place {
  const [width, height] = [innerWidth, innerHeight];
  const at = { x: scrollX, y: scrollY, width, height, viewHeight: height };
  return { ...at, hasImages: true, showsPicture: true, text: dom.allText(), words: '' };
}

/** The names and texts of all buttons and links in the first match, or on the whole page. */
export function readControls(dom: Dom, selector?: string): string[] {
  const post = selector ? dom.find(selector) : document.body;
  if (!post) return [];
  return dom.findAll('button, [role="button"], a[aria-label]', post).map((control) => {
    const icon = dom.find('[aria-label]', control);
    const names = [control, icon].map((element) => element?.getAttribute('aria-label') ?? '');
    return [...names, dom.textOf(control)].filter(Boolean).join(' ');
  });
}
