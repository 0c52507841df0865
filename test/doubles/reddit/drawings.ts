// Pictures that people posted.

import { html, type Markup } from './markup.ts';

/**
 * Every drawing shares this grid of 640 by 360 units, so coordinates in the drawings refer to it.
 * The label is the text alternative for the whole picture.
 */
const frame = (label: string, drawing: Markup) =>
  html`<svg class="picture" viewBox="0 0 640 360" role="img" aria-label="${label}">${drawing}</svg>`;

/**
 * One number for each day. The first seven become grey bars and the others green ones. The label
 * and the dashed line at x = 320 depend on that split: day 7 starts at 40 + 7 * 40 = 320.
 */
const signUps = [9, 7, 11, 8, 10, 9, 12, 19, 27, 31, 38, 36, 44, 52];

/**
 * The key is what follows `picture ` in a thread's headline: `picture loaf` selects `loaf`.
 */
export const drawings: Record<string, Markup> = {
  loaf: frame(
    'A loaf of bread on a board',
    html`<rect width="640" height="360" fill="#efe6d8"/>
      <ellipse cx="320" cy="300" rx="270" ry="34" fill="#a9805a"/>
      <path d="M90 270c0-120 110-180 230-180s230 60 230 180c0 26-460 26-460 0z" fill="#b56a2c"/>
      <path d="M120 262c4-98 98-146 200-146s196 48 200 146c0 14-400 14-400 0z" fill="#cf8a45"/>
      <path d="M190 190c70-62 190-70 262-22-84-14-180-2-262 22z" fill="#f6dcae"/>
      <path d="M190 190c70-62 190-70 262-22" fill="none" stroke="#7d431a" stroke-width="7" stroke-linecap="round"/>`,
  ),
  chart: frame(
    'Sign-ups a day: about 10 for a week, then rising to 52',
    html`<rect width="640" height="360" fill="#fff"/>
      <text x="40" y="48" font-size="22" font-weight="700" fill="#222">Sign-ups a day</text>
      <line x1="320" y1="70" x2="320" y2="310" stroke="#888" stroke-dasharray="5 6"/>
      <text x="330" y="88" font-size="15" fill="#666">new sentence</text>
      ${signUps.map(
        (count, day) => html`<rect x="${40 + day * 40}" y="${310 - count * 4}" width="28"
        height="${count * 4}" rx="4" fill="${day < 7 ? '#b9c0cc' : '#2f9e6e'}"/>`,
      )}
      <line x1="36" y1="311" x2="604" y2="311" stroke="#222" stroke-width="2"/>`,
  ),
};
