// Shortens the logs of agents that last ran in a version without a limit for logs. Reading such a large file
// would block the main thread, so this is done once, in another thread.

import { renameSync, rmSync, statSync } from 'node:fs';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { type AgentState, logFailure } from '../shared/shared.ts';
import { fileStamp, readJson, writeJson } from './json-file.ts';
import { shortenLog } from './state-log.ts';

const LONG = 1024 * 1024;

interface Shortened {
  file: string;
  /** The file's stamp when it was read. */
  stamp: string;
}

const shortOf = (file: string) => `${file}.short`;

/** Resolves when all logs are short. Never rejects. */
export async function shortenOldLogs(stateFiles: string[]): Promise<void> {
  const long = stateFiles.filter((file) => (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > LONG);
  if (long.length === 0) return;
  const worker = new Worker(new URL(import.meta.url), { workerData: { shorten: long } });
  worker.unref();
  await new Promise<void>((resolve) => {
    worker.on('message', ({ file, stamp }: Shortened) => {
      // If the agent has worked in the meantime, the shortened file is out of date.
      if (fileStamp(file) === stamp) renameSync(shortOf(file), file);
      else rmSync(shortOf(file), { force: true });
    });
    worker.on('error', (error) => logFailure('old logs', error));
    worker.on('exit', () => resolve());
  });
}

if (!isMainThread && Array.isArray(workerData?.shorten)) {
  for (const file of workerData.shorten as string[]) {
    const stamp = fileStamp(file);
    const state = readJson<AgentState>(file);
    if (!Array.isArray(state?.log)) continue;
    const { length } = state.log;
    shortenLog(file, state);
    if (state.log.length === length) continue;
    writeJson(shortOf(file), state);
    parentPort?.postMessage({ file, stamp } satisfies Shortened);
  }
}
