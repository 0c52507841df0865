// The thread in which picked files are read; `reading.ts` starts one for each task.

import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../shared/shared.ts';
import { MAX_BYTES, type ParsedCsv, parseCsv } from './csv.ts';
import { decodeText } from './decode-text.ts';
import { extractDocs } from './documents.ts';

const tasks = {
  extractDocs,
  async readList(path: string): Promise<ParsedCsv> {
    // In UTF-16 a text takes up to twice the room.
    if ((await stat(path)).size > 2 * MAX_BYTES + 2) {
      return { headers: [], rows: [], errors: [{ line: 0, msg: 'File is larger than 5 MB' }] };
    }
    const hasTabs = extname(path).toLowerCase() === '.tsv';
    return parseCsv(decodeText(await readFile(path)), { hasTabs, skipsEmpty: true });
  },
};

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
