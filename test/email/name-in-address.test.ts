import { expect, test } from 'vitest';
import { isNamedAfter } from '../../src/email/name-in-address.ts';

test.each([
  ['mueller@mill.de', 'Jörg Müller', true],
  ['jmuller@mill.example', 'Jörg Müller', true],
  ['joerg.mueller@mill.example', 'Jörg Müller', true],
  ['mill@mill.de', 'Jörg Müller', false],
  ['p.mueller@mill.de', 'Jörg Müller', false],
  ['petra.mueller@mill.de', 'Jörg Müller', false],
  ['jp.roux@four.example', 'Jean-Pierre Roux', true],
  ['jeanpierre@four.example', 'Jean-Pierre Roux', true],
  ['jean.petit@four.example', 'Jean-Pierre Roux', false],
  ['bo.li@pots.example', 'Bo Li', true],
  ['robot@pots.example', 'Bo Li', false],
  ['mila.roth@pots.example', 'Mila', true],
])('%s is an address of %s: %s', (email, name, isTheirs) => {
  expect(isNamedAfter(email, name)).toBe(isTheirs);
});
