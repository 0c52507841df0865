// Writes rows in batches of 200, each with one statement that succeeds or fails as a whole. While the server
// works on one batch, the next is already sent.

import type { Client } from 'pg';
import type { Piece } from './data-sets.ts';
import { insertion, type Table } from './tables.ts';
import { toValue, type Value } from './values.ts';

const BATCH = 200;
/** With more, too much would still arrive after the user has stopped the copy. */
const UNDER_WAY = 2;

interface Batch {
  table: Table;
  rows: Value[][];
  /** The new cursors, if this batch completes a portion. */
  cursors?: Piece['cursors'];
}

export interface Written {
  rows: number;
  cursors?: Piece['cursors'];
}

export async function writePieces(
  client: Client,
  prefix: string,
  pieces: Iterable<Piece>,
  written: (result: Written) => void,
): Promise<void> {
  const statements = new Map<string, string>();
  const statementFor = ({ table, rows }: Batch) => {
    const key = `${table.name} ${rows.length}`;
    const statement = statements.get(key) ?? insertion(prefix, table, rows.length);
    statements.set(key, statement);
    return statement;
  };
  const sent: { result?: Promise<unknown>; batch: Batch }[] = [];
  const settleFirst = async () => {
    const [{ result, batch }] = sent.splice(0, 1);
    await result;
    written({ rows: batch.rows.length, cursors: batch.cursors });
  };
  for (const batch of inBatches(pieces)) {
    const result = batch.rows.length > 0 ? client.query(statementFor(batch), batch.rows.flat()) : undefined;
    result?.catch(() => {}); // the error is handled when its turn comes
    sent.push({ result, batch });
    if (sent.length === UNDER_WAY) await settleFirst();
  }
  while (sent.length > 0) await settleFirst();
}

function* inBatches(pieces: Iterable<Piece>): Generator<Batch> {
  for (const { table, rows, cursors } of pieces) {
    const all = oneForEachKey(
      rows.map((row) =>
        table.columns.map(([name, kind]) => toValue(kind, (row as Record<string, unknown>)[name])),
      ),
    );
    let at = 0;
    do {
      const end = at + BATCH;
      yield { table, rows: all.slice(at, end), cursors: end >= all.length ? cursors : undefined };
      at = end;
    } while (at < all.length);
  }
}

/**
 * Postgres refuses a statement that writes the same row twice, so only the last version of each row is kept.
 */
function oneForEachKey(rows: Value[][]): Value[][] {
  const byKey = new Map(rows.map((row) => [row[0], row]));
  byKey.delete(null);
  return [...byKey.values()];
}
