// Decisions of agents on X and Threads that need no page.

import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  askForVersions,
  cooldown,
  minutesToNextPost,
  pickPost,
  readVersions,
  wholeSentences,
} from '../../src/agents/common/common.ts';
import { loadState as loadLinkedInComments } from '../../src/agents/linkedin-comment/state.ts';
import { loadState as loadLinkedInPosts } from '../../src/agents/linkedin-post/state.ts';
import { loadState as loadRedditMessages } from '../../src/agents/reddit-dm/state.ts';
import { loadState as loadRedditPosts } from '../../src/agents/reddit-post/state.ts';
import { loadState as loadThreadsState } from '../../src/agents/threads/state.ts';
import { writeReply as writeOnThreads } from '../../src/agents/threads/writing-replies.ts';
import { charLimit, countedLength, inCharacters } from '../../src/agents/x/post-length.ts';
import { loadState } from '../../src/agents/x/state.ts';
import { writePosts } from '../../src/agents/x/writing-posts.ts';
import { writeReply as writeOnX } from '../../src/agents/x/writing-replies.ts';
import type { ChatMessage } from '../../src/generation/generation.ts';
import { DAY, HOUR, MINUTE, todayKey } from '../../src/shared/shared.ts';
import { writeWhole } from '../../src/store/store.ts';
import { temporaryFolder } from '../store/temporary.ts';

/**
 * A negative number gives a time in the future.
 */
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();

// Both loaders read the same stored object, which contains both counters, and each row names the
// one that its loader must set to 0.
test.each([
  ['tweetCount', loadState],
  ['threadPostCount', loadThreadsState],
])(
  'a new day begins with a %s of 0, and keeps the people whom the agent has answered and its own posts',
  (counter, load) => {
    const file = join(temporaryFolder(), 'state.json');
    const stored = {
      date: '2026-01-01',
      tweetCount: 5,
      threadPostCount: 5,
      replySearchOffset: 2,
      lastActionAt: ago(1),
      repliedPostIds: { young: ago(3), old: ago(40), odd: 'x' },
      interactedUsersAt: { ann: ago(8) },
      ownedPosts: [{ postId: '1' }],
      postedCommitShas: ['a'],
      log: [{ type: 'post' }],
    };
    writeWhole(file, JSON.stringify(stored));
    const state = load(file);
    expect(state).toMatchObject({ date: todayKey(), replySearchOffset: 2, lastActionAt: null, log: [] });
    // Three days is recent enough to be kept and 40 days is not. The entry 'x' is no date and is
    // dropped as well.
    expect(Object.keys(state.repliedPostIds)).toEqual(['young']);
    expect(state).toMatchObject({
      interactedUsersAt: {},
      ownedPosts: [{ postId: '1' }],
      postedCommitShas: ['a'],
    });
    expect(state).toHaveProperty(counter, 0);
    // A file that is not valid JSON leads to a fresh state instead of an error.
    writeWhole(file, '{');
    expect(load(file)).toMatchObject({ replySearchOffset: 0, ownedPosts: [] });
  },
);

const USED = { recentResearchUrls: ['https://a.example'], recentResearchTitles: ['A'] };

// The third column must survive the change of day. The optional fourth lists counters that start
// again at 0. The same name can be in either: `keywordOffset` is reset for comments on LinkedIn
// but kept for messages on Reddit.
test.each([
  ['posts on X', loadState, { engagementQueryOffset: 1, ...USED }],
  ['posts on Threads', loadThreadsState, USED],
  ['posts on LinkedIn', loadLinkedInPosts, { topicOffset: 1, ...USED }],
  ['comments on LinkedIn', loadLinkedInComments, {}, { keywordOffset: 1 }],
  ['messages on Reddit', loadRedditMessages, { keywordOffset: 1 }, { globalKeywordOffset: 1 }],
])(
  '%s: what is kept on a new day, and what is reset',
  (_, load, kept, left: Partial<Record<string, number>> = {}) => {
    const file = join(temporaryFolder(), 'state.json');
    writeWhole(file, JSON.stringify({ ...kept, ...left, date: '2026-01-01' }));
    // Turns the stored counters into the expected ones, for example { keywordOffset: 1 } into {
    // keywordOffset: 0 }.
    const begun = Object.fromEntries(Object.keys(left).map((name) => [name, 0]));
    expect(load(file)).toMatchObject({ ...kept, ...begun, date: todayKey() });
  },
);

