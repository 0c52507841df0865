// Asks the model about columns whose headers are not known, since lists come in every language: what such a
// column holds and, above all, whether it says who wants no e-mails.

import {
  type ChatMessage,
  type LlmCallConfig,
  type LlmChat,
  material,
  oneLine,
  readJsonObject,
  UNREADABLE_MODEL,
} from '../../generation/generation.ts';
import { type ColumnMapping, isRecord, textIn } from '../../shared/shared.ts';
import { inChunks } from '../../store/store.ts';
import { cellText } from './cell-text.ts';
import type { ParsedCsv } from './csv.ts';
import { isAboutConsent, isUnknownWord, type Refuses, type ToldRefusals } from './refusals.ts';

export type Rows = Pick<ParsedCsv, 'headers' | 'rows'>;

/** The model's words for what a column holds. */
const FIELDS = {
  company: 'company',
  person: 'contactName',
  'first name': 'firstName',
  'last name': 'lastName',
  job: 'title',
  place: 'location',
  notes: 'signals',
} as const;
export type ToldField = (typeof FIELDS)[keyof typeof FIELDS];

/** What the model said, by the position of the column. */
export interface ToldColumns extends ToldRefusals {
  fields: ReadonlyMap<number, ToldField>;
}

export interface Model {
  chat: LlmChat;
  config: LlmCallConfig;
}

const SYSTEM = [
  'You are told the columns of a list of people or companies to whom the user wants to send e-mails: the header of each column, and what stands in its cells. They may be in any language. Say what each column holds.',
  'What matters most: some columns tell who wants no e-mails. They mark people who unsubscribed, opted out, objected, complained, are blocked or must not be contacted, or they say who agreed to e-mails and who did not. For such a column, copy each of its cells into one of two lists: {"noEmails": [<cells of people who must get no e-mails>], "emailsAllowed": [<its other cells>]}',
  'For every other column, answer with one of these words: "company" (the name of a company, shop, office or restaurant), "person" (a whole name), "first name", "last name", "job", "place" (a town, region or country), "notes" (remarks, interests, a trade: whatever helps to write to somebody personally), "other".',
  'A column that only tells who has ordered a newsletter is "other": nobody there has refused anything. So is one about telephone, text messages or post alone.',
  'Reply ONLY with JSON, no markdown, with an answer for every column, by its number. An example:',
  '1. "Stadt": "kiel", "bonn"',
  '2. "Abgemeldet": "ja", "nein"',
  '3. "Darf E-Mails bekommen": "ja", "nein"',
  '4. "Werbung widersprochen am": (dates)',
  '5. "Telefon": (numbers)',
  'Answer: {"1": "place", "2": {"noEmails": ["ja"], "emailsAllowed": ["nein"]}, "3": {"noEmails": ["nein"], "emailsAllowed": ["ja"]}, "4": {"noEmails": ["(dates)"], "emailsAllowed": []}, "5": "other"}',
];

/** Cells that are not shown to the model, because they are many or personal. */
const NUMBERS = '(numbers)';
const DATES = '(dates)';
const TEXTS = '(texts)';
const UNSHOWN = [NUMBERS, DATES, TEXTS];
const DATE =
  /^\d{1,4}[-./年] ?\d{1,2}[-./月] ?\d{1,4}(?![-./]?\d)|^(?:19|20)\d\d(?:0\d|1[0-2])[0-3]\d$|^\d{1,2}\.? \p{L}{3,9}\.? \d{4}$/u;
const LONGEST_CELL = 40;
const MAX_CELLS = 12;

const AT_ONCE = 30;
const TRIES = 2;
const OPTIONS = { maxTokens: 2_000 };

interface Described {
  column: number;
  header: string;
  /** The different cells, as the model is told them. */
  cells: string[];
  /** Telephone numbers, streets, jobs: the column says something else about each person, so it marks nobody. */
  isVaried: boolean;
}

/** The columns that hold something, but nobody knows what. */
export function unknownColumns({ headers, rows }: Rows, mapping: ColumnMapping): number[] {
  const known = new Set<unknown>(Object.values(mapping).flat());
  return [...headers.keys()].filter((column) => {
    const header = headers[column];
    return isAboutConsent(header)
      ? known.has(column) && rows.some((row) => isUnknownWord(header, row[column]))
      : !known.has(column) && rows.some((row) => row[column] && cellText(row[column]));
  });
}

