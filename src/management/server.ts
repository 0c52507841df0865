// The server behind the API. It answers only who knows the token, which lies in a file that only the user can
// read, and is new at every start.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { rmSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import {
  type LoopbackAnswer,
  type LoopbackRequest,
  type LoopbackServer,
  serveLoopback,
} from '../platform/platform.ts';
import { messageOf } from '../shared/shared.ts';
import { writeWhole } from '../store/store.ts';
import { API_VERSION, type Input, type Route, RouteError } from './route.ts';
import { withoutCredentials } from './without-credentials.ts';

const LONGEST_BODY = 3 * 1024 * 1024;

export interface ServerOptions {
  appVersion: string;
  /** Tells other programs of the user where to ask, and the token. */
  file: string;
  routes: Route[];
  /** Something was changed through this path. */
  onChanged(path: string): void;
}

interface Running {
  token: string;
  port: number;
  server?: LoopbackServer;
}

export function createServer({ appVersion, file, routes, onChanged }: ServerOptions) {
  let running: Running | undefined;

  const refuse = (
    own: Running,
    { isLocal, headers }: { isLocal: boolean; headers: IncomingHttpHeaders },
  ): LoopbackAnswer | undefined => {
    if (!isLocal) return json({ ok: false, error: 'Loopback only' }, 403);
    const isKnown = own === running && knows(own.token, headers.authorization);
    return isKnown ? undefined : json({ ok: false, error: 'Unauthorized' }, 401);
  };

  async function answer(request: LoopbackRequest): Promise<LoopbackAnswer> {
    const { method, path, query } = request;
    try {
      for (const route of routes) {
        const match = route.method === method && route.pattern.exec(path);
        if (!match) continue;
        const given = await route.answer({
          body: readBody(request),
          segments: match.slice(1).map(decodeURIComponent),
          query: Object.fromEntries(query),
        });
        const isRefusal = 'ok' in given && given.ok === false;
        if (!isRefusal && method !== 'GET') onChanged(path);
        return json(given, isRefusal ? 400 : 200);
      }
      return json({ ok: false, error: `No route: ${method} ${path}` }, 404);
    } catch (error) {
      return json({ ok: false, error: messageOf(error) }, error instanceof RouteError ? error.status : 500);
    }
  }

  function stop(): void {
    rmSync(file, { force: true });
    void running?.server?.close();
    running = undefined;
  }

  return {
    /** 0 while nobody can ask. */
    port: () => running?.port ?? 0,
    stop,
    async start(): Promise<void> {
      if (running) return;
      const own: Running = { token: randomBytes(32).toString('hex'), port: 0 };
      running = own;
      try {
        own.server = await serveLoopback(answer, {
          longestBody: LONGEST_BODY,
          refuse: (caller) => refuse(own, caller),
        });
      } catch (error) {
        console.error(`[mcp-api] server error: ${messageOf(error)}`);
        throw error;
      }
      // The user may have switched it off meanwhile.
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

/** What only reads or removes goes on without a body that cannot be read. */
function readBody({ method, body, isTooLong }: LoopbackRequest): Input {
  const isNeeded = method !== 'GET' && method !== 'DELETE';
  if (isTooLong && isNeeded) throw new Error('Body too large');
  if (!body) return {};
  try {
    const value: unknown = JSON.parse(body);
    return value && typeof value === 'object' && !Array.isArray(value) ? (value as Input) : {};
  } catch {
    if (isNeeded) throw new Error('Invalid JSON body');
    return {};
  }
}

function json(answer: object, status = 200): LoopbackAnswer {
  return {
    status,
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(withoutCredentials(answer)),
  };
}