// With the clock at 2099, entries from three days ago look decades old. If they were pruned, the
// agent would lose its record of them for good, even after the clock is corrected.
test.each([
  ['answered posts on X', loadState, { repliedPostIds: { a: ago(3) } }],
  ['people on LinkedIn', loadLinkedInComments, { interactedProfiles: { ann: { at: ago(3) } } }],
  [
    'own posts on Reddit',
    loadRedditPosts,
    { publishedPosts: [{ url: 'a', publishedAt: Date.now() - 3 * DAY }] },
  ],
])('%s are not forgotten while the clock is decades ahead', (_, load, remembered) => {
  const file = join(temporaryFolder(), 'state.json');
  writeWhole(file, JSON.stringify({ ...remembered, date: todayKey() }));
  // Only `Date` is replaced, so real timers keep running. The file above was written with the real
  // date, which makes this load a change of day too.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2099) });
  // Registered before the expectation, so the real clock returns even if the test fails.
  onTestFinished(() => void vi.useRealTimers());
  expect(load(file)).toMatchObject(remembered);
});

test('a clock that was set back does not make an agent wait', () => {
  expect(cooldown({ lastActionAt: ago(0) })).toMatch('Cooldown: ');
  // The last action lies a day ahead, as after a clock was set back. Counting from it would block
  // the agent for more than a day.
  expect(cooldown({ lastActionAt: ago(-1) })).toBeUndefined();
});

// The numbers are positions: 0 ann, 1 bob, 2 cat. In the first row, `others` shrinks to bob: 2 is
// the pick itself, the second 1 is a duplicate, 7 is out of range and "x" is no number. In the
// fourth, cat is political, so bob moves up and ann remains as the alternative. In the last, "[2]"
// still counts as 2, and nobody is left.
test.each([
  ['{"pick": 2, "reason": "", "others": [1, 2, 1, 7, "x"]}', 'cat', ['bob']],
  ['{"pick": 2, "reason": ""}', 'cat', []],
  ['{"pick": -1, "reason": "", "others": [0]}', undefined, ['ann']],
  ['{"political": [2], "pick": 2, "reason": "", "others": [2, 1, 0]}', 'bob', ['ann']],
  ['{"political": ["[2]"], "pick": 2, "reason": ""}', undefined, []],
])(
  'after the answer %j, only posts that the model chose are used as alternatives',
  async (answer, picked, standIns) => {
    const posts = ['ann', 'bob', 'cat'].map((author) => ({ author, text: 'Hello' }));
    const work = { chat: async () => answer, config: {}, persona: { name: 'Ada', bio: '' } };
    const found = await pickPost(work as never, posts, { platformLabel: 'tweets' });
    expect(found.post?.author).toBe(picked);
    expect(found.standIns.map(({ author }) => author)).toEqual(standIns);
  },
);

test('X counts every link as 23 characters, and Premium accounts get slightly more room', () => {
  const link = `https://a.example/${'x'.repeat(42)}`;
  // The link has 60 characters but counts as 23, so the sum is 250 + 1 + 23 = 274, which is within
  // 280. By its real length the text would have 311.
  expect(countedLength(`${'a'.repeat(250)} ${link}`, link)).toBe(274);
  // The link is passed but does not occur in the text, so nothing is added for it.
  expect(countedLength('a'.repeat(250), link)).toBe(250);
  expect([charLimit(), charLimit({ twitterPremium: true })]).toEqual([280, 400]);
});

// Japanese characters count double on X, so a limit of 250 leaves room for 125. Some Latin words
// in the sample do not change that, and Cyrillic with an emoji keeps the full number.
test.each([
  ['Knives, and how to keep them sharp', 250],
  ['Ножи и как их точить 🔪', 250],
  ['青山刃物製作所の包丁。Shop: Osaka', 125],
  ['', 250],
])('250 characters on X are for a text like %j %i', (sample, characters) => {
  expect(inCharacters(250, sample)).toBe(characters);
});

// Empty parts are dropped, and so is a part that consists only of a heading such as "# VERSION 1".
// "Posting 3 times" resembles a heading but must stay whole. The last row has one version too
// many, and its bare numbers are content, not labels.
test.each([
  ['One.\n@@@---@@@\n\n@@@---@@@\nTwo.', ['One.', 'Two.']],
  ['# VERSION 1\n@@@---@@@\n**POST 2**\nTwo.\n@@@---@@@\nOption 3 - Three.', ['Two.', 'Three.']],
  ['Posting 3 times a day is too much.', ['Posting 3 times a day is too much.']],
  ['1\n@@@---@@@\n2\n@@@---@@@\n3\n@@@---@@@\n4', ['1', '2', '3']],
])('%j contains the versions %j', (answer, versions) => {
  expect(readVersions(answer, 3)).toEqual(versions);
  expect(askForVersions(3)).toContain('exactly 3 distinct versions');
});

// The dots in "3.50" and "5. März" do not end a sentence. If not even the first sentence fits, the
// result is empty rather than a fragment.
test.each([
  ['Short enough', 20, 'Short enough'],
  ['It costs 3.50 now. Nobody knows why', 30, 'It costs 3.50 now.'],
  ['A first sentence that is too long. Two.', 20, ''],
  ['Offen. Ab dem 5. März wieder täglich', 20, 'Offen.'],
])('of %j, this much fits into %d characters: %j', (text, limit, kept) =>
  expect(wholeSentences(text, limit)).toBe(kept),
);

