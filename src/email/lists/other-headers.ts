// Column headers in other languages. Only whole headers match, since short words are part of many longer
// ones.

import type { ColumnMapping } from '../../shared/shared.ts';
import { isNamedAfter } from '../name-in-address.ts';
import { countriesIn } from '../sending/places.ts';
import { inferZone } from '../sending/send-time.ts';
import { are, type Test } from './most-cells.ts';

/** What one column holds. */
export type Field = Exclude<
  keyof ColumnMapping,
  'signals' | 'confidence' | 'moreEmails' | 'morePlaces' | 'noEmails' | 'wantsEmails'
>;

/** Written without accents, since headers are compared without them. */
const WORDS: Partial<Record<Field | 'signals', string>> = {
  website: `webseite|internet|internetseite|sito|sito web|sitio web|pagina web|
    hemsida|hjemmeside|nettside|verkkosivu|honlap|сайт|ιστοσελιδα|ホームページ|网站|網站|홈페이지|
    الموقع الإلكتروني|אתר|אתר אינטרנט`,
  firstName: `given name|vorname|prenom|primeiro nome|voornaam|imie|
    fornamn|fornavn|etunimi|jmeno|keresztnev|prenume|ad|имя|ім'я|ονομα|名|الاسم الأول|שם פרטי`,
  lastName: `family name|nachname|familienname|nom de famille|apellido|apellidos|cognome|sobrenome|apelido|achternaam|nazwisko|
    efternamn|efternavn|etternavn|sukunimi|prijmeni|vezeteknev|nume|soyad|фамилия|прізвище|επωνυμο|姓|
    اسم العائلة|שם משפחה`,
  title: `funktion|beruf|stelle|fonction|poste|cargo|puesto|ruolo|functie|stanowisko|
    befattning|stilling|titteli|pozice|beosztas|functie|unvan|должность|посада|θεση|役職|职位|職位|직책|
    الوظيفة|المسمى الوظيفي|المنصب|תפקיד`,
  location: `ort|stadt|land|standort|ville|pays|ciudad|pais|citta|paese|cidade|plaats|miasto|kraj|
    by|sted|kaupunki|mesto|varos|oras|sehir|город|місто|πολη|所在地|城市|도시|
    المدينة|البلد|الدولة|עיר|מדינה`,
  contactName: `ansprechpartner|kontakt|nom|nom complet|nombre|nombre completo|nome|nome completo|naam|
    namn|navn|nimi|kapcsolattarto|ad soyad|фио|контакт|ονοματεπωνυμο|氏名|お名前|担当者|姓名|이름|
    الاسم|الاسم الكامل|שם|שם מלא|איש קשר`,
  company: `unternehmen|betrieb|entreprise|societe|empresa|azienda|societa|bedrijf|spolka|
    foretag|firma|yritys|ceg|companie|sirket|компания|компанія|εταιρεια|会社|会社名|公司|회사|
    الشركة|اسم الشركة|חברה|שם החברה|שם חברה`,
  signals:
    'industries|notiz|notizen|bemerkung|kommentar|branche|remarque|secteur|notas|sector|settore|setor|opmerking|ملاحظات|הערות',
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

/** Headers that are also everyday English words, with the languages in which they are headers. */
const ALSO_ENGLISH: Record<string, string[]> = {
  ad: ['tr'],
  by: ['da'],
  cargo: ['es'],
  internet: ['de'],
  land: ['da', 'de', 'nl', 'sv'],
  pays: ['fr'],
};

/**
 * How other headers of these languages begin. Norwegian ones are with the Danish, and Portuguese ones with the
 * Spanish.
 */
const TYPICAL: Record<string, RegExp> = {
  da: /\b(?:fornavn|efternavn|etternavn|navn|stilling|firma|virksomhed|selskap|hjemmeside|nettside|kontakt|telefon|adresse|postn)/,
  de: /\b(?:vorname|nachname|familienname|anrede|ansprechpartner|kontakt|firma|firmen|unternehmen|betrieb|funktion|beruf|ort\b|stadt|plz|postleitzahl|stra(?:ss|ß)e|adresse|telefon|webseite|notiz|bemerkung|branche)/,
  es: /\b(?:nombre|apellido|nome\b|sobrenome|apelido|empresa|ciudad|cidade|pais\b|correo|telefono|telefone|direccion|endereco|notas|setor)/,
  fr: /\b(?:prenom|nom\b|societe|entreprise|ville|fonction|poste\b|adresse|code postal|courriel|secteur|remarque)/,
  nl: /\b(?:voornaam|achternaam|naam|bedrijf|plaats|functie|telefoon|adres\b|straat|opmerking)/,
  sv: /\b(?:fornamn|efternamn|namn|foretag|befattning|ort\b|hemsida|telefon|adress\b|postn)/,
  tr: /\b(?:soyad|unvan|sehir|ulke|sirket|firma|telefon|e ?posta|adres\b)/,
};

const JOB = /\b(?:c[efimot]o\b|director|diretor|gerente|manager|jefe|fundador|founder|socio|presidente)/i;

/** What the cells below such a header look like. Web sites are recognised whatever the header says. */
const looksLike = (header: string, languages: string[]): Test => {
  if (isCalled('firstName', header))
    return (cell, address) => /^\p{L}+$/u.test(cell) && isNamedAfter(address, cell);
  if (isCalled('title', header)) return (cell) => JOB.test(cell);
  if (!isCalled('location', header)) return () => false;
  // Short words such as "ok" and "in" are also abbreviations of American states.
  return (cell) =>
    languages.some((language) => countriesIn(language).has(cell.toLowerCase())) ||
    (cell.length > 3 && inferZone(cell) !== null);
};

/**
 * Whether a header is meant in English though it is also one of another language: "Ad" is an advertisement, and
 * a first name only in a Turkish list.
 */
export function isEnglish(column: number, headers: string[], sampleRows: string[][]): boolean {
  const header = plain(headers[column]);
  const languages = ALSO_ENGLISH[header];
  if (!languages) return false;
  const isBeside = languages.some((language) =>
    headers.some((other) => TYPICAL[language].test(plain(other))),
  );
  return !isBeside && !are(sampleRows, column, looksLike(header, languages));
}

const BARE_NAME = /^(?:name|nom|nombre|nome|naam|namn|navn|nimi)$/;

/**
 * Tells whole names from parts of them. Next to a column of first names, one that is just called "Name" contains
 * the last names, and the other way round.
 */
export function partNames(mapping: ColumnMapping, headers: string[], sampleRows: string[][]): void {
  const { contactName, firstName, lastName } = mapping;
  const isFull: Test = (cell) => /\S\s+\S/.test(cell);
  // In some languages, one word means "name" and "first name".
  if (contactName === null && firstName !== null && lastName === null && are(sampleRows, firstName, isFull)) {
    mapping.contactName = firstName;
    mapping.firstName = null;
    return;
  }
  const other = firstName ?? lastName;
  if (contactName === null || other === null || (firstName !== null && lastName !== null)) return;
  const isWhole = sampleRows.some((row) => row[other] && row[contactName]?.includes(row[other]));
  if (isWhole || !BARE_NAME.test(plain(headers[contactName]))) return;
  mapping[firstName === null ? 'firstName' : 'lastName'] = contactName;
  mapping.contactName = null;
}
