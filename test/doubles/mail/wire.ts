// The connection between a program and its server, which can break or go silent at any moment.

import { once } from 'node:events';
import { type AddressInfo, createConnection, createServer, type Socket } from 'node:net';

export interface Wire {
  /** In the order of the ports to which they lead. */
  ports: number[];
  /** Number of connections so far. */
  calls: number;
  /** Called after somebody has connected. */
  onCall(): void;
  /** Breaks all connections. */
  cut(): void;
  /** Stops all data without closing the connections, until `cut` is called. */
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
