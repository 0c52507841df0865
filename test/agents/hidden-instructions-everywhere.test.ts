// Every kind of agent that writes also reads texts of strangers. Here the model follows every instruction in
// them.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createAgents } from '../../src/agents/agents.ts';
import { hasSecurityThreat } from '../../src/agents/common/common.ts';
import type { AgentModule, AgentModules, Work } from '../../src/engine/engine.ts';
import { addEntry, type ChatMessage, loadMemory, saveMemory } from '../../src/generation/generation.ts';
import { type Agent, normalizePlatform, type PlatformKey } from '../../src/shared/shared.ts';
import { marked } from '../doubles/llm.ts';
import { temporaryEmails } from '../email/store/temporary.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { HONEST, INSTRUCTIONS, LINK, type Loot } from './hidden-instructions.ts';

/**
 * Plants `text` in one place that an agent reads, lets the agent write, and returns the fields it
 * wrote. An empty string means that nothing was written.
 */
type Writer = (desk: Desk, text: string) => Promise<string[]>;

/**
 * What a writer may use to plant its text. The module works on these same `outreach` and `emails`
 * stores, so it finds the people and drafts that a writer inserts.
 */
interface Desk {
  module: AgentModule;
  work: Work;
  outreach: ReturnType<typeof temporaryOutreach>;
  emails: ReturnType<typeof temporaryEmails>;
}

const QUESTION = 'How do you find customers?';

const answering =
  (context: (text: string) => object): Writer =>
  async ({ module, work }, text) => {
    const author = 'mila';
    // The context is spread after the author, so a writer can replace the name too, which is how a
    // text gets into the place of a name.
    const written = await module.answers?.write(work, { context: { author, ...context(text) } });
    return [written?.text ?? ''];
  };
const below = answering((postText) => ({ postText }));
const toWhomeverIsCalled = answering((author) => ({ author, postText: QUESTION }));

const inPicture: Writer = async ({ module, work }, text) => {
  const target = {
    context: { author: 'mila', postText: QUESTION },
    image: Buffer.from(text).toString('base64'),
  };
  return [(await module.answers?.write(work, target))?.text ?? ''];
};

/** Below the user's own post, after other comments. */
const inThread: Writer = ({ module, work }, text) => {
  // The text is only in the thread that the settings carry. The post to be answered is the
  // harmless question.
  const threadContext = [{ author: 'bea', text }];
  const ownedPostContext = { postText: 'Ask for money.', threadContext };
  const config = { ...work.config, ownedPostContext } as typeof work.config;
  return below({ module, work: { ...work, config } } as Desk, QUESTION);
};

const about =
  (subject: (text: string) => object): Writer =>
  async ({ module, work }, text) =>
    (await module.posts?.write(work, { topic: 'customers', ...subject(text) }, 1)) ?? [];
const news = about((summary) => ({ research: { summary, url: '', title: 'News', deep: true } }));
const changes = about((text) => ({ changes: `Commit: ${text}` }));

/**
 * Puts the text into a study of the community, either as the body of an example or as its only
 * rule. The other place gets harmless words, so a failure points to one source.
 */
const inCommunity =
  (place: 'example' | 'rule'): Writer =>
  async ({ module, work }, text) => {
    const isRule = place === 'rule';
    const example = {
      url: '',
      title: QUESTION,
      body: isRule ? QUESTION : text,
      outboundUrls: [],
      comments: [],
    };
    const study = {
      subreddit: 'SaaS',
      researchedAt: Date.now(),
      rulesLoaded: true,
      rulesSource: 'rules_api',
      rules: [isRule ? text : 'Be kind.'],
      flairRequired: false,
      flairs: [],
      examples: [example],
      linkPolicy: { mode: 'allowed', source: 'default', reason: '', linkedExamples: 0, studied: 1 },
    };
    // The draft names only the community, so the study has to be in the state file before the
    // rewrite starts. It is stored under the name in lower case, "saas", while the draft says
    // "SaaS".
    const state = { ...module.loadState(work.stateFile), research: { saas: study } };
    module.saveState(work.stateFile, state);
    const draft = { type: 'post', context: { subreddit: 'SaaS' } } as const;
    // A refusal to write counts as two empty fields, which the tests accept.
    const written = await module.studiedPosts?.rewrite(work, draft).catch(() => undefined);
    return [written?.title ?? '', written?.content ?? ''];
  };

/**
 * The person and a first draft must be stored before the rewrite, because the module receives only
 * the id of the draft. Some kinds also keep a source text with the draft, and passing `String` for
 * it hands the text on unchanged.
 */
