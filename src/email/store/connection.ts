// The one connection to `email-outreach.db`. Opened by the first operation, so that the application starts
// without the file, and a failed attempt is repeated by the next operation.

import { join } from 'node:path';
import { type Database, keepDatabase } from '../../store/store.ts';
import { settleInterruptedLists } from './new-lists.ts';
import { setUpTables } from './schema.ts';
import { settleInterruptedSends } from './upgrades.ts';

export interface Connection {
  getDb(): Database;
  /** The next operation opens the file again. */
  close(): void;
}

/**
 * The path of the database outside the application's data folder: the file named by `TARVO_EMAIL_DB`, or one
 * for experiments.
 */
export function databaseFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'email-outreach.db');
  return process.env.TARVO_EMAIL_DB || join(import.meta.dirname, '../../../email-outreach-test.db');
}

export function createConnection(file: string, readOnly: boolean): Connection {
  const { getDb, close } = keepDatabase(file, {
    readOnly,
    setUp: setUpTables,
    holds: 'what can no longer be read of the e-mails and the people they went to',
    // If the data were lost, people would get a first e-mail again, even those who opted out.
    protects: true,
  });
  let isSettled = readOnly;
  return {
    getDb() {
      const db = getDb();
      // Done with the first operation only: later, e-mails that look interrupted may be in progress in this
      // process.
      if (!isSettled) {
        settleInterruptedSends(db);
        settleInterruptedLists(db);
      }
      isSettled = true;
      return db;
    },
    close,
  };
}
