/*
 * Checks how log entries of many platforms, each with its own field names, become records of one
 * common shape, and how a recipient's name is reduced to a key for comparison. The cases go
 * through a helper that supplies a default entry and agent, so each states only what matters to
 * it. Most compare just the listed fields; the first test pins down a complete record.
 */
import { expect, test } from 'vitest';
import {
  type Agent,
  normalizeRecipient,
  normalizeRunEntry,
  type PlatformKey,
  type StateLogEntry,
} from '../../src/shared/shared.ts';

const at = '2026-03-05T10:00:00.000Z';

/**
 * The given fields are spread last and replace the defaults, even when they are undefined. That is
 * how the Instagram case removes the time and gets a `ts` of 0.
 */
function normalized(platform: PlatformKey, entry: Partial<StateLogEntry>, agent: Partial<Agent> = {}) {
  return normalizeRunEntry({ type: 'reply', at, ...entry }, { id: 'a1', platform, ...agent });
}

test('a reply is recorded with its recipient, its address and the text that it answers', () => {
  // The entry has no link or thread of its own, so postUrl falls back to the address of the
  // answered post, and a thread of one parent is built from the author and the target text.
  const entry = { author: '@Jane', reply: 'Hi', repliedToUrl: 'https://x.com/1', targetText: 'Help' };
  expect(normalized('twitter-reply', entry, { personaName: 'Ann', twitterHandle: 'ann' })).toEqual({
    platform: 'twitter-reply',
    agentId: 'a1',
    agentName: 'Ann',
    handle: 'ann',
    type: 'reply',
    content: 'Hi',
    postUrl: 'https://x.com/1',
    repliedToUser: '@Jane',
    repliedToUrl: 'https://x.com/1',
    targetText: 'Help',
    targetTitle: '',
    ts: Date.parse(at),
    thread: [{ role: 'parent', author: '@Jane', title: '', text: 'Help' }],
    model: 'qwen3:14b',
    isTrial: false,
    status: 'posted',
    channel: 'x',
    method: 'public',
    recipient: '@Jane',
    recipientKey: 'jane',
  });
});

test.each<[PlatformKey, Partial<StateLogEntry>, string]>([
  ['twitter-post', { tweet: 'Hi', url: 'https://x.com/ann/status/1' }, 'https://x.com/ann/status/1'],
  ['threads-post', { post: 'Hi' }, 'https://www.threads.com/@ann'],
])('a link leads to what %s has published', (platform, entry, postUrl) => {
  const agent = { twitterHandle: 'ann', threadsHandle: '@ann' };
  expect(normalized(platform, { type: 'post', ...entry }, agent)).toMatchObject({ content: 'Hi', postUrl });
});

test('a person on LinkedIn is the same in comments and in messages', () => {
  // The key comes from the profile address, decoded and in lower case, and not from the displayed
  // name, which has a space instead of the hyphen.
  const entry = {
    type: 'comment',
    author: 'Jürgen Weiss',
    profileUrl: 'https://www.linkedin.com/in/J%C3%BCrgen-Weiss/',
  };
  expect(normalized('linkedin-comment', entry)).toMatchObject({
    recipient: 'Jürgen Weiss',
    recipientKey: 'jürgen-weiss',
  });
});

test('the recipient of a Reddit reply is the person in the thread, not the subreddit', () => {
  // With only a subreddit known, it is shown as the recipient, but its key is empty because a
  // community is not a person.
  const entry = { subreddit: 'SaaS', reply: 'Try this', url: 'https://reddit.com/1' };
  expect(normalized('reddit-reply', entry)).toMatchObject({
    repliedToUser: 'r/SaaS',
    recipient: 'r/SaaS',
    recipientKey: '',
  });

  // The last entry with a named author counts: the deleted one is skipped, and Alice wins over
  // Bob, who started the thread.
  const thread: StateLogEntry['thread'] = [
    { role: 'root', author: 'u/Bob', text: 'Question' },
    { role: 'parent', author: 'u/Alice', text: 'Me too' },
    { role: 'parent', author: '', text: 'deleted' },
  ];
  expect(normalized('reddit-reply', { ...entry, thread })).toMatchObject({
    thread,
    recipient: 'u/Alice',
    recipientKey: 'alice',
  });
});

// The type of an entry matters beside its platform: a reply logged under 'reddit-post' gets the
// method 'public', a post gets 'content'. Drafts keep their content empty, as does the recipient
// of the message draft despite its handle.
test.each<[PlatformKey, Partial<StateLogEntry>, object]>([
  [
    'twitter-post',
    { type: 'post', tweet: 'News', tweetUrl: 'https://x.com/2' },
    { content: 'News', postUrl: 'https://x.com/2', method: 'content', recipient: '' },
  ],
  [
    'github-twitter',
    { type: 'github-post', tweet: 'v2 is out' },
    { content: 'v2 is out', platform: 'twitter-post', channel: 'x', method: 'content' },
  ],
  [
    'github-twitter',
    { reply: 'Thanks', author: 'bob', repliedToUrl: 'https://x.com/3' },
    { content: 'Thanks', postUrl: 'https://x.com/3', method: 'public', recipientKey: 'bob' },
  ],
  [
    'reddit-post',
    { type: 'post', title: 'How we did it', post: 'So', url: 'https://reddit.com/2' },
    { content: 'So', targetTitle: 'How we did it', postUrl: 'https://reddit.com/2', method: 'content' },
  ],
  [
    'reddit-post',
    { reply: 'Good point', author: 'u/Cem', subreddit: 'SaaS', repliedToUrl: 'https://reddit.com/2' },
    { content: 'Good point', recipientKey: 'cem', method: 'public' },
  ],
  [
    'facebook',
    { type: 'comment', comment: 'Nice', author: 'Dee', postUrl: 'https://fb.com/1', captionSnippet: 'Cake' },
    { content: 'Nice', repliedToUrl: 'https://fb.com/1', targetText: 'Cake', recipient: 'Dee' },
  ],
  [
    'twitter-dm',
    { type: 'dm-draft', draft: 'Hi', handle: 'eve' },
    { content: '', method: 'dm', recipient: '' },
  ],
  [
    'email-outreach',
    { type: 'email-draft', draft: 'Hi' },
    { content: '', method: 'email', channel: 'email' },
  ],
  ['instagram', { at: undefined }, { ts: 0 }],
  [
    'linkedin-comment',
    { comment: 'Yes', author: null as unknown as string },
    { repliedToUser: '', recipient: '', thread: undefined },
  ],
])('an entry of %s: %j', (platform, entry, expected) => {
  expect(normalized(platform, entry)).toMatchObject(expected);
});

// Spaces, capitals and the prefixes @ and u/ do not distinguish people. A subreddit or a missing
// value gives an empty key.
test.each([
  ['x', ' @Jane ', 'jane'],
  ['reddit', 'u/Bob', 'bob'],
  ['reddit', 'r/SaaS', ''],
  ['email', ' Jo@Acme.COM ', 'jo@acme.com'],
  ['x', undefined, ''],
])('on %s, %j means the recipient %j', (channel, value, key) => {
  expect(normalizeRecipient(channel, value)).toBe(key);
});
