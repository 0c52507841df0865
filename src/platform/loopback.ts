// An HTTP server for this computer only. Every web page can knock at its port, so it answers nobody who
// calls it by another name than a loopback address, and no answer may be read by a page of another origin.

import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface LoopbackRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface LoopbackAnswer {
  /** 200 when absent. */
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

export interface LoopbackServer {
  /** Without a slash at the end. */
  url: string;
  /** Takes no more requests; answers under way are finished. */
  close(): Promise<void>;
}

const LONGEST_BODY = 32 * 1024 * 1024;

/** Listens on a free port. Does not keep the program running. */
export async function serveLoopback(
  answer: (request: LoopbackRequest) => LoopbackAnswer | Promise<LoopbackAnswer>,
): Promise<LoopbackServer> {
  const server = createServer(async (incoming, response) => {
    try {
      send(response, await admit(incoming, answer));
    } catch (error) {
      send(response, { status: 500, body: (error as Error).message });
    }
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () => new Promise((resolve) => server.close(() => resolve())),
  };
}

export function isLoopback(hostname: string): boolean {
  return /^(localhost|127(\.\d{1,3}){3}|\[::1\])$/i.test(hostname);
}

async function admit(
  incoming: IncomingMessage,
  answer: (request: LoopbackRequest) => LoopbackAnswer | Promise<LoopbackAnswer>,
): Promise<LoopbackAnswer> {
  const called = URL.parse(`http://${incoming.headers.host}`);
  if (!called || !isLoopback(called.hostname)) return { status: 403 };
  const url = URL.parse(incoming.url ?? '', called);
  if (!url) return { status: 400 };
  const body = await readBody(incoming);
  if (body === null) return { status: 413 };
  return answer({
    method: incoming.method ?? 'GET',
    path: url.pathname,
    query: url.searchParams,
    headers: incoming.headers,
    body,
  });
}

/** Null when it is too long; it is read to its end all the same, or the sender would not hear the answer. */
async function readBody(incoming: IncomingMessage): Promise<string | null> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of incoming) {
    length += chunk.length;
    if (length <= LONGEST_BODY) chunks.push(chunk);
  }
  return length <= LONGEST_BODY ? Buffer.concat(chunks).toString() : null;
}

function send(response: ServerResponse, { status = 200, headers, body = '' }: LoopbackAnswer): void {
  response.writeHead(status, {
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
    ...headers,
  });
  response.end(body);
}
