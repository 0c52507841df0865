import { once } from 'node:events';
import { createServer } from 'node:net';

const [FIRST, BLOCK, BLOCKS] = [20_000, 12, 1000];
let block: Promise<number> | undefined;
let next = 0;

/**
 * An unused port that stays free until the test listens on it, which may be minutes later. The system itself
 * assigns only higher port numbers.
 */
export async function freePort(): Promise<number> {
  block ??= reserveBlock();
  const first = await block;
  for (;;) {
    const port = first + 1 + (next++ % (BLOCK - 1));
    const server = await listen(port);
    server?.close();
    if (server) return port;
  }
}

/**
 * The first port of a block that no other test uses. Tests that run in parallel would otherwise get the same
 * ports, and one application would use the browser of another. The block is ours as long as this process
 * listens on its first port.
 */
async function reserveBlock(): Promise<number> {
  for (let number = process.pid; ; number++) {
    const first = FIRST + (number % BLOCKS) * BLOCK;
    const server = await listen(first);
    server?.unref();
    if (server) return first;
  }
}

async function listen(port: number) {
  const server = createServer().listen(port, '127.0.0.1');
  return once(server, 'listening').then(
    () => server,
    () => null,
  );
}
