// How platforms are shown: with a glyph of our own in the brand's colour, and their names.

import { html, nothing, svg, type TemplateResult } from 'lit-html';
import { type ActivityChannel, platformChannel } from '../../shared/shared.ts';

export interface Brand {
  /** Undefined for an unknown platform. */
  glyph?: string | TemplateResult;
  name: string;
  color: string;
  /** What is published there, such as a post. */
  noun: string;
}

const LETTER = svg`<path d="M4 5.5h16a1 1 0 0 1 1 1v11a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1m-.5 1.5L12 13.5 20.5 7" stroke-width="2.2" />`;

const BRANDS: Record<ActivityChannel, Brand> = {
  x: { glyph: 'X', name: 'Twitter', color: '#1d9bf0', noun: 'tweet' },
  threads: { glyph: '@', name: 'Threads', color: '#d8d8d8', noun: 'post' },
  instagram: { glyph: 'ig', name: 'Instagram', color: '#e4405f', noun: 'post' },
  facebook: { glyph: 'f', name: 'Facebook', color: '#1877f2', noun: 'post' },
  linkedin: { glyph: 'in', name: 'LinkedIn', color: '#0a66c2', noun: 'post' },
  reddit: { glyph: 'r', name: 'Reddit', color: '#ff4500', noun: 'comment' },
  email: { glyph: LETTER, name: 'Email', color: '#a78bfa', noun: 'email' },
};

/** The brand for the platforms of Meta, which share a login. */
export const META: Brand = { glyph: 'M', name: 'Meta', color: '#0668e1', noun: 'post' };

/** The brand of an agent's platform. */
export function platformBrand(platform: string | null | undefined): Brand {
  const channel = platformChannel(platform);
  if (Object.hasOwn(BRANDS, channel)) return BRANDS[channel as ActivityChannel];
  return { name: platform ?? '', color: '#888', noun: 'post' };
}

/** The brand's glyph in its colour; nothing for an unknown brand. */
export function logo({ glyph, name, color }: Brand): TemplateResult | typeof nothing {
  if (!glyph) return nothing;
  return html`<svg class="logo" viewBox="0 0 24 24" role="img" aria-label=${name} style="--brand: ${color}">
    ${typeof glyph === 'string' ? svg`<text x="12" y="12" dy="0.35em" text-anchor="middle">${glyph}</text>` : glyph}
  </svg>`;
}

/**
 * The glyph on a small tile. `dot` is shown on its corner as a `.dot`. Add a tooltip yourself if you need
 * one.
 */
export function platformTile(platform: string | null | undefined, dot: unknown = nothing): TemplateResult {
  return html`<span class="platform-tile">${logo(platformBrand(platform))}${dot}</span>`;
}
