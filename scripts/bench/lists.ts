// Lists of people that the user brings along.

import { parseCsv } from '../../src/email/lists/csv.ts';
import { compared } from '../compared.ts';

export async function bench() {
  const text = exported();
  return [
    await compared(
      'a list of 5 MB read, against a pass over its characters',
      () => parseCsv(text),
      () => {
        let commas = 0;
        for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) === 44) commas++;
        return commas;
      },
      { goal: 3, rounds: 20 },
    ),
  ];
}

const CELLS = [
  ...'Mila|Roth|mila@acme.example|https://acme.example|Clinics|51-200|Series A|Munich|Germany|verified'.split(
    '|',
  ),
  '"Acme ""Care"", Inc."',
  '"5,200,000"',
  'https://www.linkedin.com/in/mila-roth-1234',
  '"Builds software for clinics, and raised a round in spring with people who know the trade.\nHires in Lisbon."',
];

/**
 * Rows like those exported by services that sell addresses: many short columns, and as many rows as an import
 * accepts.
 */
function exported(): string {
  const columns = [...Array(100).keys()];
  const headers = columns.map((column) => `Column ${column}`).join(',');
  const row = columns.map((column) => CELLS[column % CELLS.length]).join(',');
  const rows = Math.min(2_000, Math.floor((5 * 2 ** 20 - headers.length) / (row.length + 2)) - 1);
  return `${headers}\r\n${`${row}\r\n`.repeat(rows)}`;
}