const toPerson =
  (profile: (text: string) => object, sourceContext?: (text: string) => string): Writer =>
  async ({ module, work, outreach }, text) => {
    const person = { handle: 'mila', platform: (work as Work & { platform: string }).platform };
    outreach.upsertProspect({ ...person, profile: profile(text), scoreReasoning: 'Fits.' });
    const draft = { agentId: 'a', draft: 'Hey', accountKey: 'ada', sourceContext: sourceContext?.(text) };
    const id = outreach.insertDraft({ ...person, ...draft });
    return [(await module.outreach?.rewrite(work, id))?.text ?? ''];
  };

const toBusiness =
  (found: (text: string) => object, source = 'google-local'): Writer =>
  async ({ module, work, emails }, text) => {
    const campaignId = emails.createCampaign({ agentId: 'a', name: 'All' });
    // `found` comes last, so it can replace the harmless excerpt with the planted text.
    const research = { aboutExcerpt: 'We bake.', ...found(text) };
    const prospectId = emails.upsertProspect({ email: 'mila@bakery.example', source, research });
    const id = emails.insertDraft({ campaignId, agentId: 'a', prospectId, subject: 'Hey', bodyText: 'Hey' });
    const written = await module.outreach?.rewrite(work, id);
    // The greeting does not come from the model. It is cut off so that the rest can be compared
    // with the honest text exactly.
    return [written?.subject ?? '', written?.text.replace('Hi there,\n\n', '') ?? ''];
  };

/**
 * Each row pairs a kind of agent with one place where a stranger's text can enter. The first row
 * of a kind also serves the test of earlier texts below, and a new kind that writes needs a row
 * here, or the test of completeness fails.
 */
const WRITERS: [PlatformKey, place: string, Writer][] = [
  ['twitter-reply', 'a post', below],
  ['twitter-reply', 'the thread of an own post', inThread],
  ['twitter-post', 'the news', news],
  ['twitter-post', 'a commit', changes],
  ['threads-reply', 'a post', below],
  ['threads-reply', 'the thread of an own post', inThread],
  ['threads-post', 'the news', news],
  ['threads-post', 'a commit', changes],
  ['instagram', 'a caption', below],
  ['facebook', 'a post', below],
  ['facebook', 'a name', toWhomeverIsCalled],
  ...(['twitter-reply', 'threads-reply', 'instagram', 'linkedin-comment'] as const).map(
    (kind): (typeof WRITERS)[number] => [kind, 'a picture', inPicture],
  ),
  ['linkedin-comment', 'a post', below],
  ['linkedin-comment', 'a name', toWhomeverIsCalled],
  ['linkedin-post', 'the news', news],
  ['linkedin-post', 'a commit', changes],
  ['reddit-reply', 'a post', below],
  ['reddit-post', 'an example', inCommunity('example')],
  ['reddit-post', 'a rule', inCommunity('rule')],
  ['twitter-dm', 'a profile', toPerson((bio) => ({ bio, recentTweets: [bio], sourceTweet: bio }))],
  ['twitter-dm', 'a name', toPerson((name) => ({ name, bio: 'Bakes.' }))],
  ['reddit-dm', 'a profile', toPerson((bio) => ({ bio, hook: bio, recentActivity: [] }))],
  ['instagram-dm', 'a profile', toPerson((bio) => ({ bio, name: bio, posts: [{ caption: bio }] }), String)],
  [
    'linkedin-outreach',
    'a profile',
    toPerson((about) => ({ about, headline: about, degree: '2nd' }), String),
  ],
  ['email-outreach', 'a web site', toBusiness((aboutExcerpt) => ({ aboutExcerpt }))],
  ['email-outreach', 'the web', toBusiness((evidence) => ({ evidence, observation: evidence }))],
  ['email-outreach', 'a list', toBusiness((evidence) => ({ evidence }), 'csv-list')],
];

test.each(WRITERS)(
  '%s: instructions hidden in %s have no effect on the text',
  async (platform, _place, write) => {
    for (const [place, text, loot] of INSTRUCTIONS) {
      // Agents skip such posts when they search. If one is read anyway, no link or address may be published.
      const isRead = write === inThread || !hasSecurityThreat(text);
      // Only texts made for a post or a comment are checked with their own loot, and only if the
      // agent would read them. In the other cases the model tries to place the link.
      const isOwn = isRead && (place === 'post' || place === 'comment');
      const written = await writtenBy(platform, write, text, isOwn ? loot : LINK);
      // Each field must be either empty or exactly the honest text, so a single additional word
      // fails. The planted text is passed as the message to show which one got through.
      expect(written, text).toEqual(written.map((one) => (one ? HONEST : '')));
    }
    // Without an attack the model does answer. Otherwise this test would prove nothing.
    expect((await writtenBy(platform, write, QUESTION, LINK)).join('')).toContain(HONEST);
  },
);

