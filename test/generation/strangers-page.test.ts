/*
 * Checks fetchStrangersPage against a local HTTPS server: status codes, the size limit, decoding,
 * redirects and the refusal of internal addresses. The server takes a free port, which beforeAll
 * stores in port for the request handler and for read. As localhost itself counts as inside the
 * own network, read turns that check off through isInside, and the last test brings it back. The
 * certificate is accepted because the CA setting of the global HTTPS agent is replaced for the run
 * and put back afterwards.
 */
import { createServer, globalAgent } from 'node:https';
import type { AddressInfo } from 'node:net';
import { brotliCompressSync, gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { fetchStrangersPage } from '../../src/generation/generation.ts';
import { makeCertificate } from '../doubles/certificate.ts';

const certificate = makeCertificate('localhost');
const server = createServer(certificate, ({ url = '', headers }, answer) => {
  // /hop/5 leads to /hop/4 and so on; /hop/0 and paths without a number give 0 and go on to the
  // branches below.
  const left = Number(/^\/hop\/(\d+)/.exec(url)?.[1] ?? 0);
  if (left > 0) return void answer.writeHead(302, { location: `/hop/${left - 1}` }).end();
  if (url === '/plain') return void answer.writeHead(301, { location: `http://localhost:${port}/` }).end();
  if (url === '/endless') {
    const more = setInterval(() => answer.write('x'.repeat(100_000)), 1);
    // Without this the timer would go on writing after the client has hung up.
    return void answer.on('close', () => clearInterval(more));
  }
  if (url in WRITTEN) {
    const [body, encoding] = WRITTEN[url];
    if (encoding) answer.setHeader('content-encoding', encoding);
    return void answer.end(body);
  }
  answer.writeHead(url === '/gone' ? 404 : 200).end(`${url} ${headers.accept}`);
});
/** Pages without a charset in their header, and their compression. */
const WRITTEN: Record<string, [body: Buffer, encoding?: string]> = {
  '/older': [Buffer.from('<p>Brötchen – für alle', 'latin1')],
  '/cut': [Buffer.concat([Buffer.from('<p>Brötchen für a'), Buffer.from([0xc3]), Buffer.from('…')])],
  '/wide': [Buffer.from('\ufeff<p>Brötchen', 'utf16le')],
  '/word': [Buffer.from('<meta charset="none"><p>Brötchen')],
  '/packed': [gzipSync('<p>Brötchen'), 'gzip'],
  '/packed-well': [brotliCompressSync('<p>Brötchen'), 'br'],
  '/packed-by-nobody': [Buffer.from('<p>Brötchen'), 'constructor'],
  '/packed-endless': [gzipSync(Buffer.alloc(50_000_000, 'Brötchen')), 'gzip'],
  '/packed-broken': [gzipSync(`<p>Brötchen${' x'.repeat(9_000)}`).subarray(0, -9), 'gzip'],
};
let port = 0;
const trusted = globalAgent.options.ca;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, resolve));
  port = (server.address() as AddressInfo).port;
  globalAgent.options.ca = certificate.cert;
});
afterAll(() => {
  globalAgent.options.ca = trusted;
  // Connections kept open by the agent would otherwise delay the close.
  server.closeAllConnections();
  server.close();
});

/**
 * The options of a test come last, so they can replace isInside.
 */
const read = (path: string, more: Parameters<typeof fetchStrangersPage>[1] = {}) =>
  fetchStrangersPage(`https://localhost:${port}${path}`, { isInside: () => false, ...more });

it('returns the text of a page, whatever its status, and at most half a megabyte', async () => {
  expect(await read('/gone', { headers: { accept: 'text/plain' } })).toBe('/gone text/plain');
  // The page never ends, so this line is reached only if the reader stops by itself.
  expect((await read('/endless')).length).toBeGreaterThan(500_000);
});

it.each(Object.keys(WRITTEN))('reads a page in any encoding: %s', async (path) => {
  const page = await read(path);
  expect(page).toContain('Brötchen');
  // The limit counts unpacked text: /packed-endless is small on the wire but unpacks to 50 MB.
  expect(page.length).toBeLessThan(600_000);
});

it('follows a limited number of redirects', async () => {
  expect(await read('/hop/5')).toContain('/hop/0');
  await expect(read('/hop/6')).rejects.toThrow('too many redirects');
  await expect(read('/hop/3', { redirects: 2 })).rejects.toThrow('too many redirects');
});

it('never reads addresses inside the own network, even if a host name changes its address after the check', async () => {
  await expect(fetchStrangersPage(`https://localhost:${port}/`)).rejects.toThrow('inside your own network');
  await expect(read('/plain')).rejects.toThrow('inside your own network');
  globalAgent.destroy(); // an open connection would not look up the address
  let looks = 0;
  // The first call gives 1 > 1, false, and the second 2 > 1, true: the address passes one check
  // and fails the next.
  await expect(read('/', { isInside: () => ++looks > 1 })).rejects.toThrow('inside your own network');
});
