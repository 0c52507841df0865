/*
 * Tests what is known about the contact between an own account and a person, and how often an
 * account was used. setConversation stores the state of a conversation, and checkRelationship
 * turns it into a permission with a reason or a type of action. Platform, account and identity
 * together select a relationship, so the tests write it under one spelling and then vary these
 * parts. Interactions are recorded and counted separately from it.
 */
import { expect, test } from 'vitest';
import type { ConversationState } from '../../src/outreach/outreach.ts';
import { DAY } from '../../src/shared/shared.ts';
import { at, temporaryOutreach } from './temporary.ts';

const JANE = { platform: 'instagram-dm', identity: '@Jane', accountKey: 'shop' };

// Only the last three states forbid a first message. If the person wrote first, the message is
// allowed as a reply, which is a different type of action.
test.each<[ConversationState, object]>([
  ['unknown', { allowed: true, actionType: 'direct_message' }],
  ['no_conversation', { allowed: true, actionType: 'direct_message' }],
  ['inbound_only', { allowed: true, actionType: 'dm_reply' }],
  ['outbound_exists', { allowed: false, reason: 'founder_already_messaged' }],
  ['direction_ambiguous', { allowed: false, reason: 'conversation_direction_unknown' }],
  ['dm_unavailable', { allowed: false, reason: 'dm_unavailable' }],
])('a conversation in state %s decides whether a first message is allowed', (state, answer) => {
  const { social } = temporaryOutreach();
  const relationship = social.setConversation({ ...JANE, state });
  expect(social.checkRelationship({ ...JANE, identity: 'jane' })).toEqual({ ...answer, relationship });
  // The state restricts direct messages only: a comment is allowed in all six states.
  expect(social.checkRelationship({ ...JANE, proposedAction: 'comment' })).toEqual({
    allowed: true,
    relationship,
  });
  // The same name on another site, and the same person for another account.
  for (const other of [{ platform: 'threads' }, { accountKey: 'other' }, { accountKey: null }]) {
    // A missing account is a case of its own and does not find the relationship of shop.
    expect(social.checkRelationship({ ...JANE, ...other })).toEqual({ allowed: true, relationship: null });
  }
});

test('a person who cannot be messaged may be tried again after a while', () => {
  const { social } = temporaryOutreach();
  at('2026-03-01T00:00:00.000Z');
  const unavailableUntil = new Date(Date.now() + 14 * DAY).toISOString();
  social.setConversation({ ...JANE, state: 'dm_unavailable', unavailableUntil });
  expect(social.checkRelationship(JANE)).toMatchObject({ allowed: false, reason: 'dm_unavailable' });
  // The block ends on 15 March and the clock now shows 16 March. The stored state is still
  // dm_unavailable, so it is the expired time that allows the message.
  at(Date.now() + 15 * DAY);
  expect(social.checkRelationship(JANE)).toMatchObject({ allowed: true, actionType: 'direct_message' });
});

test('after a message was sent, the address and the time of the last answer are kept', () => {
  const { social, getDb } = temporaryOutreach();
  at('2026-03-01T00:00:00.000Z');
  const conversationUrl = 'https://www.instagram.com/direct/t/1/';
  const lastInboundAt = '2026-02-01T00:00:00.000Z';
  const seen = {
    conversationUrl,
    lastInboundAt,
    fingerprint: 'f',
    latestInboundText: 'Hi',
    metadata: { n: 1 },
  };
  expect(social.setConversation({ ...JANE, state: 'inbound_only', ...seen })).toMatchObject(seen);
  const lastOutboundAt = '2026-03-01T00:00:00.000Z';
  // This call gives only the state and the time of sending. The address and the last inbound time
  // survive, while fingerprint, text and metadata are reset. verifiedAt comes from the clock,
  // which stands at the same moment as lastOutboundAt.
  expect(social.setConversation({ ...JANE, state: 'outbound_exists', lastOutboundAt })).toEqual({
    platform: 'instagram-dm',
    identityKey: 'shop::jane',
    displayHandle: '@Jane',
    state: 'outbound_exists',
    conversationUrl,
    fingerprint: null,
    latestInboundText: null,
    lastInboundAt,
    lastOutboundAt,
    verifiedAt: lastOutboundAt,
    unavailableUntil: null,
    metadata: {},
  });
  // The cast gets the wrong word past the type check, so the check at run time has to refuse it.
  expect(() => social.setConversation({ ...JANE, state: 'talking' as 'unknown' })).toThrow(
    'Invalid relationship state: talking',
  );
  // Damaged metadata must not make the whole relationship unreadable; it is read as an empty
  // object.
  getDb().run("UPDATE social_relationships SET metadata_json = 'no json'");
  expect(social.get('instagram-dm', 'jane', '@Shop')).toMatchObject({
    state: 'outbound_exists',
    metadata: {},
  });
});

test('the use of an account is counted for all its agents or for one', () => {
  const { social } = temporaryOutreach();
  const since = '2026-03-02T00:00:00.000Z';
  const visit = (agentId: string, happenedAt: string, more = {}) =>
    social.recordInteraction({
      platform: 'instagram',
      identity: 'shop',
      accountKey: '@Shop',
      agentId,
      actionType: 'page_visit',
      status: 'completed',
      happenedAt,
      ...more,
    });
  // This visit is one millisecond too early. The next one falls exactly on the limit, which is
  // included.
  visit('a', '2026-03-01T23:59:59.999Z');
  visit('a', since);
  visit('b', '2026-03-02T08:00:00.000Z');
  visit('b', '2026-03-02T08:00:00.000Z', { accountKey: 'other' });
  visit('b', '2026-03-02T08:00:00.000Z', { status: 'sent' });
  const pages = { platform: 'instagram', accountKey: 'SHOP', actionType: 'page_visit', since };
  // The two visits are the one of a at the limit and the one of b at eight. The other account and
  // the status sent drop out.
  expect(social.countAccountActions({ ...pages, status: 'completed' })).toBe(2);
  expect(social.countAccountActions({ ...pages, status: 'completed', agentId: 'a' })).toBe(1);
  // Three visits of this account fall in the period, yet the answer is 1: without a status only
  // the one marked sent counts.
  expect(social.countAccountActions(pages)).toBe(1);
});
