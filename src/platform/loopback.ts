// An HTTP server for this computer only. Since every web page can send requests to its port, it only accepts
// requests to a loopback address, and no page of another origin can read its answers.

import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface LoopbackRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
  /** The body was too long and was dropped. */
  isTooLong: boolean;
}

export interface LoopbackOptions {
  longestBody?: number;
  /** Called before anything else in a request is read. Returns the answer for a caller that is refused. */
  refuse?(caller: { isLocal: boolean; headers: IncomingHttpHeaders }): LoopbackAnswer | undefined;
  /** The server could not start, or could not accept a connection. */
  onError?(error: Error): void;
}

export interface LoopbackAnswer {
  /** The status of the answer. Default: 200. */
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

export interface LoopbackServer {
  /** The address of the server, without a slash at the end. */
  url: string;
  /** Accepts no more requests. Current ones are finished. */
  close(): Promise<void>;
}

const LONGEST_BODY = 32 * 1024 * 1024;
const refuseStrangers: Required<LoopbackOptions>['refuse'] = ({ isLocal }) =>
  isLocal ? undefined : { status: 403 };

type Answer = (request: LoopbackRequest) => LoopbackAnswer | Promise<LoopbackAnswer>;

/** Listens on a free port. Does not prevent the program from ending. */
export async function serveLoopback(answer: Answer, options: LoopbackOptions = {}): Promise<LoopbackServer> {
  const server = createServer(async (incoming, response) => {
    try {
      send(response, await admit(incoming, answer, options));
    } catch (error) {
      send(response, { status: 500, body: (error as Error).message });
    }
  });
  await new Promise<void>((resolve, reject) => {
    // Errors can also happen later, for example when too many files are open. They must not end the program.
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

/**
 * Null when the body is too long. It is still read completely, because otherwise the sender would not get the
 * answer.
 */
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
