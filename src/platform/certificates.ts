// Antivirus programs and companies check encrypted connections with a certificate of their own, which they add
// to the computer. Node only trusts its own list, so it would refuse all of these connections.

import { once } from 'node:events';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { Worker } from 'node:worker_threads';

/** Reading the computer's list takes a quarter of a second, so this happens in a thread of its own. */
const READ = `
  const { getCACertificates } = require('node:tls');
  require('node:worker_threads').parentPort.postMessage(getCACertificates('system'));`;

/** From now on, connections also accept the certificates that the computer trusts. */
export async function trustWhatTheComputerTrusts(): Promise<void> {
  const [system] = (await once(new Worker(READ, { eval: true }), 'message')) as [string[]];
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...system])]);
}
