/*
 * Checks when a message counts as a request for a link, which drafts may be sent, and how watched
 * and seed profiles are merged into one list.
 */
import { expect, test } from 'vitest';
import { inboundRequestsLink, validDraft } from '../../src/agents/instagram-dm/draft-rules.ts';
import { mergeInstagramDmWatchlist } from '../../src/agents/instagram-dm/watchlist.ts';

// A request is recognised in several languages, while a refusal or a mere mention of links is not.
test.each([
  ['Could you send me the link?', true],
  ['link pls', true],
  ["What's your website?", true],
  ['How do I get started?', true],
  ['where can I try it', true],
  ['mándame el enlace, anda', true],
  ['Hast du mal einen Link?', true],
  ['Schick mir bitte keinen Link', false],
  ["Please don't send me any link", false],
  ['No need to share the website, I found it', false],
  ['I wrote about links today', false],
  ['', false],
])('%j asks for a link: %s', (text, isAsked) => expect(inboundRequestsLink(text)).toBe(isAsked));

const URL = 'https://northwind.example/';

// A link needs both a reply and a request, may appear once and must lead to the product. 80 words
// pass and 81 do not; the single word of 601 characters breaks the other limit.
test.each<[string, { isReply?: boolean; linkRequested?: boolean }, boolean]>([
  ['how do you chase them?', {}, true],
  [' ', {}, false],
  [`look: ${URL}`, {}, false],
  ['i make northwind.example', {}, false],
  ['write to mila@northwind.example', {}, false],
  ['vad gör du t.ex. i EE.UU.?', {}, true],
  ['are you still on Node.js?', {}, false],
  [`look: ${URL}`, { isReply: true }, false],
  [`look: ${URL}`, { isReply: true, linkRequested: true }, true],
  [`look: ${URL} ${URL}`, { isReply: true, linkRequested: true }, false],
  [`look: ${URL} or www.elsewhere.example`, { isReply: true, linkRequested: true }, false],
  ['word '.repeat(80), {}, true],
  ['word '.repeat(81), {}, false],
  ['w'.repeat(601), {}, false],
])('%j with %j may be sent: %s', (text, wish, isValid) => {
  const rules = { isReply: false, linkRequested: false, productUrl: URL, maxWords: 80, maxChars: 600 };
  expect(validDraft(text, { ...rules, ...wish })).toBe(isValid);
});

test('watched profiles are listed once with their latest facts, without the account itself', () => {
  const watched = [{ handle: 'Ann', score: 3 }, { handle: 'me' }, { handle: '@ann', score: 9 }];
  expect(mergeInstagramDmWatchlist(watched, ['ann', 'me', 'cat'], '@Me')).toEqual([
    { handle: 'ann', score: 9 },
    { handle: 'cat', pinned: true, source: 'agent-seed' },
  ]);
});
