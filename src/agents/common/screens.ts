// Texts that agents stay away from, whoever wrote them. The phrases are looked for anywhere, also inside
// longer words: one post too few does no harm.

import { oneLine } from '../../generation/generation.ts';

export { hasSecurityThreat } from '../../generation/generation.ts';

const SENSITIVE = [
  'democrat',
  'republican',
  'trump',
  'biden',
  'obama',
  'maga',
  'election',
  'vote',
  'congress',
  'politician',
  'left wing',
  'right wing',
  'liberal',
  'conservative',
  'nationalism',
  'protest',
  'riot',
  'uprising',
  'boycott',
  'blm',
  'black lives matter',
  'antifa',
  'islamophob',
  'antisemit',
  'racist',
  'white supremac',
  'genocide',
  'war crime',
  'ceasefire',
];

/** Politics, hatred and war: nothing that a business should join in. */
export function isSensitiveTopic(text: string): boolean {
  const words = oneLine(text).toLowerCase();
  return SENSITIVE.some((phrase) => words.includes(phrase));
}
