import { expect, test } from 'vitest';
import { given } from '../../src/shared/shared.ts';

test.each([
  ['shop.example/a b', 'https://shop.example/a%20b'],
  ['HTTP://Shop.example', 'http://shop.example/'],
  ['www.shop.example', 'https://www.shop.example/'],
  ['', ''],
])('the address "%s" is stored as "%s"', (typed, expected) => {
  expect(given.url(typed, { sites: ['shop.example'] })).toBe(expected);
});

test.each([
  ['https://notshop.example', 'link must point to shop.example or shop.test'],
  ['https://', 'link must be a valid http or https URL'],
  ['ftp://shop.example', 'link must'],
  [null, 'link is required'],
])('the address %j is refused', (typed, error) => {
  const rules = { label: 'link', isRequired: true, sites: ['shop.example', 'shop.test'] };
  expect(() => given.url(typed, rules)).toThrow(error);
});

test('numbers are checked against their limits before they are rounded', () => {
  const rules = { fallback: 10, min: 1, max: 50, label: 'cap' };
  expect([10.5, '7', '', null, true].map((value) => given.number(value, rules))).toEqual([11, 7, 10, 10, 1]);
  expect(given.number(2.5, { ...rules, isFractional: true })).toBe(2.5);
  for (const value of [50.4, 0, 'many', [5]]) {
    expect(() => given.number(value, rules)).toThrow('cap must be between 1 and 50');
  }
});
