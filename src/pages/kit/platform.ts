// How the platforms are marked: a glyph of our own in the brand's colour, and its names.

import { html, nothing, svg, type TemplateResult } from 'lit-html';

export interface Brand {
  /** Key of the glyph; empty for an unknown platform. */
  key: string;
  name: string;
  color: string;
  /** What is published there. */
  noun: string;
}

const BRANDS: [test: RegExp, brand: Brand][] = [
  [/^(twitter|github-twitter$)/, { key: 'twitter', name: 'Twitter', color: '#1d9bf0', noun: 'tweet' }],
  [/^threads/, { key: 'threads', name: 'Threads', color: '#d8d8d8', noun: 'post' }],
  [/^instagram/, { key: 'instagram', name: 'Instagram', color: '#e4405f', noun: 'post' }],
  [/^facebook$/, { key: 'facebook', name: 'Facebook', color: '#1877f2', noun: 'post' }],
  [/^linkedin/, { key: 'linkedin', name: 'LinkedIn', color: '#0a66c2', noun: 'post' }],
  [/^reddit/, { key: 'reddit', name: 'Reddit', color: '#ff4500', noun: 'comment' }],
  [/^email-outreach$/, { key: 'email', name: 'Email', color: '#a78bfa', noun: 'email' }],
];

/** Names the family of platforms where the agents work that share one sign-in. */
export const META: Brand = { key: 'meta', name: 'Meta', color: '#0668e1', noun: 'post' };

/** The brand behind an agent's platform key. */
export function platformBrand(platform: string | null | undefined): Brand {
  const found = BRANDS.find(([test]) => test.test(platform ?? ''));
  return found?.[1] ?? { key: '', name: platform ?? '', color: '#888', noun: 'post' };
}

const LETTERS: Record<string, string> = {
  twitter: 'X',
  linkedin: 'in',
  instagram: 'ig',
  facebook: 'f',
  threads: '@',
  reddit: 'r',
  meta: 'M',
};

/** The brand's glyph in the brand's colour; nothing for an unknown one. */
export function logo(brand: Brand): TemplateResult | typeof nothing {
  const letters = LETTERS[brand.key];
  if (!letters && brand.key !== 'email') return nothing;
  return html`<svg class="logo" viewBox="0 0 24 24" role="img" aria-label=${brand.name} style="--brand: ${brand.color}">
    ${
      letters
        ? svg`<text x="12" y="12" dy="0.35em" text-anchor="middle">${letters}</text>`
        : svg`<path d="M4 5.5h16a1 1 0 0 1 1 1v11a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1m-.5 1.5L12 13.5 20.5 7" stroke-width="2.2" />`
    }
  </svg>`;
}

/** The glyph on a small tile; `dot` is a `.dot` that sits on its corner. Tooltips are up to who shows it. */
export function platformTile(platform: string | null | undefined, dot: unknown = nothing): TemplateResult {
  return html`<span class="platform-tile">${logo(platformBrand(platform))}${dot}</span>`;
}
