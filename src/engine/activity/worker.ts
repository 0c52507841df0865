// A separate thread for slow reads. It never writes to the databases, so the main thread never waits for a
// lock.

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
  /** The path of a module whose `openSentEmails(userDataDir)` reads the sent e-mails. */
  sentEmails?: string;
}

/** Few enough for the main thread to store them without a visible delay. */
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

  /** Searches for missing actions, and returns the first ones. */
  search(known: KnownAgent[]): ActivityInput[] {
    found = search(known);
    return answers.more();
  },
  /** The next actions; an empty list at the end. */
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
    // For many small objects, sending JSON is twice as fast as letting the thread copy them.
    parentPort?.postMessage({ value: JSON.stringify(answer(...args)) });
  } catch (error) {
    parentPort?.postMessage({ error: messageOf(error) });
  }
});

/** If the e-mails cannot be read, Analytics works without them. */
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
