/*
 * Checks how agent records and defaults travel between the store and config.json. Each test takes
 * a store from temporaryStore, fills the file either with raw content or through the store, and
 * compares what is loaded with what the file then holds. Loading is not a plain read: it converts
 * old layouts, repairs records and can write the result back, so the order of putting, loading and
 * reading the file matters. Passing the userDataDir of one store to a second one opens the same
 * files afresh, without anything the first store keeps in memory.
 */
import { mkdirSync, readdirSync, rmdirSync, statSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent } from '../../src/shared/shared.ts';
import { keychain, temporaryStore } from './temporary.ts';

/**
 * The cast admits records that the type would reject, such as incomplete ones. As `more` is spread
 * last, it could also replace the id or the platform.
 */
const agent = (id: string, platform: string, more = {}) => ({ id, platform, ...more }) as Agent;

test('agents and defaults are stored independently', () => {
  const { store, json } = temporaryStore();
  expect(store.loadAgents()).toEqual([]);
  // The ids are out of alphabetical order and one record has a field that no type here declares,
  // so the file must keep both the order and unknown fields.
  store.saveAgents([agent('b', 'linkedin-post'), agent('a', 'linkedin-post', { unknown: [1] })]);
  store.saveDefaults({ learningMode: 'cautious' });
  // This save comes after saveDefaults, so the file shows that writing one part leaves the other
  // in place.
  store.saveAgents([...store.loadAgents(), agent('c', 'linkedin-post')]);
  expect(json('config.json')).toEqual({
    version: 2,
    accountBook: true,
    agents: [
      { id: 'b', platform: 'linkedin-post' },
      { id: 'a', platform: 'linkedin-post', unknown: [1] },
      { id: 'c', platform: 'linkedin-post' },
    ],
    defaults: { learningMode: 'cautious' },
  });
  // Empty defaults remove the property from the file instead of leaving an empty object there, and
  // loading still gives an object.
  store.saveDefaults({});
  expect(store.loadDefaults()).toEqual({});
  expect(json('config.json')).not.toHaveProperty('defaults');
});

test('the store knows whether a version without the account book was the last to write', () => {
  const { store, json, put, userDataDir } = temporaryStore();
  // Opens another store for each question, so the answer comes from the file as it is at that
  // moment and not from what the first store remembers.
  const wasWithoutBook = () => temporaryStore({ userDataDir }).store.wasWithoutBook;
  expect(store.wasWithoutBook).toBe(false);
  store.saveAgents([agent('a', 'linkedin-post')]);
  expect(wasWithoutBook()).toBe(false);
  const { version, agents, defaults } = json('config.json');
  // Everything is written back except accountBook. With the version still 2, the missing mark
  // alone has to turn the answer to true.
  put('config.json', { version, agents, defaults });
  expect(wasWithoutBook()).toBe(true);
  // The mark is missing here too, but with version 3 that must not count as a sign of an older
  // writer.
  put('config.json', { version: 3, agents });
  expect(wasWithoutBook(), 'a later version has one, whatever its file looks like').toBe(false);
});

test('a change to a loaded record has no effect until it is saved', () => {
  const { store } = temporaryStore();
  store.saveAgents([agent('a', 'linkedin-post', { topics: ['one'] })]);
  // The new topic goes into the object that the first load returned. If the store handed out its
  // own record, the next load would show both topics.
  store.loadAgents()[0]?.topics?.push('two');
  expect(store.loadAgents()[0]?.topics).toEqual(['one']);
});

test('an X agent that posted and replied becomes two agents, also in the file', () => {
  const { store, put, json } = temporaryStore();
  // The record with the old kind `twitter` stands first, so its two successors must take its place
  // ahead of `z`. Both get the settings and the key, and their ids are the old id with `-post` and
  // `-reply` added.
  put('config.json', {
    version: 2,
    agents: [agent('a1', 'twitter', { topics: ['x'], apiKey: 'k' }), agent('z', 'linkedin-post')],
  });
  expect(store.loadAgents()).toMatchObject([
    { id: 'a1-post', platform: 'twitter-post', topics: ['x'], apiKey: 'k' },
    { id: 'a1-reply', platform: 'twitter-reply', topics: ['x'], apiKey: 'k' },
    { id: 'z' },
  ]);
  // Saving only defaults must not bring the old record back: two agents were put in the file, and
  // three have to be there now.
  store.saveDefaults({ learningMode: 'off' });
  expect(json('config.json').agents).toHaveLength(3);
});

