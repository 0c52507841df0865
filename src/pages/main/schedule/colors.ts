// The colour of an agent in the calendar: chosen by the user, or derived from its id.

import type { LiveAgent } from '../../../shared/shared.ts';

export const DARK = ['#b91c1c', '#1e40af', '#065f46', '#92400e', '#5b21b6'];
export const LIGHT = ['#f87171', '#60a5fa', '#34d399', '#fbbf24', '#c084fc'];
/** The names of the colours for screen readers, for the dark and the light row. */
export const NAMES = ['red', 'blue', 'green', 'amber', 'violet'];
const PALETTE = [...DARK, ...LIGHT];

export function agentColor({ id, calendarColor }: Pick<LiveAgent, 'id' | 'calendarColor'>): string {
  if (calendarColor) return calendarColor;
  let hash = 0;
  for (let at = 0; at < id.length; at++) hash = (Math.imul(hash, 31) + id.charCodeAt(at)) >>> 0;
  return PALETTE[hash % PALETTE.length];
}
