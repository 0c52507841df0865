// A thread of its own for what takes long. It reads the databases and writes to none of them, so the main
// thread never waits for it.

import { parentPort, workerData } from 'node:worker_threads';
import { openOutreach } from '../../outreach/outreach.ts';
import { type ActivityInput, type ExportDataset, messageOf } from '../../shared/shared.ts';
import { writeWhole } from '../../store/store.ts';
import { type CsvChoice, toCsv } from './csv.ts';
import type { ActivityFilters } from './reads.ts';
import { createSearch, type KnownAgent, type SentFrom } from './search.ts';
import type { SentEmail } from './sent.ts';
import { openActivityStore } from './store.ts';

export interface WorkerOptions {
  userDataDir: string;
  /** Address of a module whose `openSentEmails(userDataDir)` gives the e-mails that went out. */
  sentEmails?: string;
}

/** Few enough to be stored between two frames of the window. */
const BATCH = 50;
const PIECE_LENGTH = 2 ** 20;

const { userDataDir, sentEmails } = workerData as WorkerOptions;
const { getDb, rows, ...reads } = openActivityStore(userDataDir, { readOnly: true });
const search = createSearch(getDb, {
  messages: openOutreach(userDataDir, { readOnly: true }),
  emails: await openEmails(),
});
let found = search([]);

const answers = {
  listBareActions: reads.listBareActions,
  summary: reads.summary,
  count: reads.count,
  filterOptions: reads.filterOptions,
  oldestActionTs: reads.oldestActionTs,

  /** Looks for what is not on file; returns the first few actions. */
  search(known: KnownAgent[]): ActivityInput[] {
    found = search(known);
    return answers.more();
  },
  /** The next few actions; none when that was all. */
  more(): ActivityInput[] {
    const batch: ActivityInput[] = [];
    while (batch.length < BATCH) {
      const { value, done } = found.next();
      if (done) break;
      batch.push(value);
    }
    return batch;
  },

  /** Writes the file; returns the number of rows. */
  exportCsv(path: string, dataset: ExportDataset, filters: ActivityFilters, choice: CsvChoice): number {
    let count = 0;
    const counted = rows(dataset, filters).map((row) => {
      count++;
      return row;
    });
    writeWhole(path, inPieces(toCsv(dataset, counted, choice)));
    return count;
  },
};

export type Answers = typeof answers;

parentPort?.on('message', ({ name, args }) => {
  try {
    const answer = answers[name as keyof Answers] as (...args: unknown[]) => unknown;
    // For many small records, sending JSON is twice as fast as having the thread copy them.
    parentPort?.postMessage({ value: JSON.stringify(answer(...args)) });
  } catch (error) {
    parentPort?.postMessage({ error: messageOf(error) });
  }
});

/** Analytics goes on without e-mails that cannot be read. */
async function openEmails(): Promise<SentFrom<SentEmail> | undefined> {
  try {
    return sentEmails && (await import(sentEmails)).openSentEmails(userDataDir);
  } catch {
    return undefined;
  }
}

function* inPieces(lines: Iterable<string>): Generator<string> {
  let piece = '';
  for (const line of lines) {
    piece += line;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}
