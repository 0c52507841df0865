import { expect, test } from 'vitest';
import { readAddress } from '../../../src/email/integrations/postgres/address.ts';

test.each([
  'p@ss/word#1%',
  'a:b@c@d',
  '?x=1&y',
  '50%off',
  '[brackets]',
  '+ü 🙂"\'\\',
  'x@other.example:1/y',
  '@',
])('the password %s is read both plain and URL-encoded', (password) => {
  for (const written of [password, encodeURIComponent(password)]) {
    expect(readAddress(`postgresql://postgres.abcd:${written}@db.example:6543/pots?sslmode=disable`)).toEqual(
      {
        host: 'db.example',
        port: 6543,
        user: 'postgres.abcd',
        password,
        database: 'pots',
      },
    );
  }
});

test.each([
  ['POSTGRES://db.example', { host: 'db.example', port: 5432, user: 'postgres', database: 'postgres' }],
  ['postgres://ada@[::1]', { host: '::1', user: 'ada', database: 'ada' }],
  ['postgres://db.example?sslrootcert=system', { certificateFile: undefined }],
  ['postgres://db.example/pots?options=-c%20search_path%3Dshop', { options: '-c search_path=shop' }],
])('%s', (connString, address) => {
  expect(readAddress(connString)).toMatchObject(address);
});

test.each([
  ['postgresql:///pots?host=/var/run/postgresql', 'names no server'],
  ['postgresql://ada:secret@one.example:5432,two.example:5432/pots', 'names no server'],
  ['postgresql://postgres.abcd:[YOUR-PASSWORD]@db.example:5432/postgres', 'in the place of [YOUR-PASSWORD]'],
])('%s names no usable server', (connString, reason) => {
  expect(() => readAddress(connString)).toThrow(reason);
});
