// Calculates where to put the agents' browser. It is a separate view on top of the page.

import type { BrowserBounds } from '../../shared/shared.ts';

/** Space between the frame and the browser, so that the frame's glow stays visible. */
const INSET = 10;

/** The space inside the frame, as far as it is visible in `clip`. */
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