test('the file of the version with a single agent is read as one agent', () => {
  const { store, put } = temporaryStore();
  // In version 1 the agent's settings lie at the top level beside the defaults, with no list of
  // agents. Loading has to separate the two, give the agent a fixed id and leave out its platform.
  put('config.json', {
    version: 1,
    onboardingComplete: true,
    personaName: 'Ada',
    platform: 'twitter',
    defaults: { learningMode: 'off' },
  });
  const agents = [{ id: 'agent-default', onboardingComplete: true, personaName: 'Ada' }];
  expect(store.loadAgents()).toEqual(agents);
  // This save replaces the old layout, so the following lines check that neither the agent nor the
  // defaults got lost in the change.
  store.saveAgents(store.loadAgents());
  expect(store.loadAgents()).toEqual(agents);
  expect(store.loadDefaults()).toEqual({ learningMode: 'off' });
});

// Each row holds a title, the stored agent and the fields to expect after loading. The numbers for
// Reddit post agents are lower limits: postFreqHrs 2 rises to 24 and a cooldown of 3 days to 7,
// while 168 and 30 stay. A schedule of 60 minutes becomes 1440, and because it changed, its
// revision goes from 3 to 4.
test.each([
  [
    'a reply agent gets its missing settings',
    agent('a', 'reddit-reply'),
    { agentGoal: 'build-authority', brandMentionMode: 'off', visionEnabled: false },
  ],
  [
    'a reply agent that mentioned the product continues to do so',
    agent('a', 'facebook', { productMentionEnabled: true, aiProvider: 'claude', agentGoal: 'community' }),
    { agentGoal: 'community', brandMentionMode: 'relevant', visionEnabled: true },
  ],
  [
    'a Reddit post agent asks before it posts, and posts less often',
    agent('a', 'reddit-post', {
      approvalMode: 'auto',
      postFreqHrs: 2,
      redditPostCooldownDays: 3,
      inspirationUrls: 'none',
      automationSchedule: { frequencyMinutes: 60, revision: 3 },
    }),
    {
      approvalMode: 'manual',
      postFreqHrs: 24,
      redditPostCooldownDays: 7,
      redditPostDraftsPerRun: 2,
      inspirationUrls: [],
      automationSchedule: { frequencyMinutes: 1440, revision: 4 },
    },
  ],
  [
    'a pasted profile address becomes the account name',
    agent('a', 'twitter-post', { twitterHandle: 'https://x.com/Ada?s=20' }),
    { twitterHandle: 'Ada' },
  ],
  [
    'slower settings of a Reddit post agent stay',
    agent('a', 'reddit-post', { postFreqHrs: 168, redditPostCooldownDays: 30 }),
    { postFreqHrs: 168, redditPostCooldownDays: 30 },
  ],
  [
    'the e-mail profile has no schedule',
    agent('a', 'email-outreach', { schedulerOn: true }),
    { isOutreachProfile: true, schedulerOn: false },
  ],
])('%s, and the file is written once', (_what, stored, expected) => {
  const { store, put, path, json } = temporaryStore();
  put('config.json', { version: 2, agents: [stored] });
  expect(store.loadAgents()).toMatchObject([expected]);
  // Reads the file itself, because the load must have stored the converted agent without any call
  // to saveAgents.
  expect(json('config.json').agents).toMatchObject([expected]);
  // With bigint, the times have nanoseconds, so a second write shows even if it follows within the
  // same millisecond. An already converted file must be left alone by the next load.
  const written = statSync(path('config.json'), { bigint: true });
  expect(store.loadAgents()).toMatchObject([expected]);
  expect(statSync(path('config.json'), { bigint: true })).toEqual(written);
});

test('settings of an unfinished agent are not filled in for the user', () => {
  const { store, put } = temporaryStore();
  // Both kinds receive settings on loading in the table above. Here isDraft has to prevent that,
  // so the records must come back exactly as stored.
  const drafts = (['reddit-reply', 'reddit-post'] as const).map((kind) =>
    agent(kind, kind, { isDraft: true }),
  );
  put('config.json', { version: 2, agents: drafts });
  expect(store.loadAgents()).toEqual(drafts);
});

test('agents can be used although the converted file cannot be written, and are written later', () => {
  const { store, put, path, json } = temporaryStore();
  // This agent lacks isOutreachProfile, so loading it has something to convert and to write.
  put('config.json', { version: 2, agents: [agent('a', 'email-outreach')] });
  mkdirSync(path('config.json.tarvo-new')); // prevents every write
  expect(store.loadAgents()).toMatchObject([{ isOutreachProfile: true }]);
  // A load can go on with the converted agents in memory, but a save must report the failure, or
  // its caller would believe that the list was stored.
  expect(() => store.saveAgents([])).toThrow();
  rmdirSync(path('config.json.tarvo-new'));
  // The result is not used: this load is called to repeat the write that failed. The expectation
  // after it also shows that the failed save of an empty list left no trace.
  store.loadAgents();
  expect(json('config.json').agents).toMatchObject([{ isOutreachProfile: true }]);
});

