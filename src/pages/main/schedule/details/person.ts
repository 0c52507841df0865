// How the dialogs of the calendar show people and long texts.

import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import type { PlatformKey } from '../../../../shared/shared.ts';
import { logo, platformBrand } from '../../../kit/kit.ts';

/** The person's initials, on a colour derived from their name. */
function avatarFor(label: string) {
  const name = label.replace(/^@/, '').replace(/^u\//, '').replace(/^r\//, '');
  let hash = 0;
  for (const character of name) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  const hue = hash % 360;
  const colors = `hsl(${hue} 62% 55%), hsl(${(hue + 45) % 360} 62% 45%)`;
  return html`<span class="avatar" aria-hidden="true" style="background:linear-gradient(135deg, ${colors})">${
    [...name].slice(0, 2).join('').toUpperCase() || '?'
  }</span>`;
}

/** The person who wrote or received the text, with a line below the name. */
export function personLine(handle: string, platform: PlatformKey, under: unknown) {
  const brand = platformBrand(platform);
  return html`<header class="person">
    ${avatarFor(handle)}
    <div><b>${handle || '(unknown)'}</b><p>${under}</p></div>
    ${brand.glyph ? html`<span class="badge">${logo(brand)} ${brand.name}</span>` : nothing}
  </header>`;
}

/** Shows the beginning of a text; a click shows the rest. */
export function expandableText(text: string, limit = 160) {
  const whole = text.trim();
  if (whole.length <= limit) return html`<span class="said">${whole}</span>`;
  return keyed(
    whole,
    html`<details class="said"><summary>${whole.slice(0, limit).trimEnd()}… <span class="link">more</span></summary>${whole}</details>`,
  );
}
