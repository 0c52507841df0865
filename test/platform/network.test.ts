/*
 * Asks `hasNetwork` about HTTPS servers on this computer that each miss one thing or nothing: a
 * trusted certificate or the content type of an icon. The list of trusted certificates belongs to
 * the whole process, so it is extended for the test and put back afterwards.
 */
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { hasNetwork } from '../../src/platform/platform.ts';
import { makeCertificate } from '../doubles/certificate.ts';

/** Gives the same answer to every request, as the login page of a hotel does. */
async function answering(type: string, certificate = makeCertificate('localhost')) {
  const answerAll: RequestListener = (_, answer) => answer.setHeader('content-type', type).end();
  const server = createServer(certificate, answerAll).listen(0, 'localhost');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return `localhost:${(server.address() as AddressInfo).port}`;
}

test('a network is one in which a site shows its icon, with its own certificate', async () => {
  const trusted = makeCertificate('localhost');
  const before = getCACertificates('default');
  setDefaultCACertificates([...before, trusted.cert]);
  onTestFinished(() => setDefaultCACertificates(before));
  // `hotel` gets a new certificate from the default argument, which is not in the list. `company`
  // has the trusted one but answers with HTML.
  const [there, hotel, company] = await Promise.all([
    answering('image/x-icon', trusted),
    answering('image/x-icon'),
    answering('text/html', trusted),
  ]);
  expect(await hasNetwork(['localhost:1', hotel, company])).toBe(false);
  // One good site is enough, even after two that fail. Only the last entry differs from the line
  // before.
  expect(await hasNetwork(['localhost:1', hotel, there])).toBe(true);
});
