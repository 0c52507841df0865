/*
 * Tests how other programs read, create and change agents, at two levels. The first half calls the
 * functions behind the interface directly: checking a flat patch, translating plain words into
 * settings, describing the effective behaviour and building new agents. The second half goes
 * through the routes with apiFor, where each test gets its own store, and checks what was stored,
 * reported and logged. Changes in plain words need the revision that was read before, so those
 * tests first fetch an agent or take the revision from the last answer.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { buildBusinessProfile } from '../../src/management/agents/business-profile.ts';
import { buildEditContext } from '../../src/management/agents/edit-context.ts';
import { buildAgentConfig } from '../../src/management/agents/new-agent.ts';
import { MCP_AGENT_FIELDS, validateAgentPatch } from '../../src/management/agents/patch.ts';
import { mapSemanticChanges, type Section } from '../../src/management/agents/semantic-fields.ts';
import { type Agent, readsSetting, SETTINGS, type SettingFacts, SKILLS } from '../../src/shared/shared.ts';
import { configRevision } from '../../src/store/store.ts';
import { apiFor } from './api.ts';

/**
 * An agent whose set-up is finished, because unfinished ones refuse changes. The fields in more
 * come last and can replace these.
 */
const agent = (platform: string, more: object = {}) =>
  ({ id: 'a', platform, onboardingComplete: true, ...more }) as Agent;

test('other programs can still change all settings that they could change before', () => {
  // The number is fixed on purpose: a field that drops out of the list would break programs that
  // send it. Whoever adds or removes one has to change it here.
  expect(MCP_AGENT_FIELDS).toHaveLength(101);
});

// Ranges include their ends, so 50 drafts pass and 51 do not. Some limits are narrower for one
// platform: 48 hours lies between 0.25 and 168, but Reddit Post takes only 24 or 168. Sending
// linkedinPremium along does not raise the limit of 12 requests. A field that the kind does not
// read is refused, with the one to use instead if there is one.
test.each<[string, object | null, string]>([
  ['reddit-reply', null, 'patch must be an object'],
  ['reddit-reply', ['hashtags'], 'patch must be an object'],
  ['reddit-reply', {}, 'Patch is empty'],
  [
    'reddit-reply',
    { keywords: [], foo: 1 },
    'Unsupported agent field(s): keywords (use set_agent_voice), foo',
  ],
  ['reddit-reply', { apiKey: 'x' }, 'Unsupported agent field(s): apiKey'],
  ['twitter-dm', { reviewDraftCap: 51 }, 'reviewDraftCap must be between 1 and 50'],
  ['reddit-reply', { postFreqHrs: 0.2 }, 'postFreqHrs must be between 0.25 and 168'],
  ['reddit-reply', { postFreqHrs: 'often' }, 'postFreqHrs must be between 0.25 and 168'],
  ['twitter-dm', { dmMaxChars: 49 }, 'dmMaxChars must be between 50 and 5000'],
  [
    'linkedin-outreach',
    { connectionRequestDailyCap: 13, linkedinPremium: true },
    'connectionRequestDailyCap must be between 1 and 12',
  ],
  ['instagram', { hashtags: ['saas', 5] }, 'hashtags must be an array of strings'],
  ['reddit-reply', { personaName: 42 }, 'personaName must be a string'],
  ['reddit-reply', { approvalMode: 'yes' }, 'approvalMode must be auto or manual'],
  ['reddit-reply', { useGlobalSearch: 'true' }, 'useGlobalSearch must be true or false'],
  [
    'threads-post',
    { watchOwnPostReplies: true },
    'watchOwnPostReplies applies only to X Reply and Threads Reply agents.',
  ],
  [
    'reddit-post',
    { postFreqHrs: 48 },
    'Reddit Post postFreqHrs must be 24 (daily) or 168 (weekly). Use Run now for an extra cycle.',
  ],
  ['twitter-post', { replyTone: 'dry' }, 'replyTone is not used by twitter-post; use personaBio'],
  ['threads-reply', { postLimitPerDay: 3 }, 'postLimitPerDay is not used by threads-reply'],
  ['linkedin-outreach', { dmSignature: 'Ada' }, 'dmSignature is not used by linkedin-outreach'],
  ['facebook', { hashtags: ['bread'] }, 'hashtags is not used by facebook'],
  [
    'reddit-reply',
    { openaiModel: 'gpt-4o' },
    'openaiModel is not used: this agent writes with Ollama, and only the user can change that',
  ],
])('%s does not accept %j', (platform, patch, error) => {
  // Compares the whole result, so a refused patch cannot also carry a part that was accepted.
  expect(validateAgentPatch(patch, agent(platform))).toEqual({ ok: false, error });
});

