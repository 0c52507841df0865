import { expect, test } from 'vitest';
import { MAX_ROWS, parseCsv } from '../../../src/email/lists/csv.ts';
import { applyMapping, guessListType, mapCsvRow, suggestMapping } from '../../../src/email/lists/csv-map.ts';

test.each([
  ['a comma', 'Name,City\nMila,Bern'],
  ['a semicolon, as in countries with decimal commas', 'Name;City\nMila;Bern'],
  ['a tab, as when copied from a spreadsheet', 'Name\tCity\nMila\tBern'],
  ['the character that the first line names', 'sep=;\r\nName;City\r\nMila;Bern\r\n'],
  ['a comma, after a byte order mark', '\uFEFFName,City\rMila,Bern\r'],
  ['a comma, with quotes around everything', '"Name","City"\n\n"Mila","Bern"\n'],
])('cells are separated by %s', (_, text) => {
  expect(parseCsv(text)).toEqual({ headers: ['Name', 'City'], rows: [['Mila', 'Bern']], errors: [] });
});

test('other separators are part of the cells', () => {
  expect(parseCsv('Name;Size\nMila, Inc.;"1,5\t"').rows).toEqual([['Mila, Inc.', '1,5']]);
  expect(parseCsv('Revenue, in EUR, net\tName\n1,5\tMila', { hasTabs: true }).rows).toEqual([
    ['1,5', 'Mila'],
  ]);
});

test.each([
  ['Notes:\n"Some of them, as you may notice, are missing."\n\nName,URL,Position\nMila,x,CEO', 'a remark'],
  ['Fair 2026;;\n;;\nName;URL;Position\nMila;x;CEO', 'a title'],
  ['Fair 2026\nName;URL;Position\nMila;x;"CEO, CFO, COO, CTO"', 'a title above semicolons'],
])('%o begins with %s, and not with its columns', (text) => {
  expect(parseCsv(text)).toMatchObject({ headers: ['Name', 'URL', 'Position'], errors: [] });
  expect(parseCsv(text).rows).toEqual([['Mila', 'x', expect.stringMatching(/^CEO/)]]);
});

test.each(['Name\nRoth, Mila, Dr.\nRay, Jo', 'Name,,\nMila,mila@acme.io,Acme', 'Name\nMila\n'])(
  '%o begins with its columns',
  (text) => {
    expect(parseCsv(text).headers[0]).toBe('Name');
  },
);

test('quotes, line breaks and lines of the wrong length are read like in a spreadsheet', () => {
  const text = [
    'Name,Note',
    '"Mila ""M"" Roth","first line\nsecond, line" and more',
    'Jo "the" Ray, "kept"',
    ',',
    'alone',
    'one,two,three',
    'last,"never closed\nto the end',
  ].join('\n');
  const { rows, errors } = parseCsv(text);
  expect(rows).toEqual([
    ['Mila "M" Roth', 'first line\nsecond, line and more'],
    ['Jo "the" Ray', '"kept"'],
    ['', ''],
    ['alone', ''],
    ['one', 'two'],
    ['last', 'never closed\nto the end'],
  ]);
  expect(errors).toEqual([
    { line: 8, msg: 'Unterminated quoted field' },
    { line: 7, msg: 'Row has 3 columns, expected 2' },
  ]);
  expect(parseCsv('Name,Note\n, \nMila,\n,\n', { skipsEmpty: true }).rows).toEqual([['Mila', '']]);
});

test('a file that is no list, or too large, is refused; of too many rows the first are kept', () => {
  expect(parseCsv(undefined).errors).toEqual([{ line: 0, msg: 'Not a text file' }]);
  expect(parseCsv('\n \n').errors).toEqual([{ line: 0, msg: 'Empty file' }]);
  expect(parseCsv('é'.repeat(2.6 * 2 ** 20)).errors).toEqual([{ line: 0, msg: 'File is larger than 5 MB' }]);
  const { rows, errors } = parseCsv(`Name\n\n${'Mila\n\n'.repeat(MAX_ROWS + 5)}`);
  expect(rows).toHaveLength(MAX_ROWS);
  expect(errors).toEqual([{ line: 2 * MAX_ROWS + 3, msg: 'Too many rows — only the first 2000 were kept' }]);
});

