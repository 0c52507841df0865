// Column headers in other languages. Only whole headers match, since short words are part of many longer
// ones.

import type { ColumnMapping } from '../../shared/shared.ts';

/** What one column holds. */
export type Field = Exclude<keyof ColumnMapping, 'signals' | 'confidence' | 'moreEmails' | 'morePlaces'>;

/** Written without accents, since headers are compared without them. */
const WORDS: Partial<Record<Field | 'signals', string>> = {
  website: `webseite|internet|internetseite|sito|sito web|sitio web|pagina web|
    hemsida|hjemmeside|nettside|verkkosivu|honlap|сайт|ιστοσελιδα|ホームページ|网站|網站|홈페이지`,
  firstName: `given name|vorname|prenom|primeiro nome|voornaam|imie|
    fornamn|fornavn|etunimi|jmeno|keresztnev|prenume|ad|имя|ім'я|ονομα|名`,
  lastName: `family name|nachname|familienname|nom de famille|apellido|apellidos|cognome|sobrenome|apelido|achternaam|nazwisko|
    efternamn|efternavn|etternavn|sukunimi|prijmeni|vezeteknev|nume|soyad|фамилия|прізвище|επωνυμο|姓`,
  title: `funktion|beruf|stelle|fonction|poste|cargo|puesto|ruolo|functie|stanowisko|
    befattning|stilling|titteli|pozice|beosztas|functie|unvan|должность|посада|θεση|役職|职位|職位|직책`,
  location: `ort|stadt|land|standort|ville|pays|ciudad|pais|citta|paese|cidade|plaats|miasto|kraj|
    by|sted|kaupunki|mesto|varos|oras|sehir|город|місто|πολη|所在地|城市|도시`,
  contactName: `ansprechpartner|kontakt|nom|nom complet|nombre|nombre completo|nome|nome completo|naam|
    namn|navn|nimi|kapcsolattarto|ad soyad|фио|контакт|ονοματεπωνυμο|氏名|お名前|担当者|姓名|이름`,
  company: `unternehmen|betrieb|entreprise|societe|empresa|azienda|societa|bedrijf|spolka|
    foretag|firma|yritys|ceg|companie|sirket|компания|компанія|εταιρεια|会社|会社名|公司|회사`,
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
  WORDS[field]?.split('|').map(plain).includes(plain(header)) ?? false;

const BARE_NAME = /^(?:name|nom|nombre|nome|naam|namn|navn|nimi)$/;

/**
 * Next to a column of first names, one that is just called "Name" contains the last names, and the other way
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