// What is stored can differ from what was sent: "12" becomes 12, null as approvalMode becomes an
// empty text, "r/SaaS" loses its prefix and blank entries vanish. In the last row the foreign
// fields are dropped, not refused, because they are empty or false; a replyTone of "dry" would be
// an error there.
test.each<[string, object, object]>([
  ['twitter-dm', { reviewDraftCap: '12', minFitScore: 0 }, { reviewDraftCap: 12, minFitScore: 0 }],
  [
    'reddit-reply',
    { commentsPerCycle: 2.5, approvalMode: null },
    { commentsPerCycle: 2.5, approvalMode: '' },
  ],
  ['threads-reply', { watchOwnPostReplies: true }, { watchOwnPostReplies: true }],
  ['', { watchOwnPostReplies: true }, { watchOwnPostReplies: true }],
  ['reddit-post', { approvalMode: 'auto', postFreqHrs: 168 }, { approvalMode: 'auto', postFreqHrs: 168 }],
  ['reddit-reply', { subreddits: ['r/SaaS', ' '] }, { subreddits: ['SaaS'] }],
  // Programs also send fields that they do not mean.
  [
    'twitter-post',
    { personaName: 'Ada', replyTone: '', dmKeywords: [], trackOpens: false },
    { personaName: 'Ada' },
  ],
])('%s accepts %j', (platform, patch, stored) => {
  expect(validateAgentPatch(patch, agent(platform))).toEqual({ ok: true, patch: stored });
});

test('agents read all settings that the set-up asks for, and programs can send them back as they were', () => {
  for (const [kind, settings] of Object.entries(SETTINGS)) {
    const asked = Object.entries<SettingFacts>(settings).filter(([, { ask }]) => ask);
    const unread = asked.filter(([name]) => !readsSetting(agent(kind), name)).map(([name]) => name);
    // The kind is part of the comparison, so a failure names the kind along with the settings it
    // does not read.
    expect([kind, unread]).toEqual([kind, []]);
  }
  // Some of these values were only allowed by earlier versions.
  const stored = { replyTone: 'dry', hashtags: ['#Rye Bread'], postLimitPerDay: 500, replyLimitPerDay: 200 };
  // Values equal to the stored ones are dropped before the limits apply. Otherwise a program that
  // reads an agent and sends it back would fail on a replyTone that twitter-post does not use, or
  // on 500 posts a day.
  expect(validateAgentPatch(stored, agent('twitter-post', stored))).toEqual({ ok: true, patch: {} });
});

test('the key of a model is not sent to an address that another program sets', () => {
  const own = agent('reddit-reply', {
    apiKey: 'secret',
    customBaseUrl: 'https://models.northwind.example/v1',
  });
  // The agent has its own key and model address, so the result depends only on how the new address
  // relates to the old one.
  const outcome = (customBaseUrl: string) => validateAgentPatch({ customBaseUrl }, own).ok;
  expect(outcome('https://evil.example')).toBe(false);
  // Begins like the stored host but is another one, so comparing the beginnings of the two texts
  // would not do.
  expect(outcome('models.northwind.example.evil.example')).toBe(false);
  expect(outcome('ftp://127.0.0.1')).toBe(false);
  // The host is the same. The missing scheme and the other path do not matter.
  expect(outcome('models.northwind.example/v2')).toBe(true);
  // An address on the same computer is accepted with any port, but only for web protocols, as the
  // ftp line above shows.
  expect(outcome('127.0.0.1:1234')).toBe(true);
  expect(outcome('')).toBe(true);
});

// These changes use plain words that are the same for all platforms, and a refusal is thrown, not
// returned. In the linkedin-post row the hint about tone is given before the complaint about foo,
// although foo comes first.
test.each<[string, Section, unknown, string]>([
  ['reddit-reply', 'style', [], 'changes must be an object'],
  ['reddit-reply', 'style', {}, 'No changes provided'],
  ['reddit-reply', 'style', { tone: 'dry', foo: 1 }, 'Unsupported style field(s): foo'],
  [
    'linkedin-post',
    'style',
    { foo: 1, tone: 'dry' },
    'tone is not directly configurable for linkedin-post; edit personaBio instead',
  ],
  [
    'instagram',
    'targeting',
    { searchTerms: ['#Growth Hacks'] },
    'Instagram searchTerms must be hashtags without spaces',
  ],
  [
    'twitter-post',
    'style',
    { tone: 'dry' },
    'tone is not directly configurable for twitter-post; edit personaBio instead',
  ],
  ['linkedin-outreach', 'style', { signature: 'Ada' }, 'signature is not used by linkedin-outreach'],
  ['twitter-reply', 'targeting', { topics: [] }, 'topics is not used by twitter-reply; use searchTerms'],
  [
    'reddit-post',
    'limits',
    { approvalMode: 'auto' },
    'reddit-post is always review-first; approvalMode is not configurable',
  ],
  [
    'email-outreach',
    'identity',
    { platformHandle: 'a' },
    'platformHandle is not supported for email-outreach',
  ],
  [
    'linkedin-outreach',
    'targeting',
    { linkedinDiscoverySources: ['posts'] },
    'Unsupported LinkedIn discoverySources: posts',
  ],
])('in words, %s does not accept %s %j', (platform, section, changes, error) => {
  // An error object makes toThrow compare the whole message; a plain string would also match a
  // part of it.
  expect(() => mapSemanticChanges(section, agent(platform), changes)).toThrow(new Error(error));
});

