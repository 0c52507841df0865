import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { hasNetwork } from '../../src/platform/platform.ts';
import { makeCertificate } from '../doubles/certificate.ts';

/** Answers every request, as the login page of a hotel does. */
async function answering(certificate = makeCertificate('localhost')) {
  const server = createServer(certificate, (_, answer) => answer.end()).listen(0, 'localhost');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return `localhost:${(server.address() as AddressInfo).port}`;
}

test('a network is one in which an address answers with its own certificate', async () => {
  const trusted = makeCertificate('localhost');
  const before = getCACertificates('default');
  setDefaultCACertificates([...before, trusted.cert]);
  onTestFinished(() => setDefaultCACertificates(before));
  const [there, hotel] = await Promise.all([answering(trusted), answering()]);
  expect(await hasNetwork(['localhost:1', hotel])).toBe(false);
  expect(await hasNetwork(['localhost:1', hotel, there])).toBe(true);
});