const COLUMNS: [header: string, sample: string, field: string | undefined][] = [
  ['Company Website', 'acme.io', 'website'],
  ['Founder Name', 'Mila Roth', 'contactName'],
  ['WorkEmail', 'mila@acme.io', 'email'],
  ['Contact', 'mila@acme.io', 'email'],
  ['Website', 'https://www.linkedin.com/in/mila', 'linkedinUrl'],
  ['company_url', 'Acme', 'company'],
  ['company_url', 'acme.io', 'website'],
  ['Account Owner', 'Mila Roth', 'contactName'],
  ['tarvo-id', '7f3', 'externalRef'],
  ['Tarvo ID', '0d2f9a9e-3c55-4c1e-8a55-0d2f9a9e3c55', 'externalRef'],
  ['Contact No.', '+41 79 555 01 02', undefined],
  ['Company ID', '0015g00000XyZ12', undefined],
  ['Account Type', 'Prospect', undefined],
  ['Preferred contact method', 'Phone', undefined],
  ['Geo', 'Bern', 'location'],
  ['Geology', 'Granite', undefined],
  ['Regional Manager', 'Tom Hale', undefined],
];

test.each(COLUMNS)('a column "%s" with "%s" is recognised as %s', (header, sample, field) => {
  const { signals: _, confidence: __, ...mapping } = suggestMapping([header], [[sample]]);
  expect(Object.entries(mapping).filter(([, column]) => column === 0)).toEqual(field ? [[field, 0]] : []);
});

test.each([
  ['Vorname;Name;Firma;Ort;Notiz', 'Jonas;Brandt;Praxis;Kiel;x', [0, 1, null, 2, 3], [4]],
  ['Prénom;Nom;Société;Ville;Remarque', 'Zoé;Petit;Four;Lyon;x', [0, 1, null, 2, 3], [4]],
  ['Nombre;Apellidos;Empresa;País;Sector', 'Ana;Ruiz;Barro;Chile;x', [0, 1, null, 2, 3], [4]],
  ['Nome;Azienda;Città', 'Ada Neri;Forno;Roma', [null, null, 0, 1, 2], []],
  ['Förnamn;Efternamn;Företag;Ort', 'Åsa;Öberg;Salong;Umeå', [0, 1, null, 2, 3], []],
  ['会社名;氏名;所在地', '川村整体院;川村 健一;京都市', [null, null, 1, 0, 2], []],
  ['الاسم;الشركة;المدينة;ملاحظات', 'أحمد علي;مكتب النور;القاهرة;x', [null, null, 0, 1, 2], [3]],
  ['שם פרטי;שם משפחה;חברה;עיר;הערות', 'דנה;כהן;סטודיו;חיפה;x', [0, 1, null, 2, 3], [4]],
  ['First Name;Name', 'Mila;Mila Roth', [0, null, 1, null, null], []],
])('columns in other languages are recognised: %s', (header, row, columns, signals) => {
  const mapping = suggestMapping(header.split(';'), [row.split(';')]);
  const { firstName, lastName, contactName, company, location } = mapping;
  expect([firstName, lastName, contactName, company, location]).toEqual(columns);
  expect(mapping.signals).toEqual(signals);
});

test.each([
  ['Ad;Email', 'Summer;ada@brix.com', undefined],
  ['Ad;Email;Company', 'Half price;sales@brix.com;Brix', undefined],
  ['Ad;Soyad;E-posta', 'Ayşe;Kaya;info@brix.com.tr', 'firstName'],
  ['Ad;Email', 'Ayşe;ayse@brix.com.tr', 'firstName'],
  ['By;Email;City', 'Mila Roth;ada@brix.com;Leeds', undefined],
  ['By;Navn;Email', 'Aarhus;Bo Holm;bo@brix.dk', 'location'],
  ['By;Email', 'Copenhagen;bo@brix.dk', 'location'],
  ['Land;Name;Email', '3 acres;Ada Neri;ada@brix.com', undefined],
  ['Land;Name;E-Mail', 'Österreich;Ada Neri;ada@brix.at', 'location'],
  ['Land;Achternaam;Email', 'NL;Visser;ada@brix.nl', 'location'],
  ['Pays;Name;Email', 'OK;Ada Neri;ada@brix.com', undefined],
  ['Pays;Société', 'FR;Four', 'location'],
  ['Cargo;Name;Email', 'Cooking oil;Ada Neri;ada@brix.com', undefined],
  ['Cargo;Name;Email', 'Gerente de ventas;Ana Ruiz;ana@brix.es', 'title'],
  ['Cargo;Empresa', 'Ventas;Barro', 'title'],
  ['Internet;Name;Email', 'Fast;Ada Neri;ada@brix.com', undefined],
  ['Internet;Firma', '', 'website'],
])(
  'a header that is also an English word counts only in a list of its language: %s, %s',
  (header, row, field) => {
    const { signals: _, confidence: __, ...mapping } = suggestMapping(header.split(';'), [row.split(';')]);
    const fields = Object.entries(mapping).filter(([, column]) => [column].flat().includes(0));
    expect(fields.map(([name]) => name)).toEqual(field ? [field] : []);
  },
);

