import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addressesIn } from '../../../src/agents/email-outreach/people/addresses-in.ts';
import {
  detectPatternKey,
  fetchPublicProfile,
  findContacts,
  namePatternCandidates,
  profileSlug,
} from '../../../src/agents/email-outreach/people/people.ts';
import { type Outside, openOutside } from '../../doubles/outside.ts';
import { createProspects } from '../../doubles/prospects/prospects.ts';
import { type Site, type Sites, serveSites } from '../../doubles/sites.ts';
import { ENDS, inThread } from '../../doubles/thread.ts';
import { readSite as readHostileSite } from './hostile-site.ts';
import { researchContext } from './research-setup.ts';

const world = createProspects();
let hostile = '';
const oneHost: Site = ({ url }) =>
  url.hostname.startsWith('www.') ? '<p>a.b@only-www.example</p>' : { status: 500 };
let sites: Sites;
let outside: Outside;
beforeAll(async () => {
  sites = await serveSites({
    ...world.sites,
    'linkedin.com': world.linkedin.site,
    'only-www.example': oneHost,
    'hostile.example': () => hostile,
    'inside.example': () => 'the router: admin@inside.example',
    'leads-inside.example': () => ({ status: 302, headers: { location: 'https://inside.example/' } }),
  });
  outside = openOutside(sites);
  outside.addresses['inside.example'] = '192.168.0.1';
  outside.addresses['www.inside.example'] = '192.168.0.1';
});
afterAll(async () => {
  vi.useRealTimers();
  outside.close();
  await sites.close();
});
beforeEach(() => {
  sites.requests.length = 0;
});

const paths = () => sites.requests.map(({ url }) => url.pathname);
const emailsOf = async (domain: string) =>
  (await findContacts(domain, researchContext().context)).emails.map(
    ({ email, method }) => `${email} ${method}`,
  );

test('reads the phone number, the addresses and the text next to them, but no addresses of machines', async () => {
  const { context, unanswered } = researchContext();
  const contacts = await findContacts('https://www.KestrelFinch.example/about', context);
  expect(contacts).toMatchObject({
    emails: [
      { email: 'nora.finch@kestrelfinch.example', method: 'mailto', confidence: 0.95, foundOn: '/' },
      { email: 'jan@webagency.example', beside: expect.stringContaining('Web design by Pixel & Sons') },
      { email: 'press@finch.example', method: 'scraped', confidence: 0.9, foundOn: '/' },
      { email: 'hello@webagency.example', beside: expect.stringContaining('Web design by Pixel & Sons') },
    ],
    phone: '+1 (555) 201-7788',
    passages: [expect.stringContaining('Nora Finch')],
  });
  const before = paths().length;
  expect(await findContacts('kestrelfinch.example', context)).toEqual(contacts);
  expect([paths().length, unanswered]).toEqual([before, 0]);
});

test('also reads the imprint, in any language', async () => {
  expect(await emailsOf('formwerk.example')).toContain('j.mueller@formwerk.example scraped');
  expect(paths()).toEqual(['/', '/contact', '/contact-us', '/about', '/about-us', '/team', '/imprint']);
});

test('guesses addresses only if the site shows none and the domain accepts mail', async () => {
  hostile = '<p>Nobody here</p>';
  const guesses = ['hello', 'hi', 'contact'].map((role) => `${role}@hostile.example pattern`);
  expect(await emailsOf('hostile.example')).toEqual(guesses);
  outside.mail['hostile.example'] = 'none';
  expect(await emailsOf('hostile.example')).toEqual([]);
});

test('a site that is down does not count as one without addresses, and is read again the next day', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 2, 5) });
  const { context } = researchContext();
  const find = async () => {
    const { emails, missedOn } = await findContacts('formwerk.example', context);
    return [emails[0].method, missedOn];
  };
  world.troubles['formwerk.example'] = 'down';
  expect(await find()).toEqual(['pattern', '2026-03-02']);
  // The site has two names. Each was tried once, and no more.
  expect(paths()).toEqual(['/', '/']);
  world.troubles['formwerk.example'] = undefined;
  expect(await find()).toEqual(['pattern', '2026-03-02']);
  // The agent searches at night, so the next search comes less than a day later.
  vi.setSystemTime(new Date(2026, 2, 3, 2));
  expect(await find()).toEqual(['scraped', undefined]);
  vi.useRealTimers();
});

test('a slow site is not read page by page', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  hostile = '<p>Nobody here</p>';
  const seen = researchContext();
  const { httpsGetText } = seen.context;
  seen.context.httpsGetText = (url) => {
    vi.advanceTimersByTime(14_000);
    return httpsGetText(url);
  };
  const { missedOn } = await findContacts('hostile.example', seen.context);
  expect([paths().length, missedOn]).toEqual([4, expect.any(String)]);
  vi.useRealTimers();
});

test('a site that answers only with "www." is read there', async () => {
  expect(await emailsOf('only-www.example')).toEqual(['a.b@only-www.example scraped']);
});

test('no site can lead into the user’s own network', async () => {
  const seen = researchContext();
  for (const domain of ['inside.example', 'leads-inside.example', 'localhost']) {
    const { emails } = await findContacts(domain, seen.context);
    expect(emails.filter(({ method }) => method !== 'pattern')).toEqual([]);
  }
  expect(
    sites.requests.filter(
      ({ url }) =>
        url.hostname.endsWith('inside.example') &&
        url.hostname !== 'leads-inside.example' &&
        url.hostname !== 'www.leads-inside.example',
    ),
  ).toEqual([]);
});

