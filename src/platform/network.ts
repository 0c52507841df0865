// Whether the computer has a network that leads anywhere. A hotel that wants a login first answers for every
// address, but without the right certificate. Some companies have the right one, but show the same page everywhere.

import { request } from 'node:https';

/** Sites that always show their icon. Nothing is told to them but that somebody is there. */
export const ALWAYS_THERE = ['www.google.com', 'www.microsoft.com', 'www.apple.com'];
export const ANSWER_MS = 5_000;

export const iconOf = (host: string): string => `https://${host}/favicon.ico`;

/** Ask this after something has failed: where these addresses are blocked, others may still answer. */
export async function hasNetwork(hosts = ALWAYS_THERE): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWER_MS);
  const answers = hosts.map((host) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const asked = request(iconOf(host), { method: 'HEAD', signal }, (answer) => {
      answer.destroy();
      if (answer.headers['content-type']?.startsWith('image/')) resolve();
      else reject();
    });
    asked.on('error', reject).end();
    return promise;
  });
  return Promise.any(answers).then(
    () => true,
    () => false,
  );
}
