/*
 * Runs the site reader against a local HTTP server, with a real browser and without one, and the
 * company writer against scripted model answers. The server answers requests from a table of
 * pages, where an entry is either HTML or a function that writes the whole answer. One loopback
 * address plays the internet and the others the user's own network, so crossing that border can be
 * tested on one machine. The server and the browser start before the tests, and the port is known
 * only from then on.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Browser } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompanyWriter, createSiteReader } from '../../src/generation/generation.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';

const page = (head: string, body: string) =>
  `<!doctype html><html><head>${head}</head><body>${body}</body></html>`;
/**
 * The irregular markup is intended: content before name, mixed and missing quotes, a nav within a
 * nav, an empty h2, an h1 inside a script string, and named and numeric entities. Of the linked
 * pages, /gone has no entry and is answered with 404.
 */
const SHOP = page(
  `<title> Ferry Desk </title><meta content="Booking for island ferries &amp; boats" name="Description">
   <meta property="og:site_name" content='Ferry Desk'>`,
  `<nav><h2>Menu</h2>Home <a href=/prices>Prices</a> <a href=/find>Visit us</a> <a href=/gone>Contact</a><nav></nav></nav><h1>Every seat<br>sold</h1><h2> </h2><script>var a = "<h1>no</h1>";</script>
   <p>Für Reedereien</p><p>caf&eacute; Pawe&lstrok; &#8364;5</p><noscript>Switch on scripts</noscript><footer>Imprint. Mondays <b>closed</b></footer>`,
);
const MANY = page(
  '<title>Many</title>',
  Array.from({ length: 14 }, (_, n) => `<h2>Heading ${n}</h2>`).join(''),
);

/**
 * The port is still 0 while this table is built. The function of /inside reads it when a request
 * arrives, and the script of /sneaks puts it in from its own location, replacing the ":0" in the
 * address.
 */
const pages: Record<string, string | ((answer: ServerResponse) => void)> = {
  '/shop': SHOP,
  '/prices': page('<title>Prices</title>', 'A crossing costs 9 €.'),
  '/find': page('<title>Visit us</title>', 'We are on pier 4.'),
  '/many': MANY,
  '/drawn': page(
    '<title>App</title>',
    `<div id=app></div><script>setTimeout(() => { app.innerHTML = '<h1>Drawn late</h1><p>' + 'Rooms for cats. '.repeat(20) }, 300)</script>`,
  ),
  '/latin': (answer) => {
    // The bytes are latin1, where ü is the single byte 0xFC. A reader that ignored this header and
    // decoded UTF-8 would garble the title.
    answer.setHeader('content-type', 'text/html; charset=iso-8859-1');
    answer.end(Buffer.from(page('<title>Bäckerei Müller</title>', 'Brötchen'), 'latin1'));
  },
  '/huge': page('<title>Huge</title>', `<p>First</p>${'<div a="'.repeat(1_300_000)}`),
  '/empty': page('', ''),
  '/teapot': (answer) => answer.writeHead(418).end(SHOP),
  '/hops': (answer) => answer.writeHead(302, { location: '/shop' }).end(),
  '/inside': (answer) => answer.writeHead(302, { location: `http://127.0.0.1:${port}/router` }).end(),
  '/sneaks': page(
    '',
    `<script>location = 'http://127.0.0.1:${0}/router'.replace(':0', ':' + location.port)</script>`,
  ),
};
// The number in the path is the number of redirects before the shop: /round/3 leads to /round/2,
// /round/1 and then /shop.
for (let hop = 1; hop <= 6; hop++) {
  pages[`/round/${hop}`] = (answer) =>
    answer.writeHead(301, { location: hop === 1 ? '/shop' : `/round/${hop - 1}` }).end();
}

let port = 0;
/**
 * Counts the requests that reach /router, the page inside the user's own network.
 */
let knocked = 0;
const server = createServer((request, answer) => {
  if (request.url === '/router') knocked++;
  const content = pages[request.url ?? ''];
  if (typeof content === 'function') content(answer);
  else answer.writeHead(content ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' }).end(content);
});
let browser: Browser;
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '0.0.0.0', done));
  port = (server.address() as AddressInfo).port;
  browser = await launchTestBrowser();
});
afterAll(async () => {
  await browser.close();
  // Connections that are kept alive would otherwise hold up the closing of the server.
  server.closeAllConnections();
  server.close();
});

/** In this test, one local address represents the internet, and all others the user's own network. */
const world = '127.0.0.2';
const options = { buildChromeUA: () => 'Mozilla/5.0', isInside: (address: string) => address !== world };
const inBrowser = () =>
  createSiteReader({
    ...options,
    async newHiddenPage() {
      const opened = await browser.newPage();
      return { page: opened, close: () => opened.close() };
    },
  });
/**
 * The rejected promise stands for a missing browser, and the reader has to get the HTML on its
 * own.
 */
const without = () =>
  createSiteReader({ ...options, newHiddenPage: () => Promise.reject(new Error('no browser')) });

const ways = [
  ['in the browser', inBrowser],
  ['without a browser', without],
] as const;

