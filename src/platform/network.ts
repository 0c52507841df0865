// Whether the computer has a network that leads anywhere. A hotel that wants a login first answers for every
// address, but without the right certificate.

import { request } from 'node:https';

/** Addresses that always answer. Nothing is told to them but that somebody is there. */
export const ALWAYS_THERE = ['www.google.com', 'www.microsoft.com', 'www.apple.com'];
export const ANSWER_MS = 5_000;

/** Ask this after something has failed: where these addresses are blocked, others may still answer. */
export async function hasNetwork(hosts = ALWAYS_THERE): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWER_MS);
  const answers = hosts.map((host) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const asked = request(`https://${host}/`, { method: 'HEAD', signal }, (answer) => {
      answer.destroy();
      resolve();
    });
    asked.on('error', reject).end();
    return promise;
  });
  return Promise.any(answers).then(
    () => true,
    () => false,
  );
}
