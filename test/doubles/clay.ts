// A Clay table behind its webhook: it keeps the rows that come with its token.

import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { makeCertificate } from './certificate.ts';

export interface ClayDouble {
  address: string;
  token: string;
  /** For programs that trust no other authority. */
  cert: string;
  rows: Record<string, unknown>[];
  /** The token that came with each call. */
  tokens: (string | undefined)[];
  /** Answered in place of taking the next rows, one after another. */
  refusals: { status: number; body?: string }[];
  close(): void;
}

export async function startClay(): Promise<ClayDouble> {
  const { cert, key } = makeCertificate('localhost');
  setDefaultCACertificates([...getCACertificates('default'), cert]);
  const server = createServer({ cert, key }, async (request, response) => {
    const row = JSON.parse(await text(request));
    const given = request.headers['x-clay-webhook-auth']?.toString();
    clay.tokens.push(given);
    const refusal = given === clay.token ? clay.refusals.shift() : { status: 401, body: 'Wrong token' };
    if (!refusal) clay.rows.push(row);
    response.writeHead(refusal?.status ?? 200).end(refusal ? refusal.body : '{"success":true}');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const clay: ClayDouble = {
    address: `https://localhost:${(server.address() as AddressInfo).port}/v1/webhook/pots`,
    token: 'clay-secret',
    cert,
    rows: [],
    tokens: [],
    refusals: [],
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
  return clay;
}
