// Headers as spreadsheets of other countries have them: whole ones, since short words stand in many longer
// ones.

import type { ColumnMapping } from '../../shared/shared.ts';

/** What one column holds. */
export type Field = Exclude<keyof ColumnMapping, 'signals' | 'confidence' | 'moreEmails' | 'morePlaces'>;

/** Without accents. */
const WORDS: Partial<Record<Field | 'signals', string>> = {
  website: 'webseite|internet|internetseite|sito|sito web|sitio web|pagina web',
  firstName: 'given name|vorname|prenom|primeiro nome|voornaam|imie',
  lastName:
    'family name|nachname|familienname|nom de famille|apellido|apellidos|cognome|sobrenome|apelido|achternaam|nazwisko',
  title: 'funktion|beruf|stelle|fonction|poste|cargo|puesto|ruolo|functie|stanowisko',
  location: 'ort|stadt|land|standort|ville|pays|ciudad|pais|citta|paese|cidade|plaats|miasto|kraj',
  contactName: 'ansprechpartner|kontakt|nom|nom complet|nombre|nombre completo|nome|nome completo|naam',
  company: 'unternehmen|betrieb|entreprise|societe|empresa|azienda|societa|bedrijf|spolka',
  signals:
    'industries|notiz|notizen|bemerkung|kommentar|branche|remarque|secteur|notas|sector|settore|setor|opmerking',
};

const plain = (header: string) =>
  header
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[\s_-]+/g, ' ')
    .trim()
    .toLowerCase();

export const isCalled = (field: Field | 'signals', header: string): boolean =>
  WORDS[field]?.split('|').includes(plain(header)) ?? false;

const BARE_NAME = /^(?:name|nom|nombre|nome|naam)$/;

/**
 * Beside a column of first names, one that is only called "Name" holds the last names, and the other way
 * round.
 */
export function partNames(mapping: ColumnMapping, headers: string[], sampleRows: string[][]): void {
  const { contactName, firstName, lastName } = mapping;
  const other = firstName ?? lastName;
  if (contactName === null || other === null || (firstName !== null && lastName !== null)) return;
  const isWhole = sampleRows.some((row) => row[other] && row[contactName]?.includes(row[other]));
  if (isWhole || !BARE_NAME.test(plain(headers[contactName]))) return;
  mapping[firstName === null ? 'firstName' : 'lastName'] = contactName;
  mapping.contactName = null;
}
