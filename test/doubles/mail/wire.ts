// The line between a sender and the mail server, which can break or fall silent at any moment.

import { once } from 'node:events';
import { type AddressInfo, createConnection, createServer, type Socket } from 'node:net';

export interface Wire {
  /** In the order of the ports that they lead to. */
  ports: number[];
  /** How often somebody connected. */
  calls: number;
  /** Happens as soon as somebody has connected. */
  onCall(): void;
  /** Breaks every connection. */
  cut(): void;
  /** Nothing comes through any more, and nobody is told, until `cut`. */
  hush(): void;
  close(): Promise<void>;
}

export async function openWire(targets: number[]): Promise<Wire> {
  const pairs = new Set<Socket[]>();
  const servers = targets.map((target) =>
    createServer((near) => {
      wire.calls++;
      const far = createConnection(target, '127.0.0.1');
      const pair = [near, far];
      pairs.add(pair);
      for (const [from, to] of [pair, [far, near]]) {
        from.pipe(to);
        from
          .on('error', () => {})
          .on('close', () => {
            to.destroy();
            pairs.delete(pair);
          });
      }
      wire.onCall();
    }).listen(0, '127.0.0.1'),
  );
  for (const server of servers) if (!server.listening) await once(server, 'listening');
  const wire: Wire = {
    ports: servers.map((server) => (server.address() as AddressInfo).port),
    calls: 0,
    onCall() {},
    cut() {
      for (const pair of pairs) for (const socket of pair) socket.resetAndDestroy();
    },
    hush() {
      for (const pair of pairs) for (const socket of pair) socket.unpipe().pause();
    },
    async close() {
      wire.cut();
      await Promise.all(servers.map((server) => new Promise((done) => server.close(done))));
    },
  };
  return wire;
}