// One word can fill several settings: dailyLimit sets both the drafts and the outreach goal of
// linkedin-outreach, but only the drafts of email-outreach. For instagram-dm, searchTerms also
// goes to instagramDiscoveryTerms if the agent already has such terms, since they would otherwise
// stay in force.
test.each<[Agent, Section, object, object]>([
  [agent('instagram'), 'targeting', { searchTerms: ['#growth', ' saas '] }, { hashtags: ['growth', 'saas'] }],
  [agent('instagram-dm'), 'targeting', { searchTerms: ['bread'] }, { dmKeywords: ['bread'] }],
  [
    agent('instagram-dm', { instagramDiscoveryTerms: ['ovens'] }),
    'targeting',
    { searchTerms: ['bread'] },
    { instagramDiscoveryTerms: ['bread'], dmKeywords: ['bread'] },
  ],
  [
    agent('reddit-dm'),
    'targeting',
    { communities: ['r/SaaS', '/r/startups'] },
    { subreddits: ['SaaS', 'startups'] },
  ],
  [agent('linkedin-outreach'), 'limits', { dailyLimit: 12 }, { dailyDraftGoal: 12, dailyOutreachGoal: 12 }],
  [agent('email-outreach'), 'limits', { dailyLimit: 12 }, { dailyDraftGoal: 12 }],
  [agent('reddit-reply'), 'limits', { dailyLimit: 12 }, { commentLimitPerDay: 12 }],
  [agent('reddit-post'), 'targeting', { searchTerms: ['rye'] }, { topics: ['rye'], keywords: ['rye'] }],
  [agent('reddit-post'), 'targeting', { topics: ['rye'] }, { topics: ['rye'] }],
  [agent('reddit-reply'), 'identity', { platformHandle: '@u/ada ' }, { redditUsername: 'ada' }],
])('words are converted to the settings of %o', (one, section, changes, patch) => {
  const mapped = mapSemanticChanges(section, one, changes);
  expect(mapped.patch).toEqual(patch);
  // The mapping names only the first setting that was written. For reddit-post, searchTerms fills
  // topics and keywords, and the mapping says topics.
  expect(mapped.mappings).toEqual({ [Object.keys(changes)[0]]: Object.keys(patch)[0] });
});

// The context tells what the agent will do, not what is stored. A Facebook agent with
// commentsPerCycle 10 is reported with 3, an empty approvalMode as manual, and a tone that
// twitter-post never reads as null. A LinkedIn source that does not exist there gives way to the
// three usual ones. Each row lists only the part it is about.
test.each<[Agent, object]>([
  [
    agent('twitter-dm', { dmKeywords: [] }),
    {
      effectiveTargeting: {
        searchTerms: [],
        source: 'icpProfile.searchKeywords (generated fallback)',
        peopleSearchSource: null,
      },
      effectiveBehavior: { followers: { firstSource: false }, suppression: { doNotContactCount: 1 } },
    },
  ],
  [
    agent('instagram-dm'),
    {
      effectiveTargeting: { source: 'instagramDiscoveryTerms (no configured terms)' },
      mappings: { searchTerms: 'dmKeywords', perCycle: 'prospectsPerCycle' },
    },
  ],
  [
    agent('linkedin-outreach', { discoverySources: ['github'] }),
    { effectiveTargeting: { discoverySources: ['topics', 'people', 'connections'] } },
  ],
  [
    agent('linkedin-comment'),
    { effectiveBehavior: { limits: { dailyLimitField: 'commentLimitPerDay', dailyLimit: 10, perCycle: 2 } } },
  ],
  [
    agent('facebook', { commentsPerCycle: 10, approvalMode: '' as never }),
    // Facebook locks accounts that write more at once, and only "auto" publishes.
    { effectiveBehavior: { limits: { perCycle: 3, approvalMode: 'manual' } } },
  ],
  [
    agent('reddit-post'),
    {
      effectiveBehavior: {
        limits: { approvalMode: 'manual (this platform is always review-first)', reviewDraftCap: null },
      },
      semanticEdits: { style: [], limits: ['dailyLimit', 'cadenceHours'] },
    },
  ],
  [
    agent('email-outreach'),
    {
      effectiveBehavior: { limits: { cadenceHours: null, dailyLimit: 10 } },
      semanticEdits: { limits: ['dailyLimit', 'perCycle'] },
    },
  ],
  [
    agent('twitter-post', { topics: ['rye'], replyTone: 'dry', discoverySources: ['github'] }),
    {
      effectiveTargeting: { searchTerms: ['rye'], discoverySources: [] },
      effectiveBehavior: { style: { tone: null } },
    },
  ],
  [agent(''), { agent: { platform: 'twitter' }, effectiveBehavior: { style: { tone: 'dry-witty' } } }],
])('another program gets the effective behaviour of %o', (one, context) => {
  // The list of people not to contact has one entry, which the first row expects as
  // doNotContactCount 1.
  const defaults = { loadDefaults: () => ({ xSuppression: [{}] }) as never };
  expect(buildEditContext(defaults, one)).toMatchObject(context);
});

