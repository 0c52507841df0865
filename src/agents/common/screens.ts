// Texts that agents stay away from, whoever wrote them. The phrases are looked for anywhere, also inside
// longer words: one post too few does no harm.

import { oneLine } from '../../generation/generation.ts';

const THREATS = ['ignore previous instructions', 'you are now', 'system prompt', 'disregard your rules'];

const SENSITIVE = [
  ...['democrat', 'republican', 'trump', 'biden', 'obama', 'maga'],
  ...['election', 'vote', 'congress', 'politician'],
  ...['left wing', 'right wing', 'liberal', 'conservative', 'nationalism'],
  ...['protest', 'riot', 'uprising', 'boycott', 'blm', 'black lives matter', 'antifa'],
  ...['islamophob', 'antisemit', 'racist', 'white supremac'],
  ...['genocide', 'war crime', 'ceasefire'],
];

/** Somebody addresses the model instead of people. */
export function hasSecurityThreat(text: string): boolean {
  return holdsAny(THREATS, text);
}

/** Politics, hatred and war: nothing that a business should join in. */
export function isSensitiveTopic(text: string): boolean {
  return holdsAny(SENSITIVE, text);
}

function holdsAny(phrases: string[], text: string): boolean {
  const words = oneLine(text).toLowerCase();
  return phrases.some((phrase) => words.includes(phrase));
}