test('the setting to watch replies moves from a post agent to the reply agent of the same account', () => {
  const { store, put } = temporaryStore();
  const link = (to: string) => ({ ownedPostReplyNurtureEnabled: true, linkedReplyAgentId: to });
  // These reply settings are already complete, so loading adds none of its own and the exact
  // comparison below shows only the move.
  const ready = { agentGoal: 'community', brandMentionMode: 'off', visionEnabled: false };
  put('config.json', {
    version: 2,
    agents: [
      agent('p1', 'twitter-post', { twitterHandle: '@Ada', ...link('r1') }),
      agent('p2', 'threads-post', { threadsHandle: 'ada', ...link('r2') }),
      agent('r1', 'twitter-reply', { twitterHandle: 'ada', ...ready }),
      agent('r2', 'threads-reply', { threadsHandle: 'somebody.else', ...ready }),
    ],
  });
  expect(store.loadAgents()).toEqual([
    agent('p1', 'twitter-post', { twitterHandle: '@Ada' }),
    agent('p2', 'threads-post', { threadsHandle: 'ada' }),
    agent('r1', 'twitter-reply', { twitterHandle: 'ada', ...ready, watchOwnPostReplies: true }),
    agent('r2', 'threads-reply', { threadsHandle: 'somebody.else', ...ready }),
  ]);
});

test('keys are sealed in the file, also those that an earlier version stored unsealed', () => {
  const { store, put, text } = temporaryStore();
  // Unsealed keys lie in three places: two fields of the agent and the AI settings inside the
  // defaults.
  put('config.json', {
    version: 2,
    agents: [agent('a', 'linkedin-post', { apiKey: 'sk-plain', githubToken: 'gh-plain' })],
    defaults: { ai: { aiProvider: 'openai', apiKey: 'sk-default' } },
  });
  expect(store.loadAgents()).toMatchObject([{ apiKey: 'sk-plain', githubToken: 'gh-plain' }]);
  // Only the agents are saved, yet the key in the defaults must be gone from the plain text as
  // well.
  store.saveAgents(store.loadAgents());
  expect(text('config.json')).not.toMatch(/plain|sk-default/);
  // The exact comparison shows that the keys can be opened again and that their sealed form does
  // not appear as an extra field.
  expect(store.loadAgents()).toEqual([
    agent('a', 'linkedin-post', { apiKey: 'sk-plain', githubToken: 'gh-plain' }),
  ]);
  expect(store.loadDefaults().ai).toEqual({ aiProvider: 'openai', apiKey: 'sk-default' });
});

test('without a keychain, a key is only kept in memory and never written to the file', () => {
  const { store, userDataDir, text } = temporaryStore({ secrets: keychain('k1', false) });
  store.saveAgents([agent('a', 'linkedin-post', { apiKey: 'sk-secret' })]);
  // A save of something else follows, which must neither write the key nor make the store forget
  // it.
  store.saveDefaults({ learningMode: 'off' });
  expect(store.loadAgents()).toMatchObject([{ apiKey: 'sk-secret' }]);
  expect(text('config.json')).not.toContain('secret');
  // A new store knows only the file, so there the agent has no key at all.
  expect(temporaryStore({ userDataDir }).store.loadAgents()).toEqual([agent('a', 'linkedin-post')]);
});

test('a key that this keychain cannot open is kept for the right one, until a new key is saved', () => {
  const { userDataDir, store: here } = temporaryStore();
  here.saveAgents([agent('a', 'linkedin-post', { apiKey: 'sk-here' })]);

  // Another keychain on the same folder resembles a data folder that was copied to a different
  // computer.
  const { store: elsewhere } = temporaryStore({ userDataDir, secrets: keychain('other') });
  expect(elsewhere.loadAgents()).toMatchObject([{ apiKey: '' }]);
  // The empty key is saved back just as it was loaded. It must not be taken for a deletion, or the
  // sealed key would be lost to the keychain that can open it.
  elsewhere.saveAgents(elsewhere.loadAgents().map((agent) => ({ ...agent, personaName: 'Ada' })));
  expect(here.loadAgents()).toMatchObject([{ apiKey: 'sk-here', personaName: 'Ada' }]);

  // The same empty text does mean a deletion here, because this store was able to open the key and
  // had shown it.
  here.saveAgents([agent('a', 'linkedin-post', { apiKey: '' })]);
  expect(here.loadAgents()).toEqual([agent('a', 'linkedin-post', { apiKey: '' })]);
});

