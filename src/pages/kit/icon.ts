// Line icons on a grid of 16 units, in the colour of the surrounding text.

import { html, type TemplateResult } from 'lit-html';

/**
 * Each icon is the data of a single path, so separate strokes are joined in one string, each
 * starting with its own `M` or `m`. Coordinates run from 0 to 16 in both directions, with 8 as the
 * centre: `plus` draws a vertical line from 3.5 to 12.5 at x = 8, and a horizontal one of the same
 * length at y = 8. Anything beyond the grid lies outside the `viewBox` of `icon`. The shapes are
 * meant as outlines, so a new entry should work as a stroke without a filled area.
 */
const PATHS = {
  plus: 'M8 3.5v9M3.5 8h9',
  minus: 'M3.5 8h9',
  close: 'm4 4 8 8M12 4l-8 8',
  check: 'm3.5 8.5 3 3 6-7',
  chev: 'm4 6 4 4 4-4',
  right: 'm6 4 4 4-4 4',
  left: 'm10 4-4 4 4 4',
  more: 'M3 8a.4.4 0 1 0 .8 0A.4.4 0 1 0 3 8m4.6 0a.4.4 0 1 0 .8 0 .4.4 0 1 0-.8 0m4.6 0a.4.4 0 1 0 .8 0 .4.4 0 1 0-.8 0',
  users:
    'M6 7.3a2.4 2.4 0 1 0 0-4.8 2.4 2.4 0 0 0 0 4.8M1.7 13.2c.2-2.3 2-3.7 4.3-3.7s4.1 1.4 4.3 3.7M10.6 2.7a2.4 2.4 0 0 1 0 4.4M12.2 9.8c1.3.6 2 1.8 2.1 3.4',
  cal: 'M3.5 3.5h9a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-8a1 1 0 0 1 1-1M2.5 6.8h11M5.5 2v2.8M10.5 2v2.8',
  globe:
    'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M2 8h12M8 2c1.8 1.7 2.6 3.8 2.6 6s-.8 4.3-2.6 6c-1.8-1.7-2.6-3.8-2.6-6S6.2 3.7 8 2',
  send: 'M14 2 2 6.7l4.8 2.5L9.3 14zM14 2 6.8 9.2',
  chart: 'M3.5 13V9.5M8 13V3M12.5 13V6.5',
  terminal:
    'M3 3h10a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1m1.8 3.3L6.7 8l-1.9 1.7M8.5 10h2.7',
  cpu: 'M5 4h6a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1m1.7 2.7h2.6v2.6H6.7zM6.5 4V2M9.5 4V2M6.5 14v-2M9.5 14v-2M4 6.5H2M4 9.5H2M14 6.5h-2M14 9.5h-2',
  brain:
    'M8 3.6A1.9 1.9 0 0 0 4.3 4 2.2 2.2 0 0 0 2.8 7.6a2.3 2.3 0 0 0 1.3 4A2 2 0 0 0 8 12.2zM8 3.6a1.9 1.9 0 0 1 3.7.4 2.2 2.2 0 0 1 1.5 3.6 2.3 2.3 0 0 1-1.3 4 2 2 0 0 1-3.9.6M5.2 7.4c.9 0 1.5.5 1.6 1.3M10.8 7.4c-.9 0-1.5.5-1.6 1.3',
  plug: 'M5.7 2v3M10.3 2v3M4 5h8v2.3a4 4 0 0 1-8 0zM8 11.3V14',
  gift: 'M2.5 5.3h11v2.6h-11zM3.5 7.9v5.6h9V7.9M8 5.3v8.2M8 5.3C6.3 5.3 4.7 4.8 4.7 3.5 4.7 1.8 7.3 1.9 8 5.3c.7-3.4 3.3-3.5 3.3-1.8 0 1.3-1.6 1.8-3.3 1.8',
  heart: 'M8 13.3C4.5 10.9 2.2 8.7 2.2 6.2A3 3 0 0 1 8 4.8a3 3 0 0 1 5.8 1.4c0 2.5-2.3 4.7-5.8 7.1z',
  lock: 'M4 7h8a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V8a1 1 0 0 1 1-1M5.3 7V4.7a2.7 2.7 0 0 1 5.4 0V7',
  folder: 'M2 4.5a1 1 0 0 1 1-1h3.2l1.5 1.7H13a1 1 0 0 1 1 1v6.3a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1z',
  file: 'M4.5 2h4.8L12.5 5.2V13a1 1 0 0 1-1 1h-7a1 1 0 0 1-1-1V3a1 1 0 0 1 1-1M9 2.2v3.3h3.3M6 8.5h4M6 11h4',
  zap: 'M8.9 2 3.5 9h3.9l-.8 5 5.9-7H8.2z',
  hand: 'M5.2 8.6V4.3a1 1 0 0 1 2 0v3.2M7.2 7.2V3.1a1 1 0 0 1 2 0v4.1M9.2 7.4V4.2a1 1 0 0 1 2 0v5.3c0 2.7-1.6 4.5-4 4.5-1.8 0-2.7-.8-3.6-2.4L2.3 9.3a1 1 0 0 1 1.7-1l1.2 1.7',
  sparkle:
    'M8 2.2C8.6 5.7 10.3 7.4 13.8 8 10.3 8.6 8.6 10.3 8 13.8 7.4 10.3 5.7 8.6 2.2 8 5.7 7.4 7.4 5.7 8 2.2z',
  sliders:
    'M2.5 5h4.7M10.8 5h2.7M9 3.2a1.8 1.8 0 1 0 0 3.6 1.8 1.8 0 0 0 0-3.6M2.5 11h1.7M7.8 11h5.7M6 9.2a1.8 1.8 0 1 0 0 3.6 1.8 1.8 0 0 0 0-3.6',
  swap: 'M3 5.3h10M10.7 3 13 5.3l-2.3 2.3M13 10.7H3M5.3 8.4 3 10.7 5.3 13',
  pencil: 'M3 13l.7-2.9 7-7a1 1 0 0 1 1.4 0l.8.8a1 1 0 0 1 0 1.4l-7 7zM9.6 4.2l2.2 2.2',
  eye: 'M1.8 8C3.3 5.3 5.5 4 8 4s4.7 1.3 6.2 4c-1.5 2.7-3.7 4-6.2 4S3.3 10.7 1.8 8M8 9.9a1.9 1.9 0 1 0 0-3.8 1.9 1.9 0 0 0 0 3.8',
  hidden:
    'M1.8 8C3.3 5.3 5.5 4 8 4s4.7 1.3 6.2 4c-1.5 2.7-3.7 4-6.2 4S3.3 10.7 1.8 8M8 9.9a1.9 1.9 0 1 0 0-3.8 1.9 1.9 0 0 0 0 3.8M3 13 13 3',
  copy: 'M6.5 5.5h6a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1h-6a1 1 0 0 1-1-1v-6a1 1 0 0 1 1-1M3.5 10.5a1 1 0 0 1-1-1v-6a1 1 0 0 1 1-1h6a1 1 0 0 1 1 1',
  trash: 'M2.5 4.5h11M6 4.3V2.5h4v1.8M4 4.5l.6 9h6.8l.6-9M6.7 7.2v3.8M9.3 7.2v3.8',
  out: 'M6.5 2.5h-3a1 1 0 0 0-1 1v9a1 1 0 0 0 1 1h3M6.5 8H14M11.3 5.3 14 8l-2.7 2.7',
  inbox:
    'M2 9l1.9-4.9a1 1 0 0 1 .9-.6h6.4a1 1 0 0 1 .9.6L14 9v3a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1zM2.2 9h3.3l1 1.8h3l1-1.8h3.3',
  search: 'M7 11.5a4.5 4.5 0 1 0 0-9 4.5 4.5 0 0 0 0 9M10.3 10.3l3.2 3.2',
  refresh: 'M13 8a5 5 0 1 1-1.4-3.5L13 5.9M13 2.7v3.2H9.8',
  external: 'M6.5 3.5h-3v9h9v-3M9.2 3H13v3.8M13 3 7.7 8.3',
  widen: 'M2 8h12M4.5 5.5 2 8l2.5 2.5M11.5 5.5 14 8l-2.5 2.5',
  info: 'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M8 7.5v3.3M8 5.3v.1',
  warn: 'M7.1 3.3a1 1 0 0 1 1.8 0l4.9 8.7a1 1 0 0 1-.9 1.5H3.1a1 1 0 0 1-.9-1.5zM8 6.7v2.8M8 11.4v.1',
  pause: 'M5.8 4v8M10.2 4v8',
  play: 'M5.2 3.2v9.6L12.8 8z',
  mail: 'M2.5 4h11v8.5h-11zM2.7 4.3 8 8.8l5.3-4.5',
  /** A crossed circle, for something without a result. */
  none: 'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M3.8 12.2l8.4-8.4',
  clock: 'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M8 4.8V8l2.2 1.6',
  star: 'm8 2.3 1.7 3.6 3.9.5-2.9 2.7.8 3.9L8 11.1 4.5 13l.8-3.9-2.9-2.7 3.9-.5z',
};

