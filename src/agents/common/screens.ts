// Topics that agents stay away from. The phrases also match inside longer words: skipping one post too many
// does no harm.

import { oneLine } from '../../generation/generation.ts';

export { hasSecurityThreat } from '../../generation/generation.ts';

/** Topics that a message to a single person must not touch. */
const PARTISAN = [
  'democrat',
  'republican',
  'trump',
  'biden',
  'obama',
  'election',
  'vote',
  'islamophob',
  'antisemit',
  'white supremac',
  'genocide',
  'war crime',
];

/**
 * Topics to avoid on Instagram and Facebook. Shorter than the full list, since people there write about
 * magazines and liberal use of butter.
 */
const DIVISIVE = [...PARTISAN, 'congress', 'nationalism', 'protest', 'riot', 'uprising', 'racist'];

const SENSITIVE = [
  ...DIVISIVE,
  'maga',
  'politician',
  'left wing',
  'right wing',
  'liberal',
  'conservative',
  'boycott',
  'blm',
  'black lives matter',
  'antifa',
  'ceasefire',
];

/** True for politics, hatred and war, which no business should join in. */
export const isSensitiveTopic = (text: string) => mentions(text, SENSITIVE);
export const isDivisiveTopic = (text: string) => mentions(text, DIVISIVE);
export const isPartisanTopic = (text: string) => mentions(text, PARTISAN);

function mentions(text: string, phrases: string[]): boolean {
  const words = oneLine(text).toLowerCase();
  return phrases.some((phrase) => words.includes(phrase));
}