/** Throws when the model does not answer, or nothing that can be read. */
export async function askAboutColumns(
  file: Rows,
  columns: number[],
  { chat, config }: Model,
): Promise<ToldColumns> {
  const fields = new Map<number, ToldField>();
  const refusals = new Map<number, Refuses>();
  let open: Described[] = [];
  let hasAnswered = columns.length === 0;
  await inChunks(columns, (column) => open.push(described(file, column)));
  for (let tries = 0; tries < TRIES && open.length > 0; tries++) {
    const asked = open;
    open = [];
    for (let at = 0; at < asked.length; at += AT_ONCE) {
      const batch = asked.slice(at, at + AT_ONCE);
      const answers = readJsonObject(await chat(questionAbout(batch, file), config, OPTIONS));
      hasAnswered ||= answers !== null;
      for (const [index, one] of batch.entries()) {
        const { column, header } = one;
        // Some models answer by the headers.
        const answer = answers?.[index + 1] ?? answers?.[header];
        const word = textIn(answer).toLowerCase();
        const refusing = isRecord(answer) ? refusingCells(answer, one) : undefined;
        if (refusing && (refusing.length > 0 || isAboutConsent(file.headers[column])))
          refusals.set(column, (cell) => refusing.includes(asTold(cell, one)));
        else if (word in FIELDS) fields.set(column, FIELDS[word as keyof typeof FIELDS]);
        // A column that is about e-mails needs its cells sorted, and not just a word.
        else if (!refusing && (!word || isAboutConsent(word))) open.push(one);
      }
    }
  }
  if (!hasAnswered) throw new Error(UNREADABLE_MODEL);
  // Under a header that is known, what the model does not know is decided without it.
  const unclear = open.filter(({ column, isVaried }) => !isVaried && !isAboutConsent(file.headers[column]));
  return { fields, refusals, unclear: unclear.map(({ column }) => column) };
}

/** The other headers show which language it is, and what kind of list. */
function questionAbout(columns: Described[], { headers }: Rows): ChatMessage[] {
  const all = headers.slice(0, AT_ONCE).map(headerFor).join(', ');
  const lines = columns.map(({ header, cells }, index) => `${index + 1}. "${header}": ${cells.join(', ')}`);
  const list = `All headers: ${all}\n\nThe columns in question:\n${lines.join('\n')}`;
  return [
    { role: 'system', content: SYSTEM.join('\n') },
    { role: 'user', content: `${material(list)}\n\nWhat does each of these ${columns.length} columns hold?` },
  ];
}

const headerFor = (header: string) => oneLine(header).slice(0, LONGEST_CELL);

function described({ headers, rows }: Rows, column: number): Described {
  const counts = new Map<string, number>();
  for (const row of rows) {
    const cell = toldCell(row[column]);
    if (cell) counts.set(cell, (counts.get(cell) ?? 0) + 1);
  }
  const all = [...counts.keys()].sort((one, other) => (counts.get(other) ?? 0) - (counts.get(one) ?? 0));
  const words = all.filter((cell) => !UNSHOWN.includes(cell));
  // Names, streets and the like differ from row to row. They are nobody's business.
  const shown =
    words.length > MAX_CELLS
      ? words.filter((word) => (counts.get(word) ?? 0) > 1).slice(0, MAX_CELLS)
      : words;
  const others = UNSHOWN.filter(
    (kind) => counts.has(kind) || (kind === TEXTS && shown.length < words.length),
  );
  const filled = [...counts.values()].reduce((sum, count) => sum + count, 0);
  const areMostly = (kind: string) => (counts.get(kind) ?? 0) * 2 > filled;
  return {
    column,
    header: headerFor(headers[column]),
    cells: [...shown, ...others],
    isVaried:
      words.length > MAX_CELLS || areMostly(NUMBERS) || (areMostly(TEXTS) && filled * 2 > rows.length),
  };
}

/** How the model is told a cell: in quotes, or only of which kind it is. Empty for an empty cell. */
function toldCell(cell: string | undefined): string {
  const text = oneLine(cellText(cell)).toLowerCase();
  if (!text) return '';
  if (text.length > LONGEST_CELL) return TEXTS;
  if (DATE.test(text)) return DATES;
  if (/\d.*\d.*\d/.test(text)) return /\p{L}/u.test(text) ? TEXTS : NUMBERS;
  return `"${text}"`;
}

const asTold = (cell: string | undefined, { cells }: Described): string => {
  const told = toldCell(cell);
  return !told || cells.includes(told) ? told : TEXTS;
};

const bare = (cell: unknown) =>
  String(cell)
    .toLowerCase()
    .replace(/^["'“”(\s]+|["'“”)\s]+$/g, '');

/**
 * The cells that stand for people who want no e-mails. Only what the model has really copied counts, and a cell
 * that it left out is one of them, too. Undefined when it copied none.
 */
function refusingCells(answer: Record<string, unknown>, { cells }: Described): string[] | undefined {
  const copied = (list: unknown) => {
    const copies = [list].flat().map(bare);
    return cells.filter((cell) => copies.includes(bare(cell)));
  };
  const [refused, allowed] = [copied(answer.noEmails), copied(answer.emailsAllowed)];
  if (refused.length + allowed.length === 0) return undefined;
  return cells.filter((cell) => refused.includes(cell) || !allowed.includes(cell));
}
