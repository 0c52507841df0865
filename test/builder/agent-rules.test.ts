/*
 * Pins the rules for agent settings that come from a model, a chat or a page with an older copy.
 * Drafts and chat patches are cut to what the kind of agent allows, a merge takes over only the
 * named fields, and the revision is a fingerprint of the result. The functions are called directly
 * with plain objects, so no test depends on another.
 */
import { expect, test } from 'vitest';
import {
  mergeOnboardingAgent,
  normalizeAgentChatPatch,
  normalizeBuilderDraft,
} from '../../src/builder/agent-rules.ts';
import { type Agent, clampInt, type PlatformKey } from '../../src/shared/shared.ts';
import { configRevision } from '../../src/store/store.ts';

const agent = (platform: string, more = {}) => ({ id: 'a', platform, ...more }) as Agent;

// The arguments after the value are fallback 10, lowest 1 and highest 50. Text is read up to its
// first unsuitable character, so "7 days" gives 7. Null takes the fallback; read as a number it
// would be 0 and end up as 1.
test.each([
  ['many', 10],
  [0, 1],
  [99, 50],
  ['12.9', 12],
  ['7 days', 7],
  [null, 10],
])('a limit of %j counts as %d', (value, cap) => {
  expect(clampInt(value, 10, 1, 50)).toBe(cap);
});

test('the platform that the user chose is kept although the model proposes another, with the limits of its kind', () => {
  for (const nothing of [null, [], 'text']) expect(normalizeBuilderDraft(nothing)).toBeNull();
  expect(normalizeBuilderDraft({}, 'twitter-post')).toEqual({ platform: 'twitter-post' });
  const posts = { redditPostDraftsPerRun: 5, redditPostCooldownDays: 1, inspirationUrls: 'one' };
  // Five drafts are lowered to 2 and one day is raised to 7, so limits work in both directions. A
  // text where a list belongs becomes an empty list, not a list of one.
  expect(normalizeBuilderDraft(posts, 'reddit-post')).toMatchObject({
    redditPostDraftsPerRun: 2,
    redditPostCooldownDays: 7,
    inspirationUrls: [],
    approvalMode: 'manual',
  });
  const draft = {
    platform: 'twitter-dm',
    instagramHandle: 'https://www.instagram.com/@Jo.Bakes/?hl=en',
    instagramSeedProfiles: [
      '@jo.bakes',
      'https://www.instagram.com/p/C4rumbs/',
      ...Array.from({ length: 40 }, (_, n) => `baker${n}`),
    ],
    dmKeywords: [' sour   dough ', 'sour dough'],
    approvalMode: 'auto',
  };
  const dm = normalizeBuilderDraft(draft, 'instagram-dm');
  expect(dm).toMatchObject({ instagramHandle: 'jo.bakes', dmKeywords: ['sour dough'], visionEnabled: true });
  expect(dm).toMatchObject({ platform: 'instagram-dm', approvalMode: 'manual' });
  // Of 42 entries, the agent's own handle and the link to a post are dropped, and the list is cut
  // after baker28, which leaves 29.
  expect(dm?.instagramSeedProfiles).toEqual(Array.from({ length: 29 }, (_, n) => `baker${n}`));
  expect(dm).not.toHaveProperty('instagramDiscoveryTerms');
});

test('a change leaves out settings that this kind of agent does not have', () => {
  expect(normalizeAgentChatPatch(agent('reddit-post'), { postFreqHrs: 1 })).toEqual({});
  expect(normalizeAgentChatPatch(agent('twitter-dm'), { approvalMode: 'auto' })).toEqual({
    approvalMode: 'auto',
  });
  const keywords = { dmKeywords: ['bread'], approvalMode: 'auto' };
  // This kind loses the approval mode from the patch. Discovery terms follow the keywords only if
  // the agent already has some: an empty list adds nothing, while ['x'] is replaced by ['bread'].
  expect(normalizeAgentChatPatch(agent('instagram-dm', { instagramDiscoveryTerms: [] }), keywords)).toEqual({
    dmKeywords: ['bread'],
  });
  expect(
    normalizeAgentChatPatch(agent('instagram-dm', { instagramDiscoveryTerms: ['x'] }), keywords),
  ).toEqual({
    dmKeywords: ['bread'],
    instagramDiscoveryTerms: ['bread'],
  });
});

test('a page that saves an older copy changes only the fields that it names', () => {
  const stored = agent('instagram-dm', {
    personaName: 'Jo',
    postFreqHrs: 4,
    instagramDiscoveryTerms: ['old'],
  });
  const copy = { agentId: 'a', id: 'b', personaName: 'Kim', postFreqHrs: 1, dmKeywords: ['new'] };
  const save = (fields?: string[]) =>
    mergeOnboardingAgent(stored, { ...copy, _changedFields: fields } as never);
  // The id is named but never taken over, and hashtags is named but missing from the copy, so only
  // the persona changes. The frequency differs in the copy but is not named, and stays 4.
  expect(save(['id', 'personaName', 'hashtags'])).toEqual({ ...stored, personaName: 'Kim' });
  expect(save([])).toEqual(stored);
  expect(save(['dmKeywords'])).toMatchObject({ instagramDiscoveryTerms: ['new'], postFreqHrs: 4 });
  // Without a list of changed fields the whole copy counts, so the frequency becomes 1. The id
  // still does not become the copy's "b".
  expect(mergeOnboardingAgent(stored, copy as never, { id: 'a' })).toMatchObject({ id: 'a', postFreqHrs: 1 });
});

test('a login to one site does not count as a login to another', () => {
  const stored = agent('reddit-reply', { isDraft: true, loggedIn: true, loginStatusSource: 'login-flow' });
  const onto = (platform: PlatformKey) =>
    mergeOnboardingAgent(stored, { platform, _changedFields: ['platform'] }).loggedIn;
  // Both kinds belong to Reddit, so the login carries over; a move to another site has to clear
  // it.
  expect(onto('reddit-dm')).toBe(true);
  expect(onto('instagram')).toBeUndefined();
});

test('the revision shows whether settings changed, regardless of their order', () => {
  const settings = {
    icpProfile: { searchKeywords: ['startups'], expandedDescription: 'founders' },
    postFreqHrs: 0.25,
    schedulerOn: false,
    keywords: ['startups'],
    nextRunAt: 7,
    apiKey: 'secret',
  };
  const revision = configRevision(agent('reddit-reply', { ...settings, id: 'agent-default' }));
  // A fixed value, so any change to how settings are ordered, chosen or hashed shows up here, even
  // if two fresh revisions would still agree with each other.
  expect(revision).toBe('eea57f9b97eed181');
  // A setting that is null differs from one that is missing, whereas the time of the next run is
  // not a setting and leaves the revision as it was.
  expect(configRevision(agent('x', { offer: null }))).not.toBe(configRevision(agent('x')));
  expect(configRevision(agent('x', { nextRunAt: 1 }))).toBe(configRevision(agent('x')));
});