test.each([
  ['Contact owner;First Name;Last Name', 'Maya Lindt;Mila;Roth', [1, 2, null]],
  ['Account Owner;Contact ID;Name', 'Maya Lindt;12345;Mila Roth', [null, null, 2]],
  ['Owner;Company', 'Mila Roth;Acme', [null, null, 0]],
])('the owner of a contact is not taken for the contact: %s', (header, row, columns) => {
  const mapping = suggestMapping(header.split(';'), [row.split(';')]);
  expect([mapping.firstName, mapping.lastName, mapping.contactName]).toEqual(columns);
});

test('who looks after several customers is a colleague of the user, and nobody to write to', () => {
  const headers = ['Company name', 'Company owner', 'Company domain name'];
  const rows = ['Eva Roe', 'Tom Hale', 'Eva Roe', 'Eva Roe'].map((owner, at) => [
    `Firm ${'ABCD'[at]}`,
    owner,
    `firm${at}.com`,
  ]);
  const mapping = suggestMapping(headers, rows);
  expect(mapping).toMatchObject({ company: 0, contactName: null, website: 2 });
  expect(guessListType(mapping, rows)).toBe('company');
  const told = { fields: new Map([[1, 'contactName' as const]]), refusals: new Map(), unclear: [] };
  expect(suggestMapping(['Firma', 'Betreuer', 'Webseite'], rows, told)).toMatchObject({ contactName: null });
  const shops = rows.map(([name, , site], at) => [name, `${'ABCD'[at]}. Roe`, site]);
  expect(suggestMapping(headers, shops)).toMatchObject({ contactName: 1 });
  const orders = rows.map(([, name], at) => [`${at}`, name, `${name.split(' ')[0]}@web.example`]);
  expect(suggestMapping(['Bestellung', 'Rechnung an', 'E-Mail'], orders, told)).toMatchObject({
    contactName: 1,
  });
  const houses = suggestMapping(['House', 'Owner name', 'Owner email'], orders);
  expect(houses).toMatchObject({ contactName: 1, email: 2 });
});

test('of several columns with a similar name, the one with addresses is used', () => {
  const headers = ['Company Name for Emails', 'Email', 'LinkedIn Name', 'LinkedIn URL'];
  const row = ['Acme', 'mila@acme.io', 'Mila Roth', 'https://www.linkedin.com/in/mila'];
  expect(suggestMapping(headers, [row])).toMatchObject({ email: 1, linkedinUrl: 3 });
  expect(suggestMapping(headers)).toMatchObject({ email: 0, linkedinUrl: 2 });
});

test('of "Title" and "Job Title", the second one says what somebody does', () => {
  expect(suggestMapping(['Title', 'Name', 'Job Title'], [['Mr.', 'Bo Li', 'Founder']])).toMatchObject({
    title: 2,
  });
  expect(suggestMapping(['Name', 'Title'], [['Bo Li', 'Founder']])).toMatchObject({ title: 1 });
});

