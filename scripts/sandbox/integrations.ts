// What the user can connect under "Integrations" in the sandbox: a Clay table, and a Postgres database.

import { existsSync } from 'node:fs';
import { createClay } from '../../test/doubles/clay.ts';
import { startPostgres } from '../../test/doubles/postgres.ts';
import type { Site } from '../../test/doubles/sites.ts';

const PASSWORD = 'northwind';

/** Prints each row that arrives. */
export function clayTable(): Site {
  const clay = createClay();
  console.log(`A Clay table for "Integrations": ${clay.webhookUrl}, token ${clay.token}`);
  return (request) => {
    const answer = clay.site(request);
    for (const row of clay.rows.splice(0)) console.log('Clay has a new row:', row);
    return answer;
  };
}

/** Undefined where this computer has no Postgres. */
export async function startDatabase() {
  if (!existsSync('/usr/lib/postgresql')) {
    console.log('There is no database to connect in the sandbox: for one, install postgresql.');
    return undefined;
  }
  const server = await startPostgres({ password: PASSWORD });
  console.log(`A database for "Integrations": ${server.address()}`);
  return server;
}