/**
 * 18 + 300 + 4 = 322 characters, more than the 280 that a normal account has. The third rewrite
 * below has 8 + 285 + 4 = 297 and is still too long.
 */
const LONG = `A short sentence. ${'word '.repeat(60)}end.`;

test.each([
  ['a rewrite that fits', 'Rewritten.', 'Rewritten.'],
  ['its own whole sentences if the rewrite fails', new Error('No.'), 'A short sentence.'],
  ['the whole sentences of a rewrite that is still too long', `Better. ${'word '.repeat(57)}end.`, 'Better.'],
])('a post that is too long becomes %s', async (_, rewrite, post) => {
  const work = {
    persona: { name: 'Ada', bio: '' },
    config: { replyTone: '' },
    memoryFile: '',
    book: { latestTexts: () => [] },
    emit: () => {},
    // The beginning of the first message tells the two requests apart: a prompt that starts with
    // "Rewrite" gets the rewrite, and each other one gets the long post.
    async chat([{ content }]: ChatMessage[]) {
      if (!String(content).startsWith('Rewrite')) return `<text>${LONG}</text>`;
      if (rewrite instanceof Error) throw rewrite;
      return `<text>${rewrite}</text>`;
    },
  };
  expect(await writePosts(work as never, { topic: 'x' }, 1)).toEqual([post]);
});

const writing = (...answers: string[]) => {
  // Hands out the answers in order, then empty strings. As a mock it also records the messages, so
  // tests can read what the model was told.
  const chat = vi.fn(async (_messages: ChatMessage[]) => answers.shift() ?? '');
  const config = { provider: 'ollama', replyTone: '', agentGoal: '', brandMentionMode: 'off' };
  const book = { latestTexts: () => [] };
  const work = { chat, config, persona: { name: 'Ada', bio: '' }, memoryFile: '', book, emit: () => {} };
  return { chat, work: work as never };
};
const QUESTION = { author: 'mila', text: 'How do you find customers?' };

test.each([
  ['X', writeOnX],
  ['Threads', writeOnThreads],
])('a reply on %s that contains a foreign link is written again', async (_site, write) => {
  const { chat, work } = writing('{"reply": "Try otto-tools.com"}', '{"reply": "Ask them, @mila."}');
  expect(await write(work, QUESTION)).toMatchObject({ text: 'Ask them, @mila.' });
  expect(String(chat.mock.calls[1][0].at(-1)?.content)).toContain('it names otto-tools.com');
});

test.each([false, true])(
  'people who will get a message later (%s) are not told about the product before',
  async (isBefore) => {
    const { chat, work } = writing('{"reply": "Ask them."}');
    const { config, ...others } = work as { config: object };
    const more = {
      brandMentionMode: 'aggressive',
      mentionPhrase: 'Try it.',
      relationshipSelection: isBefore,
    };
    await writeOnX({ ...others, config: { ...config, ...more } } as never, QUESTION);
    // Even in the aggressive mode, the phrase must be missing from the first prompt if a message
    // is to follow later.
    expect(String(chat.mock.calls[0][0][0].content).includes('Try it.')).toBe(!isBefore);
  },
);

// The separator may stand inside one pair of tags or between two, and both forms give the same
// versions.
test.each([
  '<text>Ask them.\n@@@---@@@\nCall them.</text>',
  '<text>Ask them.</text>\n@@@---@@@\n<text>Call them.</text>',
])('two versions of a post are read from %j', async (answer) => {
  expect(await writePosts(writing(answer).work, { topic: 'x' }, 2)).toEqual(['Ask them.', 'Call them.']);
});

test('a post in which the model speaks about itself is written again', async () => {
  const { chat, work } = writing(
    '<text>As a large language model I like customers.</text>',
    '<text>Ask them.</text>',
  );
  expect(await writePosts(work, { topic: 'x' }, 1)).toEqual(['Ask them.']);
  expect(chat).toHaveBeenCalledTimes(2);
});

test.each([
  [4, 25, 0],
  [4, 40, 40],
  [0.25, 4, 0],
  [0.25, 6, 6],
  // The day before, the computer was only on in the evening.
  [24, 11 * 60, 0],
  [24, 20 * 60, 20 * 60],
])('with a post every %d hours, a run that is %d minutes early waits for %d', (hours, early, expected) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-08T09:00') });
  onTestFinished(() => void vi.useRealTimers());
  // The last post is set `early` minutes short of the interval. For 4 hours and 25 minutes it was
  // 215 minutes ago, which is close enough to post now. For 24 hours and 11 early hours it was at
  // 20:00 the evening before, which is accepted too, while 20 early hours mean 05:00 the same day,
  // so the run waits for all 1200 minutes.
  const lastPostAt = new Date(Date.now() - hours * HOUR + early * MINUTE).toISOString();
  expect(minutesToNextPost(hours * HOUR, lastPostAt)).toBe(expected);
});
