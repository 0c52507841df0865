// The server of the API. It only answers programs that know the token. The token is new at every start, and
// stored in a file that only the user can read.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { rmSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import { type LoopbackAnswer, type LoopbackServer, serveLoopback } from '../platform/platform.ts';
import { messageOf } from '../shared/shared.ts';
import { writeWhole } from '../store/store.ts';
import { answerer, json } from './answerer.ts';
import { API_VERSION, type Route } from './route.ts';

const LONGEST_BODY = 3 * 1024 * 1024;

export interface ServerOptions {
  appVersion: string;
  /** A file with the address and the token for the user's other programs. */
  file: string;
  routes: Route[];
  /** Called with the path of each request that has changed something. */
  onChanged(path: string): void;
}

interface Running {
  token: string;
  port: number;
  server?: LoopbackServer;
}

export function createServer({ appVersion, file, routes, onChanged }: ServerOptions) {
  let running: Running | undefined;
  const answer = answerer(routes, onChanged);

  const refuse = (
    own: Running,
    { isLocal, headers }: { isLocal: boolean; headers: IncomingHttpHeaders },
  ): LoopbackAnswer | undefined => {
    if (!isLocal) return json({ ok: false, error: 'Loopback only' }, 403);
    const isKnown = own === running && knows(own.token, headers.authorization);
    return isKnown ? undefined : json({ ok: false, error: 'Unauthorized' }, 401);
  };

  function stop(): void {
    rmSync(file, { force: true });
    void running?.server?.close();
    running = undefined;
  }

  return {
    /** 0 while the server is not running. */
    port: () => running?.port ?? 0,
    stop,
    async start(): Promise<void> {
      if (running) return;
      const own: Running = { token: randomBytes(32).toString('hex'), port: 0 };
      running = own;
      own.server = await serveLoopback(answer, {
        longestBody: LONGEST_BODY,
        refuse: (caller) => refuse(own, caller),
        onError: (error) => console.error(`[mcp-api] server error: ${error.message}`),
      });
      // The user may have switched off the API in the meantime.
      if (own !== running) return void own.server.close();
      own.port = Number(new URL(own.server.url).port);
      try {
        const found = {
          apiVersion: API_VERSION,
          appVersion,
          port: own.port,
          token: own.token,
          pid: process.pid,
          startedAt: new Date().toISOString(),
        };
        writeWhole(file, JSON.stringify(found, null, 2));
      } catch (error) {
        console.error(`[mcp-api] could not write mcp.json: ${messageOf(error)}`);
      }
      console.log(`[mcp-api] listening on 127.0.0.1:${own.port}`);
    },
  };
}

function knows(token: string, authorization = ''): boolean {
  const [wanted, given] = [`Bearer ${token}`, authorization].map((text) => Buffer.from(text));
  return wanted.length === given.length && timingSafeEqual(wanted, given);
}
