// Lists of people that the user brings along.

import { parseCsv } from '../../src/email/lists/csv.ts';
import { compared } from '../compared.ts';

export async function bench() {
  const cell = 'Builds scheduling software for clinics, and raised a round. '.repeat(40);
  const row = `"Acme ""Care"" Inc.",acme.io,Mila Roth,mila@acme.io,"${cell}"\n`;
  const rows = Math.min(1999, Math.floor((5 * 2 ** 20) / row.length) - 1);
  const text = `Company,Website,Founder,Email,Notes\n${row.repeat(rows)}`;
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