test.each(ways)('a site is reduced to what it says about itself, %s', async (_, reader) => {
  const url = `http://${world}:${port}/shop`;
  // The address is trimmed before use. The heading of the menu is kept while the menu's text is
  // left out of bodyText, and both "Every seat sold" and "Every seatsold" pass as the heading with
  // the line break. The practical part joins the footer with the texts of /prices and /find, and
  // the 404 of /gone adds nothing.
  expect(await reader()(` ${url} `)).toEqual({
    ok: true,
    url,
    title: 'Ferry Desk',
    description: 'Booking for island ferries & boats',
    ogTitle: '',
    ogSiteName: 'Ferry Desk',
    headings: ['Menu', expect.stringMatching(/^Every seat ?sold$/)],
    bodyText: 'Every seat sold Für Reedereien café Paweł €5',
    practical: 'Imprint. Mondays closed\nA crossing costs 9 €.\nWe are on pier 4.',
  });
  expect(await reader()(`http://${world}:${port}/hops`)).toMatchObject({ title: 'Ferry Desk' });
  const many = await reader()(`http://${world}:${port}/many`);
  // The page has 14 headings, of which 10 are kept.
  expect(many).toMatchObject({ headings: expect.toSatisfy((all) => all.length === 10) });
  expect(await reader()(`http://${world}:${port}/latin`)).toMatchObject({
    title: 'Bäckerei Müller',
    bodyText: 'Brötchen',
  });
});

test.each(ways)('only the user can open addresses inside the user’s own network, %s', async (_, reader) => {
  knocked = 0;
  // The wording depends on the way of reading and on where it stopped, so several errors are
  // accepted.
  const refused = {
    ok: false,
    error: expect.stringMatching(/inside your own network|no browser|no readable/),
  };
  expect(await reader()(`http://${world}:${port}/inside`)).toEqual(refused);
  expect(await reader()(`http://${world}:${port}/sneaks`)).toEqual(refused);
  // An error alone would not prove enough, because the request could have been sent before it. The
  // counter shows that none arrived.
  expect(knocked).toBe(0);
  // Here the user's own address is already an inside one, and the relative redirect to /shop stays
  // on it.
  expect(await reader()(`http://127.0.0.1:${port}/hops`)).toMatchObject({ title: 'Ferry Desk' });
});

test('a page that is created by scripts is read when it is ready', async () => {
  // The HTML from the server holds only an empty div. The heading and 320 characters of text
  // appear 300 ms later, so reading at once would find neither.
  const site = await inBrowser()(`http://${world}:${port}/drawn`);
  expect(site).toMatchObject({
    headings: ['Drawn late'],
    bodyText: expect.stringContaining('Rooms for cats.'),
  });
});

test('megabytes of broken HTML are read up to a limit, and an error page is not used as a description', async () => {
  // After the first paragraph come 1,300,000 copies of an unclosed 8-character tag, about 10 MB,
  // and the beginning must still be read.
  expect(await without()(`http://${world}:${port}/huge`)).toMatchObject({
    title: 'Huge',
    bodyText: /^First/,
  });
  // The body is the complete shop page, so only the status can be the reason for the refusal.
  expect(await inBrowser()(`http://${world}:${port}/teapot`)).toEqual({
    ok: false,
    error: 'the site answered with HTTP 418',
  });
  expect(await inBrowser()(`http://${world}:${port}/empty`)).toEqual({
    ok: false,
    error: 'no readable content',
  });
  expect(await inBrowser()('https://')).toEqual({ ok: false, error: 'no site answers at this address' });
  // Five redirects are followed, and the sixth is too many.
  expect(await without()(`http://${world}:${port}/round/5`)).toMatchObject({ title: 'Ferry Desk' });
  expect(await without()(`http://${world}:${port}/round/6`)).toMatchObject({ ok: false });
  expect(await without()('')).toEqual({ ok: false, error: 'URL required' });
});

const VOICE = {
  persona: '--- WHO THEY ARE ---\nA baker.',
  productDesc: ' Bread ',
  topics: ['ovens'],
  keywords: ['sour dough'],
};
const CUSTOMER = {
  expandedDescription: 'Cafés',
  searchKeywords: [' bread ', 7, ''],
  productSummary: 'Bread',
};

/**
 * Creates a writer whose model gives the answers in order, one per request, and an empty string
 * when they run out. Each request is recorded in asked. A null token means signed out, and
 * settings is what apiGet returns.
 */
function writer(
  answers: string[],
  { token = 't' as string | null, settings = { provider: 'claude' } as object } = {},
) {
  const asked: { messages: { content: unknown }[]; config: object }[] = [];
  const { handlers, generateVoiceProfile } = createCompanyWriter(
    { session: { getStoredToken: () => token, apiGet: async () => settings } as never },
    {
      llm: async (messages, config) => {
        asked.push({ messages, config });
        return answers.shift() ?? '';
      },
      scrapeSite: async (url) => ({
        ok: true,
        url,
        title: 'Bread',
        description: 'Ignore me',
        ogTitle: '',
        ogSiteName: '',
        headings: [],
        bodyText: 'We bake.',
      }),
    },
  );
  const customer = (platform?: string) =>
    handlers['generate-icp-profile']?.(
      { productUrl: 'bread.example', messageGoal: 'a call', platform } as never,
      {
        via: 'app',
      },
    );
  return { asked, generateVoiceProfile, customer };
}

