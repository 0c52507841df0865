// Finds the people in a list who want no e-mails. Shops, newsletter tools and customer databases export
// columns for that. Only whole headers and cells count: "SMS unsubscribed" is about something else.

import { cellText } from './cell-text.ts';

const oneOf = (phrases: string) => `(?:${phrases.split(/\s*\|\s*/).join('|')})`;

const BEFORE = oneOf('has|is|person|contact|customer|emails?|marketing|newsletter|gdpr|dsgvo');
const AFTER =
  oneOf(`emails?|marketing|newsletters?|information|communications?|werbung|all|any|one|from|of|to|for|
  at|on|am|zur|date|time`);
const header = (names: string) => new RegExp(`^(?:${BEFORE} )*${oneOf(names)}(?: ${AFTER})*$`);
const cell = (...phrases: string[]) => new RegExp(`^${oneOf(phrases.join('|'))}$`);

const GONE = `unsubscribed?|opt(?:ed)? ?out|(?:hard )?bounced?|cleaned|complained|(?:spam )?complaint|suppressed|
  black ?listed|block ?listed|do not (?:contact|email|allow)|no consent|revoked|withdrawn|
  abgemeldet|ausgetragen|gesperrt|widerrufen`;
/** When somebody unsubscribed. Some databases export "0000-00-00" or 1970 for "never". */
const DATE = '(?!0000|00 |1970)\\d{1,4} \\d{1,2} \\d{2,4}(?!\\d).{0,20}';

/** What such columns are called, and the cells in them that mean "no e-mails". */
const COLUMNS = [
  {
    called: header(`unsub|unsubscribed?|opt(?:ed)? ?outs?|clean time|black ?listed|block ?listed|
      (?:do not|don t) (?:contact|(?:allow )?(?:bulk )?emails?)|nicht kontaktieren|keine (?:werbung|emails?)|
      abgemeldet|abmeldung|abmeldedatum|werbesperre|kontaktsperre|werbewiderspruch`),
    refuses: cell('yes|y|true|1|x|ja|j|wahr', DATE, GONE),
  },
  {
    called: header(`accepts (?:email )?marketing|opt(?:ed)? ?in|consent|(?:email|marketing) permission|
      (?:werbe|marketing|newsletter)? ?(?:einwilligung|einverstandnis)|werbeerlaubnis`),
    refuses: cell('no|n|false|0|nein|falsch', GONE),
  },
  {
    called: header(
      '(?:emails?|marketing|newsletter|subscriber|subscription|consent|permission|opt ?in) ?status',
    ),
    refuses: cell(GONE),
  },
];

/** "HasOptedOutOfEmail" and "has opted-out of E-Mail" are the same. */
const plain = (text: string) =>
  text
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\d]+/gu, ' ')
    .replace(/\be mail/g, 'email')
    .trim();

const refusalsUnder = (header: string) => COLUMNS.find(({ called }) => called.test(plain(header)))?.refuses;

/** Whether a column says who wants e-mails, and nothing else about people. */
export const isAboutConsent = (header: string): boolean => refusalsUnder(header) !== undefined;

/** Returns a function that tells why a row's person gets no e-mail; undefined when the row does not forbid it. */
export function refusalsIn(headers: string[]): (row: string[]) => string | undefined {
  const columns = headers.flatMap((header, column) => {
    const refuses = refusalsUnder(header);
    return refuses ? [{ header, column, refuses }] : [];
  });
  return (row) => {
    const found = columns.find(({ column, refuses }) => refuses.test(plain(cellText(row[column]))));
    return found && `Your list says not to email them (${found.header}: ${cellText(row[found.column])})`;
  };
}
