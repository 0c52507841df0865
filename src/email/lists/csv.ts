// Parses CSV files as spreadsheets and other programs write them.

import type { CsvError } from '../../shared/shared.ts';

export const MAX_BYTES = 5 * 1024 * 1024;
export const MAX_ROWS = 2000;

export interface ParsedCsv {
  headers: string[];
  /** Each row has as many cells as there are headers. */
  rows: string[][];
  /** Only warnings, if there are rows. */
  errors: CsvError[];
}

interface CsvRecord {
  /** Trimmed. */
  cells: string[];
  /** The line on which the record begins, counted from 1. */
  line: number;
  isUnterminated: boolean;
}

const SEPARATORS = [',', ';', '\t'] as const;

/**
 * `hasTabs`: the file's name says that it is separated by tabs. `skipsEmpty`: leaves out rows without any
 * text, which spreadsheets also write.
 */
export function parseCsv(input: unknown, { hasTabs = false, skipsEmpty = false } = {}): ParsedCsv {
  const failed = (msg: string): ParsedCsv => ({ headers: [], rows: [], errors: [{ line: 0, msg }] });
  if (typeof input !== 'string') return failed('Not a text file');
  if (Buffer.byteLength(input) > MAX_BYTES) return failed('File is larger than 5 MB');
  const { text, separator, line: start = 1 } = separated(input.replace(/^\uFEFF/, ''), hasTabs);

  const unterminated: CsvError[] = [];
  const errors: CsvError[] = [];
  const rows: string[][] = [];
  let headers: string[] | undefined;
  for (const { cells, line, isUnterminated } of readRecords(text, separator)) {
    if (isUnterminated) unterminated.push({ line, msg: 'Unterminated quoted field' });
    if (line < start || (skipsEmpty && !cells.some(Boolean))) continue;
    if (!headers) {
      headers = cells;
      continue;
    }
    if (rows.length === MAX_ROWS) {
      errors.push({ line, msg: `Too many rows — only the first ${MAX_ROWS} were kept` });
      break;
    }
    const width = headers.length;
    if (cells.length > width) {
      errors.push({ line, msg: `Row has ${cells.length} columns, expected ${width}` });
    }
    const missing = Math.max(width - cells.length, 0);
    rows.push(cells.length === width ? cells : [...cells.slice(0, width), ...Array(missing).fill('')]);
  }
  if (!headers)
    return unterminated.length > 0 ? { headers: [], rows, errors: unterminated } : failed('Empty file');
  return { headers, rows, errors: [...unterminated, ...errors] };
}

/**
 * Finds the separator. Spreadsheets use semicolons in countries that write numbers with a comma, and tabs for
 * copied cells; some name the separator in an extra first line. `line` is the line with the column names.
 */
function separated(text: string, hasTabs: boolean): { text: string; separator: string; line?: number } {
  const named = /^"?sep=([,;\t])"?(?:\r\n?|\n)/i.exec(text);
  if (named) return { text: text.slice(named[0].length), separator: named[1] };
  const byTabs = hasTabs && headerIn(text, ['\t']);
  const header = byTabs && byTabs.cells.length > 1 ? byTabs : headerIn(text, SEPARATORS);
  return { text, separator: header?.separator ?? SEPARATORS[0], line: header?.line };
}

interface Start extends CsvRecord {
  separator: string;
  filled: number;
}

const LOOKED_AT = 6;

/** The first record, or the first one after a title and remarks, which have only one cell. */
function headerIn(text: string, separators: readonly string[]): Start | undefined {
  const starts = separators.map((separator) =>
    readRecords(text, separator)
      .take(LOOKED_AT)
      .map((record) => ({ ...record, separator, filled: record.cells.filter(Boolean).length }))
      .toArray(),
  );
  const first = starts.flatMap((records) => records.slice(0, 1));
  const isTitled = first.every(({ filled }) => filled === 1);
  const isHeader = ({ filled, cells }: Start, at: number, records: Start[]) =>
    filled > 2 && !cells.join().includes('@') && records[at + 1]?.cells.length === cells.length;
  const below = starts.flatMap((records) => records.find(isHeader) ?? []);
  const wider = (one: Start, other: Start) => other.cells.length - one.cells.length;
  const [header] =
    isTitled && below.length > 0
      ? below.sort((one, other) => one.line - other.line || wider(one, other))
      : first.sort(wider);
  return header;
}

/** Skips blank lines, but not lines with nothing but separators. */
function* readRecords(text: string, separator: string): Generator<CsvRecord, undefined> {
  // Searching for the next special character is much faster than looking at each character, since cells are
  // long.
  const next = nextOf(text, separator);
  const nextLineFeed = nextOf(text, '\n');
  const nextReturn = nextOf(text, '\r');
  let at = 0;
  let line = 1;
  while (at < text.length) {
    const record: CsvRecord = { cells: [], line, isUnterminated: false };
    for (let isOver = false; !isOver; ) {
      let cell = '';
      if (text[at] === '"') {
        const quoted = readQuoted(text, at + 1);
        cell = quoted.cell;
        at = quoted.end;
        line += quoted.lines;
        record.isUnterminated = quoted.isUnterminated;
      }
      const end = Math.min(next(at), nextLineFeed(at), nextReturn(at));
      if (end > at) cell += text.slice(at, end);
      record.cells.push(cell.trim());
      at = end + 1;
      isOver = text[end] !== separator;
      if (isOver && text[end] === '\r' && text[at] === '\n') at++;
    }
    line++;
    if (record.cells.length > 1 || record.cells[0] !== '') yield record;
  }
}

/**
 * Returns a search for the next place of a character. `from` must never decrease between calls. Gives the
 * text's length when there is none.
 */
function nextOf(text: string, sign: string): (from: number) => number {
  let found = -1;
  return (from) => {
    if (found < from) {
      found = text.indexOf(sign, from);
      if (found < 0) found = text.length;
    }
    return found;
  };
}

/** Reads from after the opening quote to after the closing one. */
function readQuoted(text: string, start: number) {
  let cell = '';
  let from = start;
  for (;;) {
    const quote = text.indexOf('"', from);
    const end = quote < 0 ? text.length : quote;
    cell += text.slice(from, end);
    if (text[end + 1] !== '"') {
      return { cell, end: Math.min(end + 1, text.length), lines: lineFeeds(cell), isUnterminated: quote < 0 };
    }
    cell += '"';
    from = end + 2;
  }
}

function lineFeeds(text: string): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  return count;
}