/**
 * Derived from the keys above, so a new entry can be used at once, and removing or renaming one
 * makes the compiler report the places that still name it.
 */
export type IconName = keyof typeof PATHS;

/**
 * Icons are decorative: their meaning must also be in the text next to them, or in the label of their button.
 */
export function icon(name: IconName): TemplateResult {
  // The stroke width is in grid units and grows with the icon: shown at 32 pixels, a line is 2.8
  // pixels wide. Size, colour and fill are not set here, so they have to come from the styles of
  // the class `icon`. The `svg` element has to stay inside this template, since a `path` alone in
  // an `html` template would not be created as an SVG element.
  return html`<svg class="icon" viewBox="0 0 16 16" stroke-width="1.4" aria-hidden="true"><path d=${PATHS[name]} /></svg>`;
}

/**
 * The keys are compared with the very start of a text, so a sign after a space or in the middle of
 * a sentence stays as it is.
 */
const SIGNS: Record<string, IconName> = { '🔒': 'lock', '⚠': 'warn' };

/**
 * Replaces the first character of a text by an icon if some computers cannot draw it. Screen readers still
 * read the character.
 */
export function signed(text: string): unknown {
  // The length of the sign is used for the cut because a character can take two units of a string.
  // In `🔒 Private` the sign has length 2, so the rest is ` Private` with its space; cutting one
  // unit would leave half a character. A text without a sign is returned as a plain string, so
  // callers should only insert the result into a template.
  const sign = Object.keys(SIGNS).find((one) => text.startsWith(one));
  if (!sign) return text;
  return html`<span class="unseen">${sign}</span>${icon(SIGNS[sign])}${text.slice(sign.length)}`;
}

/** The application's logo. */
export function appLogo(size = 26): TemplateResult {
  // Width and height change together while the `viewBox` stays at 26 units, so a size of 52 draws
  // everything at twice the scale. Unlike the icons, the logo has fixed colours and ignores those
  // of the text around it. The id of the gradient applies to the whole document, so no other
  // element may use `app-logo`; several logos on one page define the same gradient and look alike.
  return html`<svg width=${size} height=${size} viewBox="0 0 26 26" aria-hidden="true">
    <defs>
      <linearGradient id="app-logo" x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stop-color="#8f9cff" />
        <stop offset="1" stop-color="#6675f0" />
      </linearGradient>
    </defs>
    <rect width="26" height="26" rx="7" fill="url(#app-logo)" />
    <path d="M8.5 8.8h9M13 8.8v9" fill="none" stroke="#0d1022" stroke-width="2.6" stroke-linecap="round" />
  </svg>`;
}
