/*
 * Checks how a handle becomes a storage key and what is kept about a person under it: profile
 * facts, drafts, sent messages and verdicts. The tests that store something open a fresh database
 * with temporaryOutreach, and many write with one spelling of a handle and read with another, so a
 * path that does not normalise the handle shows up as a missing row. Where stored times matter,
 * the clock is set with at before the write.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { publicHandle, storageHandle } from '../../src/outreach/outreach.ts';
import { at, temporaryFolder, temporaryOutreach } from './temporary.ts';

test.each([
  ['twitter-dm', '@Alice ', undefined, undefined, 'alice'],
  ['twitter-dm', ' @Alice', undefined, undefined, 'alice'],
  ['twitter-dm', 'instagram:alice', undefined, undefined, 'alice'],
  ['reddit-dm', 'Alice', undefined, undefined, 'alice'],
  ['linkedin-outreach', 'Linkedin:Jane-Doe', undefined, undefined, 'linkedin:jane-doe'],
  [
    'linkedin-outreach',
    "Zoë-(O'Neil),-R%26D",
    undefined,
    undefined,
    'linkedin:zo%c3%ab-%28o%27neil%29%2c-r%26d',
  ],
  ['instagram-dm', '@Alice', '@Shop', 'agent-7:b', 'instagram:shop::agent-7_b::alice'],
  [
    'instagram-dm',
    'instagram:shop::agent-7_b::alice',
    '@Shop',
    'agent-7:b',
    'instagram:shop::agent-7_b::alice',
  ],
  ['instagram-dm', '@Alice', '@Shop', undefined, 'instagram:alice'],
])('on %s, %s is stored as one person', (platform, handle, account, agent, expected) => {
  // The built-in encodeURIComponent leaves quotes and parentheses as they are, so %27, %28 and %29
  // in the LinkedIn row need more than that function. The existing %26 must not turn into %2526.
  expect(storageHandle(platform, handle, account, agent)).toBe(expected);
});

test('a LinkedIn person is the same however the accents in the address are encoded', () => {
  // The é is written as one character or as e followed by the combining accent U+0301, plain or
  // percent-encoded, in either case. One key for all five takes decoding, composing, lower-casing
  // and encoding again: jose%CC%81 becomes josé and then jos%c3%a9.
  const writings = ['José-Diaz', 'jos%C3%A9-diaz', 'JOS%C3%89-DIAZ', 'jose\u0301-diaz', 'jose%CC%81-diaz'];
  const keys = writings.map((slug) => storageHandle('linkedin-outreach', slug));
  expect(new Set(keys)).toEqual(new Set(['linkedin:jos%c3%a9-diaz']));
  // A stored key can come back in as a handle, so converting it again must change nothing.
  // Encoding it twice would give jos%25c3%25a9 and thus a second person.
  expect(storageHandle('linkedin-outreach', keys[0])).toBe(keys[0]);
  // The % before -jane starts no valid escape, and decodeURIComponent throws on such text. It has
  // to count as a literal percent sign, which is what %25 stands for.
  expect(storageHandle('linkedin-outreach', '100%-jane')).toBe(
    storageHandle('linkedin-outreach', '100%25-jane'),
  );
});

test('the public handle is derived from the stored one', () => {
  expect(publicHandle('instagram:shop::agent-7_b::alice', 'instagram-dm')).toBe('alice');
  expect(publicHandle('instagram:alice', 'instagram-dm')).toBe('alice');
  expect(publicHandle('linkedin:jane-doe', 'linkedin-outreach')).toBe('jane-doe');
  // A Reddit name has no prefix to remove, and its capital letter is kept: lower-casing belongs to
  // storageHandle.
  expect(publicHandle('Alice', 'reddit-dm')).toBe('Alice');
});

test('newer research replaces the profile, but keeps facts that it does not contain', () => {
  const { upsertProspect, getProspect } = temporaryOutreach();
  at('2026-03-01T10:00:00.000Z');
  const profile = { bio: 'one', profileUrl: 'https://x.com/alice' };
  upsertProspect({ handle: '@Alice', profile, score: 70, websiteSummary: 'Shop', dmOpen: false });
  at('2026-03-02T10:00:00.000Z');
  // The profile is replaced as a whole, so only the new bio is left in profile_json, while the
  // address from the first profile stays in its own column. The empty summary counts as nothing
  // new, and the omitted score and dmOpen keep their values.
  upsertProspect({ handle: 'alice', profile: { bio: 'two' }, websiteSummary: '' });
  expect(getProspect('ALICE')).toMatchObject({
    platform: 'twitter-dm',
    prospect_key: 'alice',
    profile_url: 'https://x.com/alice',
    profile_json: '{"bio":"two"}',
    score: 70,
    website_summary: 'Shop',
    dm_open: 0,
    first_seen_at: '2026-03-01T10:00:00.000Z',
    last_scraped_at: '2026-03-02T10:00:00.000Z',
  });
  // Zero is a real score and has to replace 70; a test for truthiness would keep the old one.
  // Leaving out the profile empties profile_json, unlike the other omitted facts.
  upsertProspect({ handle: 'alice', score: 0, dmOpen: true });
  expect(getProspect('alice', 'twitter-dm')).toMatchObject({ score: 0, dm_open: 1, profile_json: '{}' });
});

test('facts about a person on X are not used for a Reddit user with the same name', () => {
  const { upsertProspect, getProspect, insertDraft, listMessages } = temporaryOutreach();
  // Both handles lead to the key alice, so only the platform keeps the two people apart.
  const people = [
    { agentId: 'x', platform: 'twitter-dm', handle: 'alice', score: 80, scoreReasoning: 'Sells pots' },
    { agentId: 'r', platform: 'reddit-dm', handle: 'Alice', score: 55, scoreReasoning: 'Collects pots' },
  ];
  for (const person of people) {
    insertDraft({ ...person, draft: 'Hi' });
    upsertProspect({ ...person, profile: { on: person.platform } });
  }
  for (const { agentId, platform, score, scoreReasoning: reasoning } of people) {
    // The profile is stored after the draft and still appears with it. A lookup by key alone could
    // show the Reddit profile next to the X draft.
    expect(listMessages(agentId)).toMatchObject([{ score, reasoning, prospect: { on: platform } }]);
    expect(getProspect('@Alice', platform)).toMatchObject({ score, prospect_key: 'alice' });
  }
});

test('an agent is told to whom it, or another agent, has written', () => {
  const outreach = temporaryOutreach();
  const { insertDraft, setStatus, hasContacted, findCrossAgentContact, archiveResolved } = outreach;
  const skipped = insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hi' });
  // A skipped draft never reached the person, so it counts as contact neither for its own agent
  // nor for others.
  setStatus(skipped, 'skipped');
  expect(hasContacted('a', 'alice')).toBe(false);
  expect(findCrossAgentContact('alice', 'b')).toBeNull();

  setStatus(insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hello' }), 'sent');
  // Archiving a sent message must not erase the knowledge that the person was written to, or the
  // agent could write again.
  archiveResolved();
  expect(hasContacted('a', '@ALICE', 'twitter-dm')).toBe(true);
  expect(hasContacted('b', 'alice')).toBe(false);

  // Handles on Reddit and X have the same form.
  insertDraft({ agentId: 'r', handle: 'Alice', draft: 'Hey', platform: 'reddit-dm' });
  // Agent b asks about X and is told about a Reddit draft. A draft that still awaits review is
  // enough for this warning.
  expect(findCrossAgentContact('alice', 'b')).toMatchObject({ agent_id: 'r', status: 'pending_review' });
  // Agent r still had one pending draft and gives 1. The skipped and the sent message of a both
  // date from before archiveResolved, and a gives 0.
  expect([outreach.forgetAgent('r'), outreach.forgetAgent('a')]).toEqual([1, 0]);
  // The sent message of a is still reported after a itself was forgotten, while the unsent draft
  // of r is gone.
  expect(findCrossAgentContact('alice', 'b')).toMatchObject({ agent_id: 'a', status: 'sent' });
  expect(findCrossAgentContact('alice', 'r')).toMatchObject({ agent_id: 'a', status: 'sent' });
});

test('of a deleted agent, only whom it wrote to is known', () => {
  const folder = temporaryFolder();
  const outreach = temporaryOutreach(folder);
  const { insertDraft, setStatus, upsertProspect } = outreach;
  // Each agent leaves a marked text in a draft, a profile and the cache. The agent's letter at the
  // end shows later whose text is still in the file.
  const agents = { a: 'twitter-dm', b: 'reddit-dm' } as const;
  for (const [agentId, platform] of Object.entries(agents)) {
    const person = { platform, handle: `friend-of-${agentId}` };
    setStatus(insertDraft({ ...person, agentId, draft: `SECRET message of ${agentId}` }), 'sent');
    upsertProspect({ ...person, profile: { bio: `SECRET bio for ${agentId}` } });
    outreach.markEvaluated(agentId, person.handle, 'drafted');
    outreach.cacheSet(`profile:${person.handle}`, `SECRET profile for ${agentId}`);
  }
  outreach.forgetAgent('a', ['b']);
  expect(outreach.findCrossAgentContact('friend-of-a', 'b')).toMatchObject({ agent_id: 'a', status: 'sent' });
  // SQLite can hold recent changes outside the main file while a database is open, so it is closed
  // before the file is read.
  outreach.close();
  // The raw bytes are searched because SQLite can leave deleted text in free space, where no query
  // finds it. With latin1 each byte becomes one character, so binary content cannot break the
  // search.
  const left = readFileSync(join(folder, 'outreach.db'), 'latin1');
  // The same text may be in the file more than once, so a set of the distinct matches is compared.
  expect(new Set(left.match(/SECRET \w+ \w+ \w/g))).toEqual(
    new Set(['SECRET message of b', 'SECRET bio for b', 'SECRET profile for b']),
  );
});

test('Instagram agents share what was sent from their account, and nothing from others', () => {
  const { insertDraft, setStatus, findCrossAgentContact, findCrossAgentSent, hasContacted } =
    temporaryOutreach();
  const draft = (agentId: string, accountKey: string) =>
    insertDraft({
      agentId,
      accountKey,
      handle: '@Alice',
      draft: `from ${agentId}`,
      platform: 'instagram-dm',
    });
  setStatus(draft('b', '@Shop'), 'sent');
  draft('c', 'shop');
  draft('d', 'elsewhere');
  expect(findCrossAgentContact('alice', 'a', 'instagram-dm', 'SHOP')).toMatchObject({
    agent_id: 'b',
    status: 'sent',
    account_key: 'shop',
    identity_key: 'alice',
  });
  expect(findCrossAgentContact('alice', 'b', 'instagram-dm', 'shop')).toMatchObject({ agent_id: 'c' });
  // The only sent message on this account is from b itself, and the one from c is still pending,
  // so there is nothing to report.
  expect(findCrossAgentSent('alice', 'b', 'instagram-dm', 'shop')).toBeNull();
  expect(findCrossAgentSent('alice', 'a', 'twitter-dm', 'shop')).toBeNull();
  expect(hasContacted('c', 'alice', 'instagram-dm', 'shop')).toBe(true);
  // The account decides: agent d has a draft to the same person under elsewhere, but this tells c
  // nothing.
  expect(hasContacted('c', 'alice', 'instagram-dm', 'elsewhere')).toBe(false);
});

test('the latest verdict about a person counts, and only "suppressed" can be withdrawn', () => {
  const { markEvaluated, wasEvaluated, forgetSuppressedEvaluation, getDb } = temporaryOutreach();
  at('2026-03-01T10:00:00.000Z');
  markEvaluated('a', 'alice', 'low_score', 20);
  at('2026-03-02T10:00:00.000Z');
  markEvaluated('a', '@Alice', 'suppressed');
  // There is one row per agent and person. The later verdict replaces the earlier one completely,
  // so the score 20 becomes null instead of staying beside a verdict that came without a score.
  expect(getDb().all('SELECT * FROM evaluated')).toMatchObject([
    { handle: 'alice', outcome: 'suppressed', score: null, at: '2026-03-02T10:00:00.000Z' },
  ]);
  markEvaluated('b', 'alice', 'suppressed');
  markEvaluated('c', 'alice', 'queued', 80);
  markEvaluated('d', 'alice', 'suppressed');
  // An empty list of agents means nobody; it must not be taken as no restriction.
  expect(forgetSuppressedEvaluation('alice', [])).toBe(0);
  // Two verdicts go, those of a and b. Agent c has a different outcome, the empty id matches no
  // agent, and d is not in the list.
  expect(forgetSuppressedEvaluation('@Alice', ['a', 'b', 'c', ''])).toBe(2);
  expect(['a', 'b', 'c', 'd'].map((agent) => wasEvaluated(agent, 'alice'))).toEqual([
    null,
    null,
    'queued',
    'suppressed',
  ]);
});
