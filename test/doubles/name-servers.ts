// Stand-in for the name servers: every domain accepts mail, except for those in `mailServers`. All other
// look-ups use the system's own functions.
//
//   vi.mock('node:dns/promises', () => import('../doubles/name-servers.ts'));

import { createRequire } from 'node:module';

const real = createRequire(import.meta.url)('node:dns/promises') as typeof import('node:dns/promises');

/** The answer for a domain, in place of its mail servers. */
export const mailServers = new Map<string, 'none' | 'silent'>();

export async function resolveMx(domain: string) {
  const answer = mailServers.get(domain);
  if (answer) throw Object.assign(new Error(answer), { code: answer === 'none' ? 'ENODATA' : 'ESERVFAIL' });
  return [{ exchange: `mx.${domain}`, priority: 10 }];
}

export const { lookup, resolve } = real;
