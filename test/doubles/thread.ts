// Runs functions that read texts of strangers in a thread of their own. There are texts for which a careless
// regular expression needs hours, and nothing else can end it: in the test's own thread, the test's time limit
// would only count afterwards.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { afterAll, onTestFinished } from 'vitest';

/** For tests that use `inThread`. Reading takes a second at most, even where a careless expression takes hours. */
export const ENDS = { timeout: 60_000 };

const SOURCE = `
  const { parentPort, workerData } = require('node:worker_threads');
  const loaded = import(workerData.file);
  parentPort.on('message', async (args) => parentPort.postMessage(await (await loaded)[workerData.name](...args)));`;

/**
 * The function with this name in a file of ours, for all tests of a file. When a test ends before the function
 * does, so does the thread.
 */
export function inThread<Args extends unknown[], Result>(
  file: URL,
  { name }: (...args: Args) => Result,
): (...args: Args) => Promise<Awaited<Result>> {
  let thread: Worker | undefined;
  const end = async () => {
    await thread?.terminate();
    thread = undefined;
  };
  afterAll(end);
  return async (...args) => {
    thread ??= new Worker(SOURCE, { eval: true, workerData: { file: file.href, name } });
    let isDone = false;
    onTestFinished(() => (isDone ? undefined : end()));
    thread.postMessage(args);
    const [result] = await once(thread, 'message');
    isDone = true;
    return result;
  };
}