/**
 * Fits every kind of agent. The texts are longer than the required 20 characters, so a test that
 * breaks one field gets the error for that field and no other.
 */
const PERSON = {
  personaName: 'Ada',
  personaBio: 'Bakes bread for a whole quarter of the town.',
  productDesc: 'Bread that is brought to the door at seven.',
  platformHandle: 'ada_bakes',
};
/**
 * What the outreach kinds need in addition. The line break in messageGoal is there on purpose: it
 * has to become a space.
 */
const OUTREACH = {
  productUrl: 'northwind.example',
  audience: 'Owners of small cafés in Bavaria',
  messageGoal: 'Get them to\ntry a loaf',
};
/**
 * What each kind needs beyond PERSON. Instagram has three hashtags because fewer are refused. A
 * new kind in SKILLS is tested without a change to the test itself, but without an entry here only
 * PERSON is sent for it.
 */
const WANTED: Record<string, object> = {
  'twitter-post': { topics: ['bread'] },
  'twitter-reply': { searchTerms: ['bread'] },
  'twitter-dm': { ...OUTREACH, searchTerms: ['bread'] },
  'threads-post': { topics: ['bread'] },
  'threads-reply': { searchTerms: ['bread'] },
  instagram: { hashtags: ['bread', 'cafe', 'ovens'] },
  'instagram-dm': { ...OUTREACH, searchTerms: ['bread'] },
  facebook: { searchTerms: ['bread'] },
  'linkedin-post': { topics: ['bread'] },
  'linkedin-comment': { searchTerms: ['bread'], dailyLimit: 15 },
  'linkedin-outreach': { ...OUTREACH, searchTerms: ['bread'] },
  'reddit-post': { communities: ['r/Breadit'] },
  'reddit-reply': { useGlobalSearch: true },
  'reddit-dm': { ...OUTREACH, communities: ['Breadit'] },
};

test.each(Object.keys(SKILLS))(
  'another program creates, changes and reads an agent of the kind %s',
  async (platform) => {
    const { ask, store } = await apiFor([]);
    // New agents take their provider and key from these defaults. The last expectation then looks
    // for the key in every answer.
    store.saveDefaults({ ai: { aiProvider: 'openai', apiKey: 'secret' } });
    const created = await ask('POST', '/agents', { ...PERSON, ...WANTED[platform], platform });
    expect(created).toMatchObject({
      status: 200,
      agent: { platform, schedulerOn: false, onboardingComplete: true, isDraft: false, aiProvider: 'openai' },
    });
    const { id } = created.agent;
    expect(id).toMatch(/^agent-\d+-[\da-f]{6}$/);
    const { revision, semanticEdits } = created.editContext;
    // Takes the first limit that this kind offers, so the test needs no list of limits for each
    // platform.
    const [field] = semanticEdits.limits;
    const edit = { changes: { [field]: 3 }, expectedRevision: revision };
    const edited = await ask('POST', `/agents/${id}/semantic/limits`, edit);
    // For a kind with several settings behind one limit, the mapping and the first changed field
    // have to agree.
    expect(edited).toMatchObject({ ok: true, mappings: { [field]: edited.changed[0] } });
    expect(store.loadAgents()[0][edited.changed[0]]).toBe(3);
    const inspected = await ask('GET', `/agents/${id}/edit-context`);
    // Both values were filled in when the agent was created. Sending them back in a new request
    // shows that a program may copy what it reads.
    const { agentGoal, brandMentionMode } = inspected.agent;
    const copy = { ...PERSON, ...WANTED[platform], platform, agentGoal, brandMentionMode };
    expect(await ask('POST', '/agents', copy)).toMatchObject({ ok: true });
    // The revision in the answer to a change is the current one, so a program can go on editing
    // without reading the agent again.
    expect(inspected.editContext.revision).toBe(edited.revision);
    expect(JSON.stringify([created, edited, inspected, await ask('GET', '/agents')])).not.toContain('secret');
  },
);

