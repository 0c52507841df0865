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
  /** The body was too long, and is missing here. */
  isTooLong: boolean;
}

export interface LoopbackOptions {
  longestBody?: number;
  /** Asked before anything else in a request is read; a caller that may not come in gets this answer. */
  refuse?(caller: { isLocal: boolean; headers: IncomingHttpHeaders }): LoopbackAnswer | undefined;
  /** The server does not listen, or could not take a connection. */
  onError?(error: Error): void;
}

export interface LoopbackAnswer {
  /** Status of the answer; 200 when absent. */
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

export interface LoopbackServer {
  /** Address of the server, without a slash at the end. */
  url: string;
  /** Takes no more requests; answers under way are finished. */
  close(): Promise<void>;
}

const LONGEST_BODY = 32 * 1024 * 1024;
const refuseStrangers: Required<LoopbackOptions>['refuse'] = ({ isLocal }) =>
  isLocal ? undefined : { status: 403 };

type Answer = (request: LoopbackRequest) => LoopbackAnswer | Promise<LoopbackAnswer>;

/** Listens on a free port. Does not keep the program running. */
export async function serveLoopback(answer: Answer, options: LoopbackOptions = {}): Promise<LoopbackServer> {
  const server = createServer(async (incoming, response) => {
    try {
      send(response, await admit(incoming, answer, options));
    } catch (error) {
      send(response, { status: 500, body: (error as Error).message });
    }
  });
  await new Promise<void>((resolve, reject) => {
    // Errors also come later, when the program has too many files open: they must not end it.
    server.on('error', (error) => {
      options.onError?.(error);
      reject(error);
    });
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
  answer: Answer,
  { longestBody = LONGEST_BODY, refuse = refuseStrangers }: LoopbackOptions,
): Promise<LoopbackAnswer> {
  const { headers, method = 'GET', url = '' } = incoming;
  const called = URL.parse(`http://${headers.host}`);
  const isLocal = called !== null && isLoopback(called.hostname);
  const refusal = refuse({ isLocal, headers });
  if (refusal) return refusal;
  const body = await readBody(incoming, longestBody);
  const end = url.indexOf('?');
  return answer({
    method,
    path: end < 0 ? url : url.slice(0, end),
    query: new URLSearchParams(end < 0 ? '' : url.slice(end)),
    headers,
    body: body ?? '',
    isTooLong: body === null,
  });
}

/** Null when the body is too long. It is still read to its end, or the sender would not get the answer. */
async function readBody(incoming: IncomingMessage, longest: number): Promise<string | null> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of incoming) {
    length += chunk.length;
    if (length <= longest) chunks.push(chunk);
  }
  return length <= longest ? Buffer.concat(chunks).toString() : null;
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
