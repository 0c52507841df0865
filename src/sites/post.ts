// What an agent can do with a post in the same way on all sites.

import type { Action, Dom } from './page-functions.ts';

/** A position on the page, in pixels. */
export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
  /** The height of the visible part of the page. */
  viewHeight: number;
  hasImages: boolean;
  /** The text of the post, and the descriptions of its pictures. */
  text: string;
}

/** Scrolls to the first visible match and returns its position. The selectors are tried in order. */
export const showPost: Action<[selectors: string[]], Place | null> = {
  run(dom, selectors) {
    for (const selector of selectors) {
      const post = dom.findAll(selector).find(dom.isVisible);
      if (!post) continue;
      post.scrollIntoView({ block: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = post.getBoundingClientRect();
      const images = dom.findAll('img', post) as HTMLImageElement[];
      return {
        x: x + scrollX,
        y: y + scrollY,
        width,
        height,
        viewHeight: innerHeight,
        hasImages: images.every((image) => image.complete),
        text: [dom.allText(post), ...images.map(({ alt }) => alt)].join('\n'),
      };
    }
    return null;
  },
};

export function viewPlace(dom: Dom): Place {
  const [width, height] = [innerWidth, innerHeight];
  return { x: scrollX, y: scrollY, width, height, viewHeight: height, hasImages: true, text: dom.allText() };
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
