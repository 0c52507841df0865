// Whether a column contains what it seems to, judged by its first cells.

import { addressesInCell } from './cell-addresses.ts';

/** Whether a cell is what the column should contain. `address` is the e-mail address in the same row. */
export type Test = (cell: string, address: string) => boolean;

export const LOOKED_AT = 20;

/** Whether most of a column's filled cells pass the test. */
export function are(rows: string[][], column: number, test: Test): boolean {
  const filled = rows.slice(0, LOOKED_AT).filter((row) => row[column]);
  const passed = filled.filter((row) => test(row[column], row.flatMap(addressesInCell)[0] ?? ''));
  return passed.length * 2 > filled.length;
}