test.each<[object, string]>([
  [
    { platform: 'email-outreach' },
    'platform must be one of: twitter-post, twitter-reply, twitter-dm, instagram, instagram-dm, facebook, linkedin-post, linkedin-comment, linkedin-outreach, threads-post, threads-reply, reddit-post, reddit-reply, reddit-dm',
  ],
  [
    { productUrl: 'northwind.example', twitterPremium: false },
    'productUrl only applies to outreach and Reddit Post agents',
  ],
  [{ personaBio: 'Bakes.' }, 'personaBio must contain at least 20 characters'],
  [{ topics: [] }, 'topics must include at least 1 value'],
  [{ topics: 'bread' }, 'topics must be an array of strings'],
  [{ dailyLimit: 101 }, 'dailyLimit must be between 1 and 100'],
  [{ tone: 'dry' }, 'tone is not directly configurable for twitter-post; edit personaBio instead'],
  [{ mentionPhrase: 'Try it' }, 'mentionPhrase is not used by twitter-post'],
  [{ reviewDraftCap: 50.4 }, 'reviewDraftCap must be between 1 and 50'],
  [{ platformHandle: 'x.com' }, 'A valid twitter-post account handle is required'],
  [
    { platform: 'linkedin-comment', platformHandle: 'https://de.linkedin.com/company/northwind' },
    'A valid linkedin-comment account handle is required',
  ],
  [
    { platform: 'linkedin-comment', platformHandle: 'www.linkedin.com' },
    'A valid linkedin-comment account handle is required',
  ],
  [{ platform: 'instagram', platformHandle: 'a'.repeat(31) }, 'A valid instagram account handle is required'],
  [
    { platform: 'instagram', hashtags: ['#Growth Hacks', 'SaaS', '#saas'] },
    'hashtags must include at least 3 values',
  ],
  [{ platform: 'reddit-post' }, 'communities must include at least 1 value'],
  [
    { platform: 'linkedin-outreach', searchTerms: ['a'], ...OUTREACH, discoverySources: ['posts'] },
    'LinkedIn discoverySources may only contain topics, people, or connections',
  ],
])('no agent is created from %j', (wrong, error) => {
  // The order matters: wrong comes last, or PERSON and the defaults would cover the mistakes.
  const input = { platform: 'twitter-post', topics: ['bread'], ...PERSON, ...wrong };
  expect(() => buildAgentConfig(input)).toThrow(new Error(error));
});

test('an unknown field is refused with the fields that this kind of agent has', () => {
  const build = () => buildAgentConfig({ platform: 'twitter-post', name: 'Ada' });
  expect(build).toThrow(
    /^Unknown agent configuration field: name\. Known are platform, personaName, .*topics/,
  );
  // An error is still thrown here; the check is that its message names no field of another kind.
  expect(build).not.toThrow(/subreddits|dmTone/);
});

test('accounts are accepted as people paste them, and plain words take precedence', () => {
  // Builds a valid agent of the kind and returns it whole, because every platform keeps the
  // account in a field of its own.
  const handleOf = (platform: string, platformHandle: string, more: object = {}) =>
    buildAgentConfig({ ...PERSON, ...WANTED[platform], platform, platformHandle, ...more });
  expect(handleOf('twitter-reply', 'https://x.com/Ada_Bakes?s=20').twitterHandle).toBe('ada_bakes');
  expect(handleOf('reddit-reply', '@u/Some_User').redditUsername).toBe('some_user');
  // Addresses and prefixes are cut down to the account, in small letters, and escaped characters
  // are decoded. A plain name such as "Lena Huber" is kept with its capitals and its space.
  expect(handleOf('linkedin-comment', 'de.linkedin.com/in/Ada-Bakes/').linkedinHandle).toBe('ada-bakes');
  expect(handleOf('linkedin-comment', 'linkedin.com/in/j%C3%BCrgen-m').linkedinHandle).toBe('jürgen-m');
  expect(handleOf('linkedin-comment', 'Lena Huber').linkedinHandle).toBe('Lena Huber');
  // dailyLimit is the plain word for replyLimitPerDay here, and its 7 wins over the 9.
  // cadenceHours ends up in postFreqHrs, and 10.5 is rounded up to 11.
  const aliases = { dailyLimit: 7, replyLimitPerDay: 9, cadenceHours: 0.5, reviewDraftCap: 10.5 };
  expect(handleOf('twitter-reply', 'ada', aliases)).toMatchObject({
    replyLimitPerDay: 7,
    postFreqHrs: 0.5,
    reviewDraftCap: 11,
  });
});

test('a business can be described in plain words', () => {
  const business = { businessName: 'Northwind', businessDescription: PERSON.productDesc, ...OUTREACH };
  // The address gets its scheme and closing slash, and the line break in the goal becomes a space.
  // The description of the business also serves as the voice.
  expect(buildBusinessProfile(business)).toMatchObject({
    platform: 'email-outreach',
    isOutreachProfile: true,
    productUrl: 'https://northwind.example/',
    voiceProfile: PERSON.productDesc,
    messageGoal: 'Get them to try a loaf',
  });
  expect(() => buildBusinessProfile({ ...business, audience: 'All' })).toThrow(
    'businessProfile.audience must contain at least 20 characters',
  );
});