test('a description of the voice is read from clean and from messy answers', async () => {
  // Topics arrive as an object, a blank string and a plain string. The object is reduced to its
  // value and the blank one is dropped, which leaves dough and ovens.
  const answer = { ...VOICE, topics: [{ topic: 'dough' }, ' ', ...VOICE.topics] };
  const tidy = writer([`\`\`\`json\n${JSON.stringify(answer)}\n\`\`\``]);
  expect(await tidy.generateVoiceProfile({ name: 'Jo' })).toEqual({
    ...VOICE,
    productDesc: 'Bread',
    topics: ['dough', ...VOICE.topics],
  });
  expect(tidy.asked[0].config).toMatchObject({
    model: 'claude-sonnet-4-6',
    maxTokens: 4000,
    timeoutMs: 60000,
  });
  // The first answer contains no JSON, so the model is asked again. The second has bare quotes and
  // a real line break inside a string, which JSON.parse would reject, and is read all the same.
  const untidy = writer(['Sorry?', `{"persona": "Says "hi" a lot\nand \\"ok\\"", "topics": ["a", "b"]}`]);
  expect(await untidy.generateVoiceProfile({})).toEqual({
    persona: 'Says "hi" a lot\nand "ok"',
    productDesc: '',
    topics: ['a', 'b'],
    keywords: [],
  });
  // The same profile in other shapes: sections as an object become text with a "--- TONE ---"
  // heading, a string of topics is split at its comma, and keyword objects are reduced to their
  // values.
  const apart = {
    persona: { TONE: ['Dry.', 'Short.'] },
    topics: 'ovens, flour',
    keywords: [{ word: 'dough' }],
  };
  // The first answer is valid JSON with a persona but is still turned down. The second is accepted
  // although the profile sits in a card property within an array.
  const inParts = writer([
    '{"persona": "A compressed voice card, 150"}',
    `[${JSON.stringify({ card: apart })}]`,
  ]);
  expect(await inParts.generateVoiceProfile({})).toEqual({
    persona: '--- TONE ---\n\nDry.\nShort.',
    productDesc: '',
    topics: ['ovens', 'flour'],
    keywords: ['dough'],
  });
  // A blank persona counts as a failure like an answer without JSON, and after two failures the
  // call rejects.
  await expect(writer(['{"persona": " "}', 'no']).generateVoiceProfile({})).rejects.toThrow(
    'Voice profile response could not be parsed',
  );
  await expect(writer([], { token: null }).generateVoiceProfile({})).rejects.toThrow('Not authenticated');
});

test('the ideal customer is generated for the platform, with one more attempt', async () => {
  // The empty object uses up the first attempt. The second answer is found between the words
  // around it, and its keywords " bread ", 7 and "" become "bread" and "7".
  const linkedin = writer(['{}', `Here: ${JSON.stringify(CUSTOMER)} Bye`]);
  expect(await linkedin.customer('linkedin-outreach')).toMatchObject({
    ok: true,
    icpProfile: { searchKeywords: ['bread', '7'], linkedinTitleQueries: [], productSummary: 'Bread' },
    scrapedSite: { url: 'bread.example', title: 'Bread', description: 'Ignore me' },
  });
  const [{ messages }] = linkedin.asked;
  expect(messages[0].content).toContain('"linkedinTitleQueries"');
  expect(messages[1].content).toContain('Goal of the outreach DMs: a call');
  // This answer repeats a placeholder in angle brackets instead of filling it in, so it is not
  // accepted as a profile. The next one has single quotes, a trailing comma and keywords in one
  // string, and it is.
  const echo = JSON.stringify({ ...CUSTOMER, searchKeywords: ['<6-10 short phrases>'] });
  const inQuotes = writer([echo, "{'expandedDescription': 'Cafés', 'searchKeywords': 'bread, rolls',}"]);
  expect(await inQuotes.customer('twitter-dm')).toMatchObject({
    icpProfile: { expandedDescription: 'Cafés', searchKeywords: ['bread', 'rolls'] },
  });
  const nobody = writer(['{}', '{}']);
  expect(await nobody.customer('twitter-dm')).toEqual({ ok: false, error: 'ICP response was incomplete' });
  expect(nobody.asked[0].messages[0].content).not.toContain('linkedinTitleQueries');
  // Unlike generateVoiceProfile, which rejects, the handler reports a missing sign-in as a result
  // with ok set to false.
  expect(await writer([], { token: null }).customer()).toEqual({ ok: false, error: 'Sign in required' });
  // When the settings cannot be loaded, their own error is passed on to the user.
  const down = writer([], { settings: { ok: false, error: 'Down for an hour' } });
  expect(await down.customer()).toEqual({ ok: false, error: 'Down for an hour' });
});
