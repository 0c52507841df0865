// The one connection to `email-outreach.db`. It opens with the first operation, so that the application
// starts without the file and a failed opening is tried again by the next operation.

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
 * Without the application's data folder: a file that `TARVO_EMAIL_DB` names, or one for trying things out.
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
    // People who are forgotten would get a first e-mail again, also after asking for no more.
    protects: true,
  });
  let isSettled = readOnly;
  return {
    getDb() {
      const db = getDb();
      // Only before the first operation has this process nothing under way itself.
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