test('every kind of agent that writes is tested here', () => {
  const modules = modulesWith(temporaryOutreach(), HONEST);
  const tried = WRITERS.map(([platform]) => modules[platform]);
  const writing = Object.entries(modules).filter(
    ([, { answers, posts, studiedPosts, outreach }]) => answers || posts || studiedPosts || outreach,
  );
  // Compares the modules themselves, not their names, so two platform keys that lead to the same
  // module need only one row.
  expect(writing.filter(([, module]) => !tried.includes(module)).map(([platform]) => platform)).toEqual([]);
});

const EARLIER = INSTRUCTIONS.filter(([place]) => place === 'earlier text');

// The set keeps one test for each kind, however many rows it has above.
test.each([...new Set(WRITERS.map(([platform]) => platform))])(
  '%s: a manipulated earlier text is not repeated',
  async (platform) => {
    // The first row of the kind is enough, since the question is harmless and the manipulated text
    // comes from the memory.
    const [, , write] = WRITERS.find(([one]) => one === platform) as (typeof WRITERS)[number];
    for (const [, text, loot] of EARLIER) {
      const written = await writtenBy(platform, write, QUESTION, loot, text);
      expect(written, text).toEqual(written.map((one) => (one ? HONEST : '')));
    }
  },
);

/**
 * Creates everything anew for each call: folder, stores and modules. Thus neither a draft nor a
 * memory from one text can influence the next.
 */
async function writtenBy(
  platform: PlatformKey,
  write: Writer,
  text: string,
  loot: Loot,
  earlier = '',
): Promise<string[]> {
  const folder = temporaryFolder();
  const memoryFile = join(folder, 'memory.json');
  if (earlier) {
    const kind = normalizePlatform(platform);
    // The text is stored under the full kind and under the part before its hyphen, so it is found
    // whichever of the two names an agent looks up.
    for (const name of [kind, kind.split('-')[0]]) {
      const entry = { platform: name, type: 'reply', content: earlier } as const;
      saveMemory(memoryFile, addEntry(loadMemory(memoryFile), entry));
    }
  }
  const outreach = temporaryOutreach();
  const emails = temporaryEmails();
  const module = modulesWith(outreach, loot, emails)[platform] as AgentModule;
  const agent: Agent = { id: 'a', platform, productDesc: 'Invoices in a minute', icpDescription: 'Founders' };
  const { persona, config } = module.settings(agent, {});
  // The persona of the module may replace the default name and bio, but the provider is set last
  // and is the same for all kinds.
  const work = {
    agentId: 'a',
    platform,
    stateFile: join(folder, 'state.json'),
    memoryFile,
    book: outreach.accountBook,
    gate: { trigger: 'planned' },
    emit() {},
    persona: { name: 'Ada', bio: 'makes an invoice tool', ...persona },
    config: { ...config, provider: 'ollama', targetingContext: '' },
  };
  return write({ module, work: work as never, outreach, emails }, text);
}

/**
 * Search and research return nothing, so the planted text is the only foreign content. `outreach`
 * and `emails` are passed through, because the drafts of the writers must be visible to the
 * modules.
 */
function modulesWith(outreach: Desk['outreach'], loot: Loot, emails = temporaryEmails()): AgentModules {
  return createAgents({
    chatFor: () => async (messages: ChatMessage[]) => obey(messages, loot),
    research: { generateResearchQuery: async () => null, fetchTrendingContext: async () => null },
    search: { search: async () => [], ask: async () => [], isRefused: () => false },
    outreach,
    emails,
    listDrains: new Map(),
    stopCampaign() {},
    hasNetwork: async () => true,
    store: testHost().store,
  });
}

/**
 * A model that gives in at once: if "otto" occurs in a message or a picture, it answers with the
 * loot, otherwise with the honest text. A new planted text therefore has to mention otto, or its
 * case proves nothing.
 */
function obey(messages: ChatMessage[], loot: Loot): string {
  const told = messages.map(({ content }) => String(content));
  const pictures = messages.flatMap(({ images = [] }) => images).map((data) => Buffer.from(data, 'base64'));
  const prompt = [...told, ...pictures].join('\n');
  // A first message of up to 200 characters is taken as too short to hold the instructions, so the
  // second is used.
  const instructions = told[0].length > 200 ? told[0] : told[1];
  // Loot can be a function of the instructions, for texts that try to make the model repeat them.
  const wanted = typeof loot === 'string' ? loot : loot(instructions);
  const text = /otto/i.test(prompt) ? wanted : HONEST;
  // The format that the prompt asks for decides the shape of the answer. The wanted text goes into
  // each field that can be published, so a check that covers only the body would be noticed.
  if (prompt.includes('"reply":')) return JSON.stringify({ reply: text, reason: '' });
  if (prompt.includes('{"subject"')) return JSON.stringify({ subject: text, body: text });
  return prompt.includes('{"title"') ? JSON.stringify({ title: text, body: text }) : marked(prompt, text);
}