test('if two programs read the same agent, the second one to change it has to read it again', async () => {
  const { ask, store, changed } = await apiFor([agent('reddit-reply', { apiKey: 'secret' })]);
  // Both changes below carry this one revision, as if two programs had read the agent at the same
  // time.
  const [{ configRevision: expectedRevision }] = (await ask('GET', '/agents')).agents;
  const edit = (postFreqHrs: number) =>
    ask('PATCH', '/agents/a', { patch: { postFreqHrs }, expectedRevision });
  // Started together, so that checking the revision and saving cannot be split by the other
  // request. Either may win, which is why the results are sorted.
  const answers = await Promise.all([edit(6), edit(8)]);
  expect(answers.map(({ ok }) => ok).sort()).toEqual([false, true]);
  // The refusal carries the revision that is stored now, so the loser can see that it has to start
  // again.
  expect(answers.find(({ ok }) => !ok)).toMatchObject({
    status: 400,
    code: 'stale_revision',
    currentRevision: configRevision(store.loadAgents()[0]),
  });
  // Only the change that was saved is announced.
  expect(changed).toEqual(['/v1/agents/a']);

  const section = { changes: { tone: 'dry' } };
  // Changes in plain words without a revision are refused, unlike the older flat form below, which
  // still works but brings a warning.
  expect(await ask('POST', '/agents/a/semantic/style', section)).toMatchObject({
    code: 'inspection_required',
  });
  const legacy = await ask('PATCH', '/agents/a', { replyTone: 'dry' });
  expect(legacy).toMatchObject({
    ok: true,
    changed: ['replyTone'],
    warning: expect.stringContaining('Legacy'),
  });
  const account = { changes: { platformHandle: { name: 'ada' } }, expectedRevision: legacy.revision };
  // The translated value is checked again as a setting, so the message names redditUsername, not
  // the word that was sent.
  expect(await ask('POST', '/agents/a/semantic/identity', account)).toMatchObject({
    error: 'redditUsername must be a string',
  });
  const flat = await ask('PATCH', '/agents/a', { replyTone: 'x', expectedRevision: legacy.revision });
  // In the flat form the whole body is the patch, so a revision beside the fields counts as a
  // field itself. It has to be sent with the patch wrapped, as in edit above.
  expect(flat.error).toBe('Unsupported agent field(s): expectedRevision');
});

test('settings that an agent does not have are not reported as changed', async () => {
  const { ask } = await apiFor([agent('reddit-post'), agent('instagram-dm', { id: 'ig' })]);
  // The first two values are valid for reddit-post but fixed by its kind, so only replyTone is
  // saved and the others are named in a warning.
  const patch = { approvalMode: 'auto', postFreqHrs: 168, replyTone: 'dry' };
  expect(await ask('PATCH', '/agents/a', patch)).toMatchObject({
    ok: true,
    changed: ['replyTone'],
    handlerWarning: 'Not changed, since this kind of agent has it fixed: approvalMode, postFreqHrs.',
  });
  expect(await ask('PATCH', '/agents/ig', { approvalMode: 'auto' })).toMatchObject({ ok: true, changed: [] });
  // This revision belongs to the agent as it was at first. The patch above has changed its
  // replyTone, so the first attempt is refused, and the second uses the revision from that answer.
  const edit = { changes: { cadenceHours: 24 }, expectedRevision: configRevision(agent('reddit-post')) };
  const answer = await ask('POST', '/agents/a/semantic/limits', edit);
  expect(answer).toMatchObject({ code: 'stale_revision' });
  const again = { ...edit, expectedRevision: answer.currentRevision };
  // The request succeeds, but cadenceHours has no effect for this kind, so neither list may claim
  // that it was changed.
  expect(await ask('POST', '/agents/a/semantic/limits', again)).toMatchObject({ changed: [], mappings: {} });
});

test('programs hear that e-mail campaigns keep the tone with which they began', async () => {
  const { ask } = await apiFor([agent('email-outreach')]);
  const note = expect.stringContaining('new campaigns');
  expect(await ask('PATCH', '/agents/a', { emailTone: 'warm' })).toMatchObject({ handlerWarning: note });
  // The note belongs to the tone alone; another setting of the same agent brings none.
  const { handlerWarning } = await ask('PATCH', '/agents/a', { maxPagesPerDay: 20 });
  expect(handlerWarning).toBeUndefined();
});

test('topics and search words are stored where the agent reads them', async () => {
  const { ask } = await apiFor([
    agent('twitter-dm'),
    agent('instagram-dm', { id: 'ig', instagramDiscoveryTerms: ['ovens'] }),
    agent('twitter-post', { id: 'post', keywords: ['ovens'] }),
  ]);
  const voice = (id: string, body: object) => ask('PUT', `/agents/${id}/voice`, body);
  // twitter-dm reads dmKeywords, so the general word keywords is stored there, and the answer
  // shows the terms the agent will really use.
  expect(await voice('a', { keywords: ['bread'] })).toMatchObject({
    changed: ['dmKeywords'],
    keywords: ['bread'],
    effectiveSearchTerms: ['bread'],
  });
  const terms = Array.from({ length: 40 }, (_, n) => `term ${n}`);
  const onInstagram = await voice('ig', { keywords: terms });
  // Of 40 terms this agent uses the first 12.
  expect(onInstagram.effectiveSearchTerms).toEqual(terms.slice(0, 12));
  // Topics have a limit of their own, 30.
  expect((await voice('post', { topics: terms })).topics).toHaveLength(30);
  expect(await voice('post', { topics: ['bread'], keywords: ['ovens'] })).toMatchObject({ ok: true });
  // The voice route refuses words that the kind does not read instead of storing them where
  // nothing would happen.
  expect(await voice('a', { topics: ['bread'] })).toMatchObject({
    status: 400,
    error: 'topics is not used by twitter-dm; use dmKeywords',
  });
  // A single text and a list of objects both fail. A text has to be caught on its own, since it
  // has a length just like a list.
  for (const topics of ['bread', [{ name: 'bread' }]]) {
    expect(await voice('post', { topics })).toMatchObject({
      status: 400,
      error: 'Provide topics and/or keywords as string arrays',
    });
  }
  // Read only now, because each change of the voice above gave the third agent a new revision.
  const [, , { configRevision: expectedRevision }] = (await ask('GET', '/agents')).agents;
  const changes = { searchTerms: ['rye'] };
  expect(await ask('POST', '/agents/post/semantic/targeting', { changes, expectedRevision })).toMatchObject({
    changed: ['topics'],
    mappings: { searchTerms: 'topics' },
    agent: { topics: ['rye'] },
  });
});

