// The logo of the account for signing in, in its four colours.

import { html, svg } from 'lit-html';

// Four parts of a ring, and the bar that turns it into a letter.
const ARCS = [
  ['#ea4335', 'M3.1 5.8A6.5 6.5 0 0 1 13.3 4.4'],
  ['#fbbc05', 'M3.1 12.2A6.5 6.5 0 0 1 3.1 5.8'],
  ['#34a853', 'M13.3 13.6A6.5 6.5 0 0 1 3.1 12.2'],
  ['#4285f4', 'M9.2 9h6.3A6.5 6.5 0 0 1 13.3 13.6'],
];

export const googleMark = html`<svg width="18" height="18" viewBox="0 0 18 18" fill="none" stroke-width="3" aria-hidden="true">
  ${ARCS.map(([color, d]) => svg`<path stroke=${color} d=${d} />`)}
</svg>`;
