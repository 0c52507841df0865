/*
 * Lets real servers on the local machine answer a login attempt, and checks the error with which
 * the attempt ends. One server speaks TLS with a certificate made for the test, the other speaks
 * plain TCP and refuses in its greeting. Both listen on port 0, so the system picks a free port,
 * which can be read only after 'listening'.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer as listen } from 'node:net';
import { createInterface } from 'node:readline';
import { createServer, getCACertificates, setDefaultCACertificates } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { isMailboxFault } from '../../../src/email/sending/mailbox-check.ts';
import { tryLogin } from '../../../src/email/sending/smtp.ts';
import { makeCertificate } from '../../doubles/certificate.ts';

test('the password is not shown if a server repeats what it was sent', async () => {
  const { cert, key } = makeCertificate('localhost');
  // The call replaces the whole list of trusted certificates, so the existing ones are passed
  // along with the new one.
  setDefaultCACertificates([...getCACertificates('default'), cert]);
  const server = createServer({ cert, key }, (socket) => {
    const answer = (line: string) => socket.write(`${line}\r\n`);
    answer('220 ready');
    // Without a listener, an 'error' event of the socket would end the test process.
    createInterface({ input: socket.on('error', () => {}) }).on('line', (line) =>
      answer(/^EHLO/.test(line) ? '250 AUTH PLAIN' : `500 5.5.1 Unknown command: ${line}`),
    );
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const login = { host: 'localhost', port, secure: true, username: 'ada', password: 'correct-horse' };
  const error = await tryLogin(login).catch((failure) => failure);
  expect(error.message).toContain('Unknown command: AUTH PLAIN …');
  // The message and the stack of an error are not enumerable, so JSON.stringify would leave them
  // out if they were not named here.
  const told = JSON.stringify([error.message, error.stack, { ...error }]);
  // AUTH PLAIN sends the name and the password as base64, which anybody can decode, so that form
  // must be missing too.
  for (const secret of ['correct-horse', Buffer.from('\0ada\0correct-horse').toString('base64')]) {
    expect(told).not.toContain(secret);
  }
});

test('a server that refuses everybody for now says nothing about an e-mail', async () => {
  const server = listen((socket) => socket.end('421 4.7.0 Try again later\r\n')).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const login = { host: '127.0.0.1', port, secure: false, username: 'ada', password: 'x' };
  const refusal = await tryLogin(login).catch((failure) => failure);
  expect(isMailboxFault(refusal)).toBe(true);
});