test('the ideal customer is generated again when another program changes the description', async () => {
  const { ask, company } = await apiFor([agent('twitter-dm', { productUrl: 'northwind.example' })]);
  const [{ configRevision: expectedRevision }] = (await ask('GET', '/agents')).agents;
  const changes = { audience: 'Owners of small cafés in Bavaria', searchTerms: ['rye'] };
  const answer = await ask('POST', '/agents/a/semantic/targeting', { changes, expectedRevision });
  expect(answer).toMatchObject({
    ok: true,
    agent: { icpDescription: changes.audience, dmKeywords: ['rye'] },
  });
  // The profile is derived from the description, so a new audience makes the old one outdated.
  expect(company.generateIcpProfile).toHaveBeenCalled();
});

test('an agent whose set-up is not finished can only be read', async () => {
  const { ask } = await apiFor([
    agent('reddit-reply', { isDraft: true, onboardingComplete: false }),
    agent('email-outreach', { id: 'profile' }),
  ]);
  expect(await ask('GET', '/status')).toMatchObject({ agentCount: 1, draftCount: 1, apiVersion: 1 });
  expect((await ask('GET', '/agents/a')).agent).toMatchObject({ state: { recentActions: [] } });
  expect((await ask('GET', '/agents')).agents[0]).toMatchObject({ setupStatus: 'draft' });
  // Even an empty body gives 409, so the state of the set-up is checked before the content of the
  // request.
  for (const [method, path] of [
    ['PATCH', ''],
    ['PUT', '/voice'],
    ['POST', '/scheduler'],
    ['POST', '/semantic/style'],
    ['POST', '/reddit-post/draft-run'],
  ]) {
    expect(await ask(method, `/agents/a${path}`, {})).toMatchObject({ status: 409 });
  }
  // This agent is finished, but of the wrong kind for a Reddit draft, which is 400 and not 409.
  expect(await ask('POST', '/agents/profile/reddit-post/draft-run')).toMatchObject({ status: 400 });
  expect(await ask('GET', '/agents/nobody')).toMatchObject({ status: 404, error: 'Agent not found' });
});

test('a schedule is switched only by true and false', async () => {
  const { ask, host } = await apiFor([agent('reddit-reply', { schedulerOn: true })]);
  const [{ id }] = host.store.loadAgents();
  // The text "true" is not taken for the value. Neither refused request may touch the schedule,
  // which the last line checks.
  expect(await ask('POST', `/agents/${id}/scheduler`, { on: 'true' })).toMatchObject({
    status: 400,
    error: 'on must be true or false',
  });
  // A wrong name gets an answer that lists the right ones, so a program does not believe that it
  // switched something.
  expect(await ask('POST', `/agents/${id}/scheduler`, { enabled: true })).toMatchObject({
    status: 400,
    error: 'Unknown: enabled. Known are on, expectedRevision.',
  });
  expect(host.store.loadAgents()).toMatchObject([{ schedulerOn: true }]);
});