// The first content is no valid JSON. The other two are, but one has a version that is too high,
// and the other wraps an otherwise usable object in a list.
test.each([
  ['cut off in the middle', '{"version": 2, "agents": [{"id": "a"'],
  ['of a later version', '{"version": 3, "agents": {"a": {}}}'],
  ['that is a list', '[{"version": 2, "agents": [{"id": "a"}]}]'],
])('a config.json %s is read as no agents, and is kept as a copy before it is replaced', (_what, content) => {
  const { store, put, path, text } = temporaryStore();
  put('config.json', content);
  // An empty list could also mean that there are no agents yet, so knowsAgents has to tell that
  // the file was not understood.
  expect([store.loadAgents(), store.knowsAgents()]).toEqual([[], false]);
  store.saveAgents([agent('b', 'linkedin-post')]);
  // The second save replaces a file that the store wrote itself, so it must not put another copy
  // aside.
  store.saveAgents([agent('c', 'linkedin-post')]);
  const aside = readdirSync(path('.')).filter((name) => name.includes('unreadable'));
  expect(aside).toHaveLength(1);
  expect(text(String(aside[0]))).toBe(content);
  expect(store.loadAgents()).toMatchObject([{ id: 'c' }]);
});

test('a damaged record is repaired, and the others stay unchanged', () => {
  const { store, put } = temporaryStore();
  // The null values and the unknown field could be mistaken for damage. They are valid, and the
  // record has to pass through the repair unchanged.
  const sound = agent('b', 'reddit-reply', {
    agentGoal: 'community',
    brandMentionMode: 'off',
    visionEnabled: false,
    keywords: ['a'],
    automationSchedule: null,
    approvalMode: 'auto',
    pausedAt: null,
    redditUsername: null,
    unknown: { of: 'a later version' },
  });
  put('config.json', {
    version: 2,
    agents: [
      {
        id: 7,
        platform: 'linkedin-post',
        personaName: 5,
        topics: ['one', null, 2],
        keywords: 'two',
        schedulerOn: 'yes',
        approvalMode: ['manual'],
        pausedAt: 'since yesterday',
        postFreqHrs: '4',
        nextRunAt: {},
        productDesc: ['a'],
        automationSchedule: {
          id: 'r',
          type: 'recurring',
          enabled: true,
          frequencyMinutes: 30,
          startTime: '08:00',
        },
      },
      sound,
      { platform: 'linkedin-post', automationSchedule: 'daily' },
      { ...sound, personaName: 'Copied by hand' },
    ],
  });
  // Values with an evident meaning are converted: 7 to '7', '4' to 4, and the list with 'manual'
  // to its item. Others, such as keywords 'two', are dropped. An unreadable pausedAt becomes 1, so
  // a pause is still recorded, and the incomplete schedule is completed but disabled. Replacement
  // ids use the position in the list: the third record, without an id, becomes agent-unnamed-2,
  // and the fourth, which repeats 'b', becomes b-3.
  expect(store.loadAgents()).toEqual([
    {
      id: '7',
      platform: 'linkedin-post',
      personaName: '5',
      topics: ['one', '2'],
      approvalMode: 'manual',
      pausedAt: 1,
      postFreqHrs: 4,
      automationSchedule: {
        id: 'r',
        type: 'recurring',
        enabled: false,
        frequencyMinutes: 30,
        daysOfWeek: [],
        revision: 1,
        startTime: '08:00',
        endTime: '17:00',
      },
    },
    sound,
    { id: 'agent-unnamed-2', platform: 'linkedin-post', automationSchedule: null },
    { ...sound, id: 'b-3', personaName: 'Copied by hand' },
  ]);
});

test('agents of another version are kept, and the user is told once that they are not shown', async () => {
  const told: string[] = [];
  const listen = ({ message }: Error) => void told.push(message);
  process.on('warning', listen);
  // Removes the listener even if an expectation fails, since it is attached to the process and
  // would outlive the test.
  onTestFinished(() => void process.off('warning', listen));
  const { store, put } = temporaryStore();
  put('config.json', { version: 3, people: ['Ada'] });
  // Two loads in a row, because the second one must not repeat the message.
  expect([store.loadAgents(), store.loadAgents()]).toEqual([[], []]);
  store.saveAgents([agent('a', 'linkedin-post')]);
  // The process can emit other warnings too. Those about this store start with its folder.
  const aboutIt = () => told.filter((text) => text.startsWith(store.dataDir));
  // Node.js emits warnings after the running code has finished, so the list can still be empty at
  // this point.
  await vi.waitUntil(() => aboutIt().length > 0);
  expect(aboutIt()).toEqual([
    expect.stringContaining('another version of Tarvo AI. It is kept as it is, and work'),
  ]);
  expect(readdirSync(store.dataDir).filter((name) => name.includes('unreadable'))).toHaveLength(1);
});
