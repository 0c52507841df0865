// A long list of people to upload in the Outreach tab, with the usual mistakes of such lists, and what the model
// says about the columns of other lists.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelRequest } from '../../test/doubles/llm.ts';

const ROWS = 2_000;
const FIRST = 'Mila Jonas Anna Nora Wim Tom Lea Ada Bo Ines Otto Zoë Kai Lou Max Ida Ben'.split(' ');
const LAST = 'Roth Brandt Keller Vos Berger Neri Ruiz Petit Müller Okoro Sato Novak Weber'.split(' ');
const NOTES = ['asked how to chase a late invoice', 'waits 60 days for an agency', 'took a sticker'];

const LEFT = /unsub|opt.?out|d[ée]sinscri|ne p(?:as|lus) contact|abgemeldet|widerspr|baja|disiscri|配信停止/i;

/** Undefined for other questions. */
export function answerForColumns({ system, user }: ModelRequest): string | undefined {
  if (!system.includes('"emailsAllowed"')) return undefined;
  const columns = Array.from(user.matchAll(/^(\d+)\. "(.*?)": (.*)$/gm), ([, number, header, cells]) => {
    const all = cells.split(', ');
    const isFine = (cell: string) => /^"(?:no|non|nein|faux|false|0)"$/.test(cell);
    const sorted = {
      noEmails: all.filter((cell) => !isFine(cell)),
      emailsAllowed: all.filter(isFine),
    };
    return [number, LEFT.test(header) ? sorted : 'other'];
  });
  return JSON.stringify(Object.fromEntries(columns));
}

export function writePeopleList(folder: string): void {
  const rows = Array.from({ length: ROWS }, (_, index) => {
    // Some people are listed twice, have no name, or have something else in place of an address.
    const person = index % 40 === 39 ? index - 1 : index;
    const [first, last] = [FIRST[person % FIRST.length], LAST[person % LAST.length]];
    const email =
      person % 40 === 20 ? 'see card' : `${last.normalize('NFD').replace(/\W/g, '')}.${person}@gmx.net`;
    return [index % 40 === 10 ? '' : `${first} ${last}`, email, NOTES[person % NOTES.length]].join(';');
  });
  const file = join(folder, 'Messe Riverside.csv');
  writeFileSync(file, Buffer.from(['Name;E-Mail;Notiz', ...rows].join('\r\n'), 'latin1'));
  console.log(`A list of ${ROWS} people to upload in "Outreach": ${file}`);
}
