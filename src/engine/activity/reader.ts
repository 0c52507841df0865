// Sends questions to the reading thread. The thread starts with the first question, and again after a crash.
// While idle, it does not prevent the application from ending.

import { Worker } from 'node:worker_threads';
import type { Answers, WorkerOptions } from './worker.ts';

export interface Reader {
  ask<Name extends keyof Answers>(
    name: Name,
    ...args: Parameters<Answers[Name]>
  ): Promise<ReturnType<Answers[Name]>>;
  close(): void;
}

export function createReader(options: WorkerOptions): Reader {
  let thread: ReturnType<typeof start> | undefined;
  return {
    ask(name, ...args) {
      if (!thread?.isAlive()) thread = start(options);
      return thread.ask(name, args) as ReturnType<Reader['ask']> as Promise<never>;
    },
    close() {
      thread?.end();
      thread = undefined;
    },
  };
}

function start(options: WorkerOptions) {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: options });
  const waiting: PromiseWithResolvers<unknown>[] = [];
  let alive = true;

  const ended = (reason: Error) => {
    alive = false;
    for (const { reject } of waiting.splice(0)) reject(reason);
  };
  worker.on('error', ended);
  worker.on('exit', () => ended(new Error('The activity log could not be read.')));
  // Answers come in the order of the questions.
  worker.on('message', ({ value, error }) => {
    const question = waiting.shift();
    if (waiting.length === 0) worker.unref();
    if (error === undefined) question?.resolve(value && JSON.parse(value));
    else question?.reject(new Error(error));
  });

  return {
    isAlive: () => alive,
    ask(name: string, args: unknown[]): Promise<unknown> {
      const question = Promise.withResolvers<unknown>();
      waiting.push(question);
      worker.ref();
      worker.postMessage({ name, args });
      return question.promise;
    },
    end: () => void worker.terminate(),
  };
}
