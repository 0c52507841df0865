/*
 * Starts an HTTPS server whose certificate no authority has signed, then lets a second Node
 * process connect to it. The certificate is handed over in a file that the child's environment
 * names, so the test's own process keeps its settings. The child gets the port as its argument and
 * reports on its standard output.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { makeCertificate } from '../doubles/certificate.ts';
import { temporaryFolder } from '../outreach/temporary.ts';

test('a certificate that somebody has added to the computer is accepted', async () => {
  const own = makeCertificate('localhost');
  const server = createServer(own, (_, answer) => answer.end()).listen(0, 'localhost');
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const file = join(temporaryFolder(), 'computer.pem');
  writeFileSync(file, own.cert);

  const program = join(import.meta.dirname, 'trusting.ts');
  // On Linux, this names the computer's list.
  const env = { ...process.env, SSL_CERT_FILE: file };
  const { stdout } = await promisify(execFile)(process.execPath, [program, String(port)], { env });
  expect(stdout).toBe('DEPTH_ZERO_SELF_SIGNED_CERT 200\n');
});
