import { once } from 'node:events';
import { createServer } from 'node:net';

const OWN = 12;
/** Tests that run side by side must not choose the same one before they listen there. */
const first = 20_000 + (process.pid % 1000) * OWN;
let next = 0;

/**
 * A port that nobody uses right now, and that stays free until the test listens there: the system gives only
 * higher ones to connections and to servers that do not care.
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
