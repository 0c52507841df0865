// Finds the people in a list who want no e-mails. Shops, newsletter tools and customer databases export
// columns for that. Only whole headers and cells count: "SMS unsubscribed" is about something else. What
// headers in further languages mean is asked of the model (`column-question.ts`).

import { cellText } from './cell-text.ts';

/** Whether a cell of a certain column says that its person wants no e-mails. */
export type Refuses = (cell: string | undefined) => boolean;

/** The same for the text of a cell that is not empty; undefined if nobody here knows the word. */
type Reading = (text: string) => boolean | undefined;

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
const STAYS = /^(?:never|none|allow|subscribed|active)$/;
/** That somebody has agreed, or was never asked. */
const AGREES = new RegExp(
  `^${oneOf(`subscribed|never subscribed|non subscribed|not subscribed|active|allow(?:ed)?|granted|
  confirmed|accepted|agreed|given|opted in|(?:single|double) opt in|erteilt|bestatigt`)}$`,
);
/** That an address exists, or was guessed. */
const CHECKED = /^(?:(?:un)?verified|valid|guessed|unavailable|unknown)$/;
const TICK = /^[✓✔☑✅]/u;
const DATE = /^\d{1,4}[\d.:/, -]*(?:T[\d:.+-]+Z?)?$|^\d{1,2}\.? \p{L}{3,9}\.? \d{4}$/u;

const GONE = new RegExp(
  `^${oneOf(`unsubscribed?|opt(?:ed)? ?out|(?:hard )?bounced?|cleaned|complained|(?:spam )?complaint|suppressed|
  black ?listed|block ?listed|do not (?:contact|email|mail|allow)|no consent|revoked|withdrawn|
  denied|declined|refused|abgemeldet|ausgetragen|gesperrt|widerrufen`)}$`,
);

const isNo = (cell: string) => NO.has(plain(cell));
const isYes = (cell: string) => YES.has(plain(cell)) || TICK.test(cell);
const isGone = (cell: string) => GONE.test(plain(cell));

export const isYesOrNo = (cell: string): boolean => isYes(cell) || isNo(cell);

interface Rule {
  reads: Reading;
  /**
   * Whether a word refuses that neither this file nor the model knows. A person who is left out by mistake is
   * named in the import, and the user can still write to them; a wrong e-mail is out.
   */
  isUnknownRefused: boolean;
}

/** For columns about leaving: "yes", "x" and a date say that somebody has left. */
const LEAVING: Rule = {
  reads(text) {
    if (isNo(text) || STAYS.test(plain(text))) return false;
    return isYes(text) || isGone(text) || DATE.test(text) || undefined;
  },
  isUnknownRefused: true,
};

/** For columns about agreeing: "yes" and a date say that somebody wants e-mails. */
const AGREEING: Rule = {
  reads(text) {
    if (isNo(text) || isGone(text)) return true;
    return isYes(text) || AGREES.test(plain(text)) || DATE.test(text) ? false : undefined;
  },
  isUnknownRefused: true,
};

/** For columns that also say other things about an address. */
const STATUS: Rule = {
  reads(text) {
    if (isGone(text)) return true;
    return AGREES.test(plain(text)) || CHECKED.test(plain(text)) ? false : undefined;
  },
  isUnknownRefused: false,
};

const COLUMNS: { called: RegExp; rule: Rule }[] = [
  {
    called: header(`unsub|unsubscribed?|opt(?:ed)? ?outs?|clean time|black ?listed|block ?listed|
      (?:do not|don t) (?:contact|(?:allow )?(?:bulk )?emails?)|nicht kontaktieren|keine (?:werbung|emails?)|
      abgemeldet|abmeldung|abmeldedatum|werbesperre|kontaktsperre|werbewiderspruch`),
    rule: LEAVING,
  },
  {
    called: header(`accepts (?:email )?marketing|opt(?:ed)? ?in|consent|(?:email|marketing) permission|
      (?:consent|permission|opt(?:ed)? ?in) ?status|
      (?:werbe|marketing|newsletter)? ?(?:einwilligung|einverstandnis)|werbeerlaubnis`),
    rule: AGREEING,
  },
  {
    called: header('(?:emails?|marketing|newsletter|subscriber|subscription) ?status'),
    rule: STATUS,
  },
];

const ruleUnder = (header: string) => COLUMNS.find(({ called }) => called.test(plain(header)))?.rule;

/** These tell who has ordered a newsletter. "No" is a refusal there only if the user says so. */
const ORDERED = header('subscribed|subscribers?|newsletters?|abonniert');

/** Whether a column says who wants e-mails, and nothing else about people. */
export const isAboutConsent = (header: string): boolean => ruleUnder(header) !== undefined;

/** Whether a cell of a column about consent holds a word that only the model may know. */
export function isUnknownWord(header: string, cell: string | undefined): boolean {
  const text = cellText(cell);
  return text !== '' && ruleUnder(header)?.reads(text) === undefined;
}

/** Who wants no e-mails according to a row, and which column says so. */
export interface Refusal {
  header: string;
  /** The sentence that the user reads. */
  reason: string;
  /** Nobody knows what the column says. So the user decides. */
  isUnclear?: true;
}

export interface ConsentColumns {
  /** The columns that say who wants no e-mails. */
  noEmails: number[];
  /** Columns in which "no" refuses, as the user says. */
  wantsEmails?: number[];
}

/** What the model said about columns: who refuses there, and in which ones it could not tell. */
export interface ToldRefusals {
  refusals: ReadonlyMap<number, Refuses>;
  unclear: readonly number[];
}

/** Returns a function that looks for a refusal in a row. */
export function refusalsIn(
  headers: string[],
  { noEmails, wantsEmails = [] }: ConsentColumns,
  told?: ToldRefusals,
): (row: string[]) => Refusal | undefined {
  const ruleFor = (column: number): Rule | undefined => {
    if (wantsEmails.includes(column)) return AGREEING;
    const header = headers[column] ?? '';
    const isTold = told?.refusals.has(column);
    return ruleUnder(header) ?? (isTold ? undefined : ORDERED.test(plain(header)) ? AGREEING : LEAVING);
  };
  const rules = [...noEmails, ...wantsEmails].map((column) => ({ column, rule: ruleFor(column) }));
  const refuses = ({ column, rule }: (typeof rules)[number], row: string[]): boolean => {
    const text = cellText(row[column]);
    if (!text) return false;
    return rule?.reads(text) ?? told?.refusals.get(column)?.(row[column]) ?? rule?.isUnknownRefused ?? false;
  };
  return (row) => {
    const said = (column: number) => `${headers[column] ?? ''}: ${cellText(row[column])}`;
    const found = rules.find((one) => refuses(one, row));
    if (found) {
      const { column } = found;
      return { header: headers[column] ?? '', reason: `Your list says not to email them (${said(column)})` };
    }
    const doubtful = told?.unclear.find((column) => cellText(row[column]));
    return doubtful === undefined
      ? undefined
      : { header: headers[doubtful] ?? '', reason: doubt(said(doubtful)), isUnclear: true };
  };
}

const doubt = (said: string) =>
  `Does “${said}” mean that they want no emails? Your AI model could not tell. If it does not, press Retry, or import the list again to answer for everybody`;