const readSite = inThread(new URL('./hostile-site.ts', import.meta.url), readHostileSite);

test.each([
  'a'.repeat(490_000),
  'a@'.repeat(240_000),
  'a.'.repeat(240_000),
  '<'.repeat(490_000),
  '<a '.repeat(160_000),
  `<p>${'Ab '.repeat(160_000)}`,
  `<p>${'founder, '.repeat(50_000)}`,
  `<p>${'A'.repeat(490_000)}`,
  'mailto:'.repeat(70_000),
  `tel:${'1 '.repeat(240_000)}`,
  '&'.repeat(490_000),
  '<!--'.repeat(120_000),
  Array.from({ length: 40_000 }, (_, n) => `a${n}@b.co`).join(' '),
  Array.from({ length: 25_000 }, (_, n) => `site by a${n}@b.co`).join(' '),
  `<title>${'<title '.repeat(60_000)}`,
  `<meta ${'a'.repeat(490_000)}>`,
  'We bake. '.repeat(54_000),
])('half a megabyte of nonsense does not keep the application busy (%#)', ENDS, async (page) => {
  await readSite(page);
});

test('finds the same addresses as a regular expression would', () => {
  const pattern = /[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi;
  const texts = [
    'Write to A.b+c@d-e.co.uk, or x@y.',
    'a@b@c.de f@g.h1.io. @z.com .@-.com',
    'a@b.com@d.org two@x.yz.1 three@x..com four@.com five@a.b.c.dd3',
  ];
  for (const text of texts) {
    expect(addressesIn(text)).toEqual((text.match(pattern) ?? []).map((found) => found.toLowerCase()));
  }
});

const guesses = (name: string, known: Parameters<typeof namePatternCandidates>[2] = null) =>
  namePatternCandidates(name, 'a.example', known).map(({ email }) => email.split('@')[0]);

test('builds addresses from a name, with the site’s own pattern first', () => {
  expect(guesses('Mary Jane O’Brien')).toEqual([
    'mary',
    'mary.obrien',
    'mobrien',
    'mary_obrien',
    'm.obrien',
    'obrien',
  ]);
  expect(guesses('José García', 'f.last')[0]).toBe('j.garcia');
  expect(namePatternCandidates('Ann Lee', 'a.example', 'flast')[0]).toMatchObject({ confidence: 0.65 });
  expect([guesses('Cher'), guesses('Иван Petrov')]).toEqual([[], []]);
  expect([guesses('Dr. Łukasz Yıldız')[1], guesses('J. Doe Jr.')[2]]).toEqual(['lukasz.yildiz', 'jdoe']);
  const [{ email }] = namePatternCandidates('Jörg Müller', 'mill.de', 'last');
  expect(email).toBe('mueller@mill.de');
});

test.each([
  ['Prof. Dr. Jonas Brandt', 'jonas.brandt'],
  ['Brandt, Dr. Jonas', 'jonas.brandt'],
  ['Jonas Brandt, CEO', 'jonas.brandt'],
  ['Jonas Brandt MBA', 'jonas.brandt'],
  ['van der Berg, Jan', 'jan.berg'],
  ['Herr Brandt', undefined],
  ['Drew Msgr', 'drew.msgr'],
])('"%s" on a list becomes the address %s', (name, local) => {
  expect(guesses(name, 'first.last')[0]).toBe(local);
});

test.each([
  [['info@a.example', 'j.doe@a.example', 'ann.lee@a.example'], 'f.last'],
  [['ann.lee@b.example', 'ann_lee@a.example'], 'first_last'],
  [['ann.lee@a.example'], 'first.last'],
  [['ann@a.example'], null],
])('the addresses %j have the pattern %j', (emails, key) => {
  const found = emails.map((email) => ({ email, method: 'scraped' as const }));
  expect(detectPatternKey(found, 'a.example')).toBe(key);
});

test('reads headline and summary from a public LinkedIn profile, and does not try again after a login page', async () => {
  const { context } = researchContext();
  world.linkedin.introduce(
    'jane-doe: Jane Doe, 2nd | Founder - Makes "lamps" & light | Riverside | Lumen Works | Talks.',
  );
  const jane = 'https://uk.linkedin.com/in/Jane-Doe/';
  expect(await fetchPublicProfile(jane, context)).toEqual({
    headline: 'Founder - Makes "lamps" & light',
    summary: 'Talks. · Experience: Lumen Works · 500+ connections on LinkedIn.',
  });
  world.linkedin.introduce('login-ova: Olga Loginova, 2nd | Glazier');
  expect(await fetchPublicProfile('https://www.linkedin.com/in/login-ova', context)).toMatchObject({
    headline: 'Glazier',
  });
  world.linkedin.trouble.wall = true;
  const tom = 'https://www.linkedin.com/in/tom';
  expect([await fetchPublicProfile(tom, context), await fetchPublicProfile(tom, context)]).toEqual([
    null,
    null,
  ]);
  expect(await fetchPublicProfile(jane, context)).not.toBeNull();
  expect(paths()).toEqual(['/in/Jane-Doe/', '/in/login-ova', '/in/tom']);
  expect(sites.requests[0].headers.cookie).toBeUndefined();
  expect(profileSlug('https://www.linkedin.com/company/Acme%20&Co/about')).toBe('acme20co');
  expect([profileSlug('https://linkedin.com.evil.example/in/x'), profileSlug('linkedin.com/in/x')]).toEqual([
    null,
    null,
  ]);
});
