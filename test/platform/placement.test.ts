/*
 * Checks how an area measured in a window of `vw` by `vh` is carried over to the page's present
 * size, cut off at its edges and rounded to whole pixels.
 */
import { expect, test } from 'vitest';
import { place } from '../../src/platform/view/placement.ts';

const page = { width: 1500, height: 1000 };
const measured = { x: 100, y: 50, width: 900, height: 700, vw: 1500, vh: 1000 };

// In the zoomed case the scale is 1500 / 750 = 2, so `x` becomes 200 and the width 1800, of which
// 1500 - 200 = 1300 fit. In the animation the width says 2 but the height says 1, so the last
// scale, 1, applies.
test.each([
  ['as measured', measured, undefined, { x: 100, y: 50, width: 900, height: 700 }],
  [
    'before the page was zoomed',
    { ...measured, vw: 750, vh: 500 },
    undefined,
    { x: 200, y: 100, width: 1300, height: 900 },
  ],
  ['in the middle of an animation', { ...measured, vw: 750 }, 1, { x: 100, y: 50, width: 900, height: 700 }],
  ['past the edge', { ...measured, x: 1000 }, undefined, { x: 1000, y: 50, width: 500, height: 700 }],
  ['outside', { ...measured, x: 1600 }, undefined, null],
  [
    'in fractions',
    { ...measured, x: 99.6, width: 900.2 },
    undefined,
    { x: 100, y: 50, width: 900, height: 700 },
  ],
])('an area measured %s', (_how, area, lastScale, expected) => {
  expect(place(area, page, lastScale).area).toEqual(expected);
});

test('a scale is remembered only if width and height agree on it', () => {
  expect(place({ ...measured, vw: 750, vh: 500 }, page, 1).scale).toBe(2);
  expect(place({ ...measured, vw: 750 }, page, 1).scale).toBe(1);
});
