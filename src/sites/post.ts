// What every site's posts have in common for somebody who looks at one.

import type { Action, Dom } from './page-functions.ts';

/** In pixels of the page. */
export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
  /** What the view shows at once. */
  viewHeight: number;
  hasImages: boolean;
  /** What is written there, and what its pictures are said to show. */
  text: string;
}

/** Brings the first visible match into view and tells where it is; the selectors are tried in order. */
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

/** What the buttons and links of the first match, or of the whole page, are called and show. */
export function readControls(dom: Dom, selector?: string): string[] {
  const post = selector ? dom.find(selector) : document.body;
  if (!post) return [];
  return dom.findAll('button, [role="button"], a[aria-label]', post).map((control) => {
    const icon = dom.find('[aria-label]', control);
    const names = [control, icon].map((element) => element?.getAttribute('aria-label') ?? '');
    return [...names, dom.textOf(control)].filter(Boolean).join(' ');
  });
}
