// Connects a program without a browser to the stand-ins in `sites.ts`: all HTTPS requests go there under the
// real names, and all other names are unknown. The program's own checks of names and addresses still work.

import dns, { type LookupAddress } from 'node:dns';
import type { ClientRequest } from 'node:http';
import https from 'node:https';
import { syncBuiltinESMExports } from 'node:module';
import { Readable } from 'node:stream';
import tls from 'node:tls';
import type { Sites } from './sites.ts';

export interface Outside {
  /** The address of a host name. By default, some address on the internet. */
  addresses: Record<string, string>;
  /** Whether a domain accepts mail; `silent` means no answer. By default, all known domains do. */
  mail: Record<string, 'none' | 'silent'>;
  /** Restores everything. */
  close(): void;
}

const SOMEWHERE = '203.0.113.7';

type Done = (error: Error | null, ...found: unknown[]) => void;

export function openOutside({ port, names }: Pick<Sites, 'port' | 'names'>): Outside {
  const before = { lookup: dns.lookup, look: dns.promises.lookup, mx: dns.promises.resolveMx, fetch };
  const own = https.globalAgent.createConnection;
  const isHere = (host: string) => host === 'localhost' || /^[\d.:[\]]+$/.test(host);
  const isKnown = (host: string) => names.some((name) => host === name || host.endsWith(`.${name}`));

  const find = (host: string): LookupAddress[] => {
    if (!isKnown(host))
      throw Object.assign(new Error(`getaddrinfo ENOTFOUND ${host}`), { code: 'ENOTFOUND' });
    return [{ address: outside.addresses[host] ?? SOMEWHERE, family: 4 }];
  };
  const lookup = (host: string, options: { all?: boolean }, done: Done) => {
    if (isHere(host)) return before.lookup(host, options as never, done as never);
    queueMicrotask(() => {
      try {
        const found = find(host);
        if (options.all) done(null, found);
        else done(null, found[0].address, found[0].family);
      } catch (error) {
        done(error as Error);
      }
    });
  };
  const changed = {
    lookup: async (host: string, options: object) => (isHere(host) ? before.look(host, options) : find(host)),
    async resolveMx(host: string) {
      if (outside.mail[host] === 'silent') return new Promise(() => {});
      const code = isKnown(host) ? 'ENODATA' : 'ENOTFOUND';
      if (!isKnown(host) || outside.mail[host] === 'none') throw Object.assign(new Error(code), { code });
      return [{ exchange: `mx.${host}`, priority: 10 }];
    },
  };
  Object.assign(dns, { lookup });
  Object.assign(dns.promises, changed);
  syncBuiltinESMExports();

  // The certificate is that of the stand-ins. The address of the host is looked up as for any connection.
  const connect = (options: tls.ConnectionOptions, done: Done) => {
    const { host = '', lookup: look = dns.lookup } = options;
    if (isHere(host)) return own.call(https.globalAgent, options as never, done as never);
    look(host, { all: true }, (error) => {
      if (error) return done(error);
      done(null, tls.connect({ host: '127.0.0.1', port, servername: host, rejectUnauthorized: false }));
    });
  };
  Object.assign(https.globalAgent, { createConnection: connect });

  globalThis.fetch = async (address, options = {}) => {
    const url = new URL(String(address instanceof Request ? address.url : address));
    if (isHere(url.hostname)) return before.fetch(address, options);
    const { method = 'GET', headers, body, signal } = options;
    const request: ClientRequest = https.request(url, {
      method,
      headers: Object.fromEntries(new Headers(headers)),
      signal: signal ?? undefined,
    });
    request.end(body as string | undefined);
    return new Promise((resolve, reject) => {
      request.on('error', (cause) => reject(new TypeError('fetch failed', { cause })));
      request.on('response', (answer) => {
        const stream = Readable.toWeb(answer) as ReadableStream;
        resolve(new Response(stream, { status: answer.statusCode, headers: answer.headers as never }));
      });
    });
  };

  const outside: Outside = {
    addresses: {},
    mail: {},
    close() {
      Object.assign(dns, { lookup: before.lookup });
      Object.assign(dns.promises, { lookup: before.look, resolveMx: before.mx });
      Object.assign(https.globalAgent, { createConnection: own });
      syncBuiltinESMExports();
      https.globalAgent.destroy();
      globalThis.fetch = before.fetch;
    },
  };
  return outside;
}
