// Finds the people in a list who want no e-mails. Shops, newsletter tools and customer databases export
// columns for that. Only whole headers and cells count: "SMS unsubscribed" is about something else. What
// headers in further languages mean is asked of the model (`column-question.ts`).

import { cellText } from './cell-text.ts';

/** Whether a cell of a certain column says that its person wants no e-mails. */
export type Refuses = (cell: string | undefined) => boolean;

const oneOf = (phrases: string) => `(?:${phrases.split(/\s*\|\s*/).join('|')})`;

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

const BEFORE = oneOf('has|is|person|contact|customer|emails?|marketing|newsletter|gdpr|dsgvo');
const AFTER =
  oneOf(`emails?|marketing|newsletters?|information|communications?|werbung|all|any|one|from|of|to|for|
  at|on|am|zur|date|time`);
const header = (names: string) => new RegExp(`^(?:${BEFORE} )*${oneOf(names)}(?: ${AFTER})*$`);

const words = (list: string) => new Set(list.split(/\s+/).map(plain));

/** "Yes" and "no", with the TRUE and FALSE of spreadsheets in these languages. */
const YES =
  words(`yes y true x 1 ja j wahr oui o vrai sí s verdadero sì vero sim verdadeiro waar tak t prawda ano
  pravda áno igen i igaz evet doğru da adevărat да истина так істина sann sandt sant kyllä tosi ναι αληθής はい 是 예 네
  نعم כן`);
const NO =
  words(`no n false 0 nein falsch non faux falso não nee onwaar nie fałsz ne nepravda nem hamis hayır yanlış
  nu fals нет ложь ні хибність nej nei falskt falsk usant usann ei epätosi όχι ψευδής いいえ 否 아니요 아니오 لا לא`);
/** That somebody has not left. */
const STAYS = /^(?:never|none|allow|subscribed)$/;

const GONE = new RegExp(
  `^${oneOf(`unsubscribed?|opt(?:ed)? ?out|(?:hard )?bounced?|cleaned|complained|(?:spam )?complaint|suppressed|
  black ?listed|block ?listed|do not (?:contact|email|mail|allow)|no consent|revoked|withdrawn|
  denied|declined|refused|abgemeldet|ausgetragen|gesperrt|widerrufen`)}$`,
);

const isNo = (cell: string) => NO.has(plain(cell));

export const isYesOrNo = (cell: string): boolean => YES.has(plain(cell)) || isNo(cell);

/**
 * For columns about leaving: "yes", "x", a date and a remark all say that somebody has left. So does a word
 * that is not known: a person who is left out by mistake is named in the import, a wrong e-mail is not.
 */
export const refusesUnlessNo: Refuses = (cell) => {
  const text = cellText(cell);
  return text !== '' && !isNo(text) && !STAYS.test(plain(text));
};

const COLUMNS: { called: RegExp; refuses: Refuses }[] = [
  {
    called: header(`unsub|unsubscribed?|opt(?:ed)? ?outs?|clean time|black ?listed|block ?listed|
      (?:do not|don t) (?:contact|(?:allow )?(?:bulk )?emails?)|nicht kontaktieren|keine (?:werbung|emails?)|
      abgemeldet|abmeldung|abmeldedatum|werbesperre|kontaktsperre|werbewiderspruch`),
    refuses: refusesUnlessNo,
  },
  {
    called: header(`accepts (?:email )?marketing|opt(?:ed)? ?in|consent|(?:email|marketing) permission|
      (?:consent|permission|opt(?:ed)? ?in) ?status|
      (?:werbe|marketing|newsletter)? ?(?:einwilligung|einverstandnis)|werbeerlaubnis`),
    refuses: (cell) => isNo(cellText(cell)) || GONE.test(plain(cellText(cell))),
  },
  {
    called: header('(?:emails?|marketing|newsletter|subscriber|subscription) ?status'),
    refuses: (cell) => GONE.test(plain(cellText(cell))),
  },
];

const refusesUnder = (header: string) => COLUMNS.find(({ called }) => called.test(plain(header)))?.refuses;

/** Whether a column says who wants e-mails, and nothing else about people. */
export const isAboutConsent = (header: string): boolean => refusesUnder(header) !== undefined;

/** Who wants no e-mails according to a row, and which column says so. */
export interface Refusal {
  header: string;
  /** The sentence that the user reads. */
  reason: string;
}

/**
 * Returns a function that looks for a refusal in a row. `columns` are those that say who wants no e-mails;
 * `told` is what the model said about their cells.
 */
export function refusalsIn(
  headers: string[],
  columns: number[],
  told: ReadonlyMap<number, Refuses> = new Map(),
): (row: string[]) => Refusal | undefined {
  const rules = columns.map((column) => {
    const header = headers[column] ?? '';
    return { column, header, refuses: told.get(column) ?? refusesUnder(header) ?? refusesUnlessNo };
  });
  return (row) => {
    const found = rules.find(({ column, refuses }) => refuses(row[column]));
    if (!found) return undefined;
    const { header, column } = found;
    return { header, reason: `Your list says not to email them (${header}: ${cellText(row[column])})` };
  };
}
