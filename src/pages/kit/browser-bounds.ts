// Where to put the agents' browser, which is a view of its own laid over the page.

import type { BrowserBounds } from '../../shared/shared.ts';

/** Room between the frame and the browser, so that the frame's glow stays visible. */
const INSET = 10;

/** The room inside the frame, as far as it can be seen in `clip`. */
export function browserBounds(frame: Element, clip: Element = document.documentElement): BrowserBounds {
  const inner = frame.getBoundingClientRect();
  const outer = clip.getBoundingClientRect();
  const x = Math.max(inner.left + INSET, outer.left);
  const y = Math.max(inner.top + INSET, outer.top);
  const right = Math.min(inner.right - INSET, outer.right, innerWidth);
  const bottom = Math.min(inner.bottom - INSET, outer.bottom, innerHeight);
  return {
    x,
    y,
    width: Math.max(0, right - x),
    height: Math.max(0, bottom - y),
    vw: innerWidth,
    vh: innerHeight,
  };
}
