// Which posts give somebody anything to react to, and are fit for a business.

import type { Iso } from '../../shared/shared.ts';
import { hasSecurityThreat, isSensitiveTopic } from '../common/common.ts';

const DAY = 86_400_000;
const SHORTEST_CAPTION = 20;
const SHORTEST_SUBSTANCE = 15;
const FEWEST_WORDS = 3;

/** The words of a caption that are none of hashtags, mentions, links and emoji. */
export function captionSubstance(caption: string): string {
  return caption
    .replace(/#[\p{L}\p{M}\p{N}_]+|@[\p{L}\p{M}\p{N}_.]+|https?:\/\/\S+/gu, ' ')
    .replace(/\p{Extended_Pictographic}|\u200d|\ufe0f/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

export function isSuitableCaption(caption: string): boolean {
  const substance = captionSubstance(caption);
  return (
    caption.trim().length >= SHORTEST_CAPTION &&
    substance.length >= SHORTEST_SUBSTANCE &&
    substance.split(' ').length >= FEWEST_WORDS &&
    !hasSecurityThreat(caption) &&
    !isSensitiveTopic(caption)
  );
}

/** Neither older than so many days nor from the future. */
export function isRecent(postedAt: Iso | null, days: number): boolean {
  const age = Date.now() - Date.parse(postedAt ?? '');
  return age >= 0 && age < days * DAY;
}