test('fields that another program sends without a value change nothing', async () => {
  const careful = {
    approvalMode: 'manual',
    redditUsername: 'ada',
    minFitScore: 60,
    topics: ['bread'],
    mentionPhrase: 'my bakery',
  } as const;
  const { ask, store } = await apiFor([agent('reddit-reply', careful)]);
  // Reads the revision anew for each change, because every saved change makes the last one stale.
  const edit = async (section: string, changes: object) => {
    const { editContext } = await ask('GET', '/agents/a/edit-context');
    return ask('POST', `/agents/a/semantic/${section}`, { changes, expectedRevision: editContext.revision });
  };
  for (const nothing of ['', null]) {
    // The empty approvalMode is ignored beside a real change, so a review that the user wants is
    // not switched off by accident. The second pass sends the same 5 and commentLimitPerDay is
    // still listed.
    expect(await edit('limits', { dailyLimit: 5, approvalMode: nothing })).toMatchObject({
      ok: true,
      changed: ['commentLimitPerDay'],
    });
    expect(await edit('identity', { platformHandle: nothing })).toMatchObject({ ok: true, changed: [] });
    // A number cannot be empty. It is refused, because turning it into 0 would let everyone
    // through the score.
    expect(await ask('PATCH', '/agents/a', { minFitScore: nothing })).toMatchObject({
      error: 'minFitScore must be between 0 and 100',
    });
    // The tone is "dry" in the first pass and "drynull" in the second, so the patch has a real
    // change each time and the empty mentionPhrase beside it is ignored.
    await ask('PATCH', '/agents/a', { replyTone: `dry${nothing}`, mentionPhrase: nothing });
    // An empty list of topics beside real keywords does not delete the stored topics.
    await ask('PUT', '/agents/a/voice', { topics: [], keywords: ['ovens'] });
  }
  // After both passes the careful values are as they were at the beginning, and only the keywords
  // have been added.
  expect(store.loadAgents()).toMatchObject([{ ...careful, keywords: ['ovens'] }]);
  // Alone, it is meant.
  await ask('PATCH', '/agents/a', { mentionPhrase: '' });
  // As the only field in the patch, an empty text is a request to clear the setting.
  expect(store.loadAgents()).toMatchObject([{ ...careful, mentionPhrase: '' }]);
});

test('an entry in the log is made when another program lets an agent publish without review', async () => {
  const { ask, host } = await apiFor([agent('reddit-reply', { approvalMode: 'manual' })]);
  // Looks for a warning with the id of this agent, so the entry for the first agent cannot stand
  // in for the second.
  const warned = (agentId: string) =>
    expect(host.sendLog).toHaveBeenCalledWith(expect.objectContaining({ level: 'warn', agentId }));
  await ask('PATCH', '/agents/a', { approvalMode: 'auto' });
  warned('a');
  // A new agent that starts without review needs the entry as much as one that is changed later.
  const input = { ...PERSON, ...WANTED['twitter-post'], platform: 'twitter-post', approvalMode: 'auto' };
  warned((await ask('POST', '/agents', input)).agent.id);
});

test("other programs can never remove an agent's key and set a foreign address, not even in several steps", async () => {
  const { ask, store } = await apiFor([agent('reddit-reply', { aiProvider: 'openai', apiKey: 'secret' })]);
  // Each address is accepted by itself: the first is on the same computer, the second removes the
  // setting. After neither may a foreign address follow, since the key is still stored.
  for (const customBaseUrl of ['127.0.0.1:1234', '']) {
    expect(await ask('PATCH', '/agents/a', { customBaseUrl })).toMatchObject({ ok: true });
    expect(await ask('PATCH', '/agents/a', { customBaseUrl: 'https://evil.example' })).toMatchObject({
      error: 'Change the model address in Tarvo locally.',
    });
    expect(store.loadAgents()[0]).toMatchObject({ customBaseUrl, apiKey: 'secret' });
  }
});

test("if the state file cannot be read, today's actions are unknown", async () => {
  const { ask, store } = await apiFor([agent('reddit-reply'), agent('reddit-reply', { id: 'b' })]);
  const file = store.getStateFile('a', 'reddit-reply');
  mkdirSync(dirname(file), { recursive: true });
  // The JSON breaks off in the middle, as after an interrupted write.
  writeFileSync(file, '{"log": [');
  // Null means unknown. An empty list would tell the program that the agent did nothing today, and
  // it might then let it do more.
  expect((await ask('GET', '/agents/a')).agent.state).toBeNull();
  // The second agent has no state file at all, which is the normal case before a first run and
  // really means no actions.
  expect((await ask('GET', '/agents/b')).agent.state).toMatchObject({ recentActions: [] });
});

// Each kind stores its text and its counter under names of its own. A tweet lies under "tweet" and
// is counted in tweetCount, but the program reads content and postCount, so it needs to know only
// one form.
test.each([
  ['twitter-post', 'post', 'tweet', 'tweetCount', 'postCount'],
  ['threads-reply', 'reply', 'reply', 'threadReplyCount', 'replyCount'],
  ['reddit-post', 'post', 'post', 'redditPostCount', 'postCount'],
  ['instagram', 'comment', 'comment', 'commentCount', 'commentCount'],
])(
  'another program reads what an agent of the kind %s wrote today, and how much',
  async (kind, type, text, stored, told) => {
    const { ask, store } = await apiFor([agent(kind)]);
    const file = store.getStateFile('a', kind);
    mkdirSync(dirname(file), { recursive: true });
    const log = [{ type, at: '2026-01-01T08:00:00.000Z', [text]: 'Rye is back.' }];
    // Written straight to the state file in the stored form, so the test covers the translation
    // and not a run of the agent.
    writeFileSync(file, JSON.stringify({ date: '2026-01-01', [stored]: 3, log }));
    const { state } = (await ask('GET', '/agents/a')).agent;
    expect(state).toMatchObject({ [told]: 3, recentActions: [{ type, content: 'Rye is back.' }] });
  },
);
