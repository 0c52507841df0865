// Cuts out the passages of a page that may say who runs a business. Quoted customers can have such titles
// too.

import { lowered, readableText } from '../../../generation/generation.ts';

const TITLES = new RegExp(
  [
    "founder|founded by|owner|owned by|proprietor|\\bceo\\b|dire[ck]tor|dirett|manager|principal|run by|\\bi[’']m ",
    'inhaber|geschäftsführ|gründer|gegründet|vertreten durch|vertretungsberechtigt|verantwortlich|leitet|leitung|vorsitz|\\bchefin|ich bin ',
    "gérant|fondat|fondé|dirigeant|directeur|directrice|responsable|je m’appelle|je m'appelle",
    'titular|propietari|fundador|gerente|administrador|me llamo|proprietári',
    'titolare|amministratore|rappresentante|mi chiamo',
    'właściciel|założyciel|prezes|majitel|jednatel|tulajdonos|sahibi|kurucu',
    'eigenaar|eigenares|oprichter|bestuurder|ägare|grundare|indehaver|\\bejer\\b|omistaja|yrittäjä|innehaver',
    '代表|店長|オーナー|院長|负责人|創辦人|创始人|대표',
  ].join('|'),
  'g',
);
const [BEFORE, AFTER] = [90, 130];
const MAX_PASSAGES = 20;

/** `text` is the result of `visibleText`. Leaves out passages that are `known` from other pages. */
export function passagesIn(text: string, known: string[]): string[] {
  const found: string[] = [];
  let end = 0;
  for (const { index } of lowered(text).matchAll(TITLES)) {
    if (known.length + found.length === MAX_PASSAGES) break;
    if (index < end) continue;
    end = index + AFTER;
    const passage = readableText(text.slice(Math.max(0, index - BEFORE), end));
    if (![...known, ...found].includes(passage)) found.push(passage);
  }
  return found;
}
