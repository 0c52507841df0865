import { once } from 'node:events';
import { createServer } from 'node:net';

const OWN = 12;
/** Tests that run in parallel must not choose the same port before they listen on it. */
const first = 20_000 + (process.pid % 1000) * OWN;
let next = 0;

/**
 * An unused port that stays free until the test listens on it. The system itself assigns only higher port
 * numbers.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = first + (next++ % OWN);
    const server = createServer().listen(port, '127.0.0.1');
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    );
    server.close();
    if (isFree) return port;
  }
}
