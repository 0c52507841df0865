// Decides which posts give people something to react to.

import { DAY, type Iso, textWeight } from '../../shared/shared.ts';
import { hasSecurityThreat, isLowContent } from '../common/common.ts';

const SHORTEST_CAPTION = 20;

export function isSuitableCaption(caption: string): boolean {
  return (
    textWeight(caption.trim()) >= SHORTEST_CAPTION && !isLowContent(caption) && !hasSecurityThreat(caption)
  );
}

/** True for a post of the last days, and not from the future. */
export function isRecent(postedAt: Iso | null, days: number): boolean {
  const age = Date.now() - Date.parse(postedAt ?? '');
  return age >= 0 && age < days * DAY;
}