test('a row is mapped to its fields, and other useful columns are kept as notes', () => {
  const headers = ['First Name', 'Last Name', 'E-Mail', 'Last Round', 'News', 'Size'];
  const mapping = suggestMapping(headers, [['Mila', 'Roth', 'mila@acme.io', 'Seed', '', '7']]);
  expect(mapping).toMatchObject({ firstName: 0, lastName: 1, email: 2, signals: [3, 4], confidence: 'high' });
  expect(guessListType(mapping)).toBe('contact');
  expect(
    guessListType(mapping, [
      ['', ''],
      ['Mila', 'Roth'],
      ['', ''],
    ]),
  ).toBe('company');
  expect(applyMapping([' Mila', '', 'mila@acme.io', 'Seed', '', '7'], headers, mapping)).toEqual({
    raw: { 'First Name': 'Mila', 'E-Mail': 'mila@acme.io', 'Last Round': 'Seed', Size: '7' },
    contactName: 'Mila',
    contactEmail: 'mila@acme.io',
    signals: 'Last Round: Seed',
    company: null,
    website: null,
    title: null,
    linkedinUrl: null,
    externalRef: null,
    location: null,
  });
});

test.each([
  ['Anna Weber <Anna.Weber@acme.example>', '', 'anna.weber@acme.example'],
  ['peter@acme.example; anna@acme.example', '', 'anna@acme.example'],
  ['anna@acme.example، peter@acme.example', '', 'anna@acme.example'],
  ['mailto:anna@acme.example?subject=Hi', '', 'anna@acme.example'],
  ["'anna@acme.example'.", '', 'anna@acme.example'],
  ["anna.o'neill@acme.example", '', "anna.o'neill@acme.example"],
  ['anna@groß.de', '', 'anna@xn--gro-7ka.de'],
  ['\u200banna＠acme.example', '', 'anna@acme.example'],
  ['anna (at) acme [dot] example', '', 'anna@acme.example'],
  ['', 'anna@acme.example', 'anna@acme.example'],
  ['anna.weber@gmail.com', 'anna@acme.example', 'anna@acme.example'],
  ['peter@acme.example', 'anna.weber@gmail.com', 'anna.weber@gmail.com'],
  ['ask Peter', '', 'ask Peter'],
])('from %j and %j, Anna Weber gets the address %s', (first, second, address) => {
  const headers = ['Name', 'Owner Email', 'Email 1', 'Email 2', 'Email Status'];
  const sample = ['Bo Li', 'me@own.example', 'bo@pots.example', '', 'valid'];
  const mapping = suggestMapping(headers, [sample]);
  const row = ['Anna Weber', 'me@own.example', first, second, 'valid'];
  expect(applyMapping(row, headers, mapping).contactEmail).toBe(address);
});

test('of several web sites the first is used', () => {
  const headers = ['Company', 'Website'];
  const mapping = suggestMapping(headers);
  expect(mapCsvRow(['Five', 'v.io, v.com'], headers, mapping, 0).domain).toBe('v.io');
});

test('city, state and country are joined into one location', () => {
  const headers = ['Name', 'City', 'State', 'Country', 'Company City'];
  const row = ['Mila', 'Fresno', 'CA', 'USA', 'Kiel'];
  expect(applyMapping(row, headers, suggestMapping(headers, [row])).location).toBe('Fresno, CA, USA');
});

test('formulas and placeholders of spreadsheets are not used as values', () => {
  const headers = ['Name', 'Company', 'LinkedIn', 'E-Mail', 'Phone notes'];
  const profile = '=HYPERLINK("https://www.linkedin.com/in/mila";"Mila Roth")';
  const mapping = suggestMapping(headers, [[profile, 'n/a', profile, '="mila@acme.io"', '="0049"']]);
  expect(mapping).toMatchObject({ contactName: 0, company: 1, linkedinUrl: 2, email: 3, signals: [4] });
  const read = (...row: string[]) => applyMapping(row, headers, mapping);
  expect(read(profile, 'n/a', profile, '="mila@acme.io"', '="0049"')).toMatchObject({
    contactName: 'Mila Roth',
    company: null,
    linkedinUrl: 'https://www.linkedin.com/in/mila',
    contactEmail: 'mila@acme.io',
    signals: 'Phone notes: 0049',
  });
  expect(read('=> Mila', '=) Pots', '', '', '== call her')).toMatchObject({
    contactName: '=> Mila',
    company: '=) Pots',
    signals: 'Phone notes: == call her',
  });
  expect(read('Null', '#REF!', '-', 'NULL', '=A1+1')).toMatchObject({
    contactName: 'Null',
    company: null,
    linkedinUrl: null,
    contactEmail: null,
    signals: null,
  });
});
