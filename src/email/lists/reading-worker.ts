// The thread that reads chosen files. `reading.ts` starts one for each task.

import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../shared/shared.ts';
import { MAX_BYTES, type ParsedCsv, parseCsv } from './csv.ts';
import { decodeText } from './decode-text.ts';
import { extractDocs } from './documents.ts';
import { withHeader } from './without-header.ts';

const tasks = {
  extractDocs,
  async readList(path: string): Promise<ParsedCsv> {
    // Twice the limit for text, since UTF-16 takes up to twice the space.
    if ((await stat(path)).size > 2 * MAX_BYTES + 2) return refused('File is larger than 5 MB');
    const hasTabs = extname(path).toLowerCase() === '.tsv';
    const bytes = await readFile(path);
    if (WORKBOOKS.some((beginning) => bytes.toString('latin1', 0, 4) === beginning)) return refused(WORKBOOK);
    const list = withHeader(withoutEmptyColumns(parseCsv(decodeText(bytes), { hasTabs, skipsEmpty: true })));
    return list.headers.length > MAX_COLUMNS ? refused(`File has more than ${MAX_COLUMNS} columns`) : list;
  },
};

/** The first bytes of spreadsheet files, new and old ones, whatever their name is. */
const WORKBOOKS = ['PK\x03\x04', '\xd0\xcf\x11\xe0'];
const WORKBOOK =
  'This is a workbook. Open it in your spreadsheet program, save it as CSV, and choose that file.';

/** The user has to look at each column. A file with more is not a list of people. */
const MAX_COLUMNS = 500;

const refused = (msg: string): ParsedCsv => ({ headers: [], rows: [], errors: [{ line: 0, msg }] });

/** Spreadsheets also export columns that were emptied. */
function withoutEmptyColumns(list: ParsedCsv): ParsedCsv {
  const { headers, rows, errors } = list;
  const isUsed = headers.map((header, column) => header !== '' || rows.some((row) => row[column] !== ''));
  if (isUsed.every(Boolean)) return list;
  const used = (cells: string[]) => cells.filter((_, column) => isUsed[column]);
  return { headers: used(headers), rows: rows.map(used), errors };
}

export type ReadingTasks = typeof tasks;

export interface ReadingTask {
  name: keyof ReadingTasks;
  args: unknown[];
}

const { name, args } = workerData as ReadingTask;
try {
  const task = tasks[name] as (...args: unknown[]) => Promise<unknown>;
  parentPort?.postMessage({ value: await task(...args) });
} catch (error) {
  parentPort?.postMessage({ error: messageOf(error) });
}
