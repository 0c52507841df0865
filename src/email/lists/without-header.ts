// For lists without column names, whose first line is already a person. Columns are recognised by their
// names, so this adds names according to the content.

import { asLocalPart, isNamedAfter } from '../name-in-address.ts';
import { addressesInCell } from './cell-addresses.ts';
import type { ParsedCsv } from './csv.ts';
import { URL_RE } from './csv-map.ts';
import { are, LOOKED_AT, type Test } from './most-cells.ts';

const hasAddress: Test = (cell) => addressesInCell(cell).length > 0;
const isSite: Test = (cell) => URL_RE.test(cell);
const isInAddress: Test = (cell, address) => isNamedAfter(address, cell);
const isLikeName: Test = (cell) => /^\p{Lu}[\p{L}'’.-]+(?: \p{L}[\p{L}'’.-]*){1,3}$/u.test(cell);

export function withHeader(list: ParsedCsv): ParsedCsv {
  const { headers: first, rows, errors } = list;
  // A web site alone does not prove that the first line is a person: "Booking.com" can be the name of a
  // column.
  const isRow = first.some(
    (cell, column) => hasAddress(cell, '') || (isSite(cell, '') && are(rows, column, isSite)),
  );
  if (!isRow) return list;
  // A line that was copied from a mail program can contain several people.
  const cells = [first, ...rows].flat().filter(Boolean);
  const all = cells.every((cell) => hasAddress(cell, '')) ? cells.map((cell) => [cell]) : [first, ...rows];
  return { headers: namesFor(all), rows: all, errors };
}

function namesFor(rows: string[][]): string[] {
  const names = rows[0].map((_, column) => {
    const kind = are(rows, column, hasAddress) ? 'Email' : are(rows, column, isSite) ? 'Website' : 'Column';
    return `${kind} ${column + 1}`;
  });
  const others = [...names.keys()].filter((column) => names[column].startsWith('Column'));
  for (const first of others) {
    const last = others.find((column) => column !== first && areNames(rows, first, column));
    if (last !== undefined) return names.with(first, 'First name').with(last, 'Last name');
  }
  const name = [isInAddress, isLikeName]
    .map((test) => others.find((column) => are(rows, column, test)))
    .find((column) => column !== undefined);
  return name === undefined ? names : names.with(name, 'Name');
}

function areNames(rows: string[][], first: number, last: number): boolean {
  const looked = rows.slice(0, LOOKED_AT);
  const fitting = looked.filter((row) =>
    isMadeOf(row.flatMap(addressesInCell)[0] ?? '', row[first], row[last]),
  );
  return fitting.length * 2 > looked.length;
}

/** Whether an address consists of these names: "anna.weber", "a.weber" and "annaw" fit "Anna" and "Weber". */
function isMadeOf(address: string, first: string, last: string): boolean {
  const [local, domain = ''] = address.split('@');
  const [one, other] = [first, last].map((name) => asLocalPart(name.toLowerCase(), domain));
  if (!one || !other) return false;
  return [one + other, one[0] + other, one + other[0]].includes(local.replace(/[^a-z]/g, ''));
}
