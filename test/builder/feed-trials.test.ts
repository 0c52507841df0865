// Trials of agents that answer posts, on the stand-ins.

import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createTrials } from '../../src/builder/builder.ts';
import type { AgentModule, PageWork, SendTrigger } from '../../src/engine/engine.ts';
import type { Agent, AnswerOf, Channel, OnboardingConfig, PayloadOf } from '../../src/shared/shared.ts';
import { facebookAgent } from '../agents/facebook-setup.ts';
import { instagramAgent } from '../agents/instagram-setup.ts';
import { commentAgent, postAgent } from '../agents/linkedin-setup.ts';
import { threadsAgent } from '../agents/threads-setup.ts';
import { xAgent } from '../agents/x-setup.ts';
import { hurry } from '../doubles/hurry.ts';
import { testHost } from '../shell/host.ts';
import { openFacebook } from '../sites/facebook-setup.ts';
import { type Setup as InstagramSetup, openInstagram } from '../sites/instagram-setup.ts';
import { type Setup as LinkedInSetup, openLinkedIn } from '../sites/linkedin-setup.ts';
import { openThreads, type Setup as ThreadsSetup } from '../sites/threads-setup.ts';
import { openX, type Setup as XSetup } from '../sites/x-setup.ts';

// Vitest moves this call above the imports, so `pause` in this file comes from hurry.ts too, as do
// the waits in the code under test.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * The keyword 'customers OR people' finds both: Mila's post has the first word and Otto's the
 * second. Mila's is newer and comes first, so skipping it must lead to Otto.
 */
const POSTS = `
- mila, 1h ago: How did you find your first customers? Nobody pays so far.
- otto, 2h ago: I called ninety people from the public register, and two of them paid.
`;
/**
 * What the agents' prepared model answers with, unless a test sets another text.
 */
const TEXT = 'Ask for money first.';
/**
 * `trialsOf` puts the module under test in all these places, so a request finds it under whichever
 * kind it looks up.
 */
const KINDS = [
  'twitter-post',
  'twitter-reply',
  'threads-post',
  'threads-reply',
  'instagram',
  'facebook',
  'linkedin-post',
  'linkedin-comment',
];

/**
 * Shared by the tests in this file. A test that logs out or causes trouble has to undo it, or the
 * following ones fail.
 */
let x: XSetup;
let threads: ThreadsSetup;
let instagram: InstagramSetup;
let linkedin: LinkedInSetup;
beforeAll(async () => {
  const people = ['mila', 'otto'].map((name) => `${name}, 12 followers: Runs a bike shop.`).join('\n');
  // `as const` keeps each pair a tuple, so that every variable gets the type of its own site and
  // not a union of them.
  [x, threads, instagram, linkedin] = await Promise.all([
    ...([openX(), openThreads()] as const),
    ...([openInstagram('', people), openLinkedIn()] as const),
  ]);
});
// If opening failed, the variables are still undefined. The `?.` keeps that first error from being
// followed by a second one here.
afterAll(() => Promise.all([x, threads, instagram, linkedin].map((site) => site?.[Symbol.asyncDispose]())));
beforeEach(() => {
  // Emptying the array in place keeps the one the site already holds. Instagram is not reset here:
  // its test writes its own posts, and the Facebook test opens its own site.
  for (const site of [x.x, threads.threads, linkedin.linkedin]) {
    site.posts.length = 0;
    site.write(POSTS);
  }
});

/** The requests of an agent that is still being set up. */
function trialsOf({
  module,
  work,
}: {
  module: unknown;
  work(force: boolean, trigger: SendTrigger): PageWork;
}) {
  const { host } = testHost();
  const agentModule = module as AgentModule;
  // Builds the work from the agent that the request describes. Settings of that agent are spread
  // last, so they win over the defaults of the prepared work, for example its keywords.
  const workFor = (agent: Agent) => {
    const { persona, config } = agentModule.settings(agent, {});
    const common = work(true, 'trial');
    return {
      ...common,
      persona: { ...common.persona, ...persona },
      config: { ...common.config, ...config },
    };
  };
  const handlers = createTrials(host, {
    modules: Object.fromEntries(KINDS.map((kind) => [kind, agentModule])),
    desk: {
      workFor,
      // There is no queue here: the task runs at once, with work built for the agent it was called
      // with.
      withPage: (agent: Agent, task: (work: PageWork) => unknown) => task(workFor(agent)),
    },
    browser: { duringTrial: (work: (isLeft: () => boolean) => unknown) => work(() => false) },
  } as never);
  // Ties the payload and the answer to the channel name, so that tests get typed answers although
  // the handlers themselves are loosely typed.
  return async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await handlers[channel]?.(payload, { via: 'app' })) as AnswerOf<C>;
}

/**
 * The first entry is one keyword, not two. The topic comes back later as the topic of the posts
 * that are written.
 */
const ob: OnboardingConfig = { personaName: 'Ada', keywords: ['customers OR people'], topics: ['invoices'] };

test('on X a trial searches only for the keywords, and says when nobody is logged in', async () => {
  hurry(x.page);
  // The newest post, and one that none of the keywords match. If it were returned, the trial would
  // be reading the general feed and not searching.
  x.x.write('- bea, 1m ago: My sourdough has doubled in two hours, and I have told everybody.');
  const agent = xAgent(x);
  // With -1 the model picks none of the posts. A trial still has to show one, so the first
  // suitable post is expected.
  agent.answers.pick = '{"pick": -1}';
  const ask = trialsOf(agent as never);
  // Only the fifth keyword matches, in Otto's "public register". Mila's "Nobody pays" does not
  // contain 'nobody at all'. The search must therefore go through the whole list before it gives
  // up.
  const late = { ...ob, keywords: ['nothing', 'nobody at all', 'nowhere', 'never', 'register'] };
  expect(await ask('find-trial-tweet', late)).toMatchObject({ ok: true, tweet: { author: 'otto' } });
  x.x.logOut();
  expect(await ask('find-trial-tweet', ob)).toMatchObject({ ok: false, error: 'Not logged in to X' });
  // The next test uses the same site and expects to be logged in.
  await x.logIn();
});

test('on X somebody is found, skipped, and answered, and one of three versions of a post is published', async () => {
  hurry(x.page);
  const agent = xAgent(x);
  agent.answers.pick = '{"pick": -1}';
  const ask = trialsOf(agent as never);
  const first = await ask('find-trial-tweet', ob);
  expect(first).toMatchObject({ ok: true, tweet: { author: 'mila' } });
  // A new search does not remember the last one: the caller has to send the ids of the posts it
  // wants skipped.
  const trialSkipTweetIds = first.ok ? [first.tweet.id] : [];
  const found = await ask('find-trial-tweet', { ...ob, trialSkipTweetIds });
  expect(found).toMatchObject({ ok: true, tweet: { author: 'otto' } });
  // The line above has already failed if nothing was found. This one only tells TypeScript that
  // `tweet` exists.
  if (!found.ok) return;
  const { text: tweetText, url: tweetUrl, author } = found.tweet;
  const written = await ask('generate-trial-reply', { ob, tweetText, author });
  expect(written).toEqual({ reply: TEXT, reason: '' });
  const answer = { tweetUrl, replyText: written.reply, agentId: '', author };
  expect(await ask('execute-trial-reply', answer)).toEqual({ ok: true });
  // The page may repeat a request because the answer was lost.
  expect(await ask('execute-trial-reply', answer)).toEqual({ ok: true });

  // The separator splits the text into three versions, and the label "Version 2:" is removed. The
  // first version is also returned as the suggested `tweet`.
  agent.answers.post = 'One.\n@@@---@@@\nVersion 2: Two.\n@@@---@@@\nThree.';
  expect(await ask('generate-trial-post', ob)).toEqual({
    tweet: 'One.',
    topic: 'invoices',
    options: ['One.', 'Two.', 'Three.'],
  });
  expect(await ask('execute-trial-post', { tweetText: 'Two.', agentId: '' })).toEqual({ ok: true });
  // The reply was requested twice but is there once, and of the three versions only the chosen one
  // was published.
  expect(x.x.by('ada')).toMatchObject([{ text: TEXT, parent: found.tweet.id }, { text: 'Two.' }]);

  // The site may show the first version late, so no other version may be published in addition.
  x.x.trouble.loses = 'click';
  expect(await ask('execute-trial-post', { tweetText: 'Three.', agentId: '' })).toMatchObject({ ok: false });
  x.x.trouble = {};
  // The text differs from the failed one, so comparing texts would let it through. What blocks it
  // is the earlier attempt whose outcome is still open.
  const edited = await ask('execute-trial-post', { tweetText: 'Three!', agentId: '' });
  expect(edited).toMatchObject({ ok: false, error: expect.stringContaining('may still turn up') });
  expect(x.x.by('ada')).toHaveLength(2);
});

test('the same on Threads', async () => {
  hurry(threads.page);
  const agent = threadsAgent(threads);
  const ask = trialsOf(agent as never);
  const found = await ask('find-trial-threads-post', ob);
  expect(found).toMatchObject({ ok: true, post: { author: 'mila' } });
  if (!found.ok) return;
  const { text: postText, url: postUrl, author, id } = found.post;
  const { reply } = await ask('generate-trial-threads-reply', { ob, postText, author });
  const answer = { postUrl, replyText: reply, agentId: '', author };
  expect(await ask('execute-trial-threads-reply', answer)).toEqual({ ok: true });
  const { post, options } = await ask('generate-trial-threads-post', ob);
  // A text without a separator is a single version, so the list has one entry.
  expect(options).toEqual([TEXT]);
  // The user may edit the suggestion. The edited text has to be published, not the one that was
  // generated.
  expect(await ask('execute-trial-threads-post', { postText: `${post} Now.`, agentId: '' })).toEqual({
    ok: true,
  });
  expect(threads.threads.by('ada')).toMatchObject([{ text: TEXT, parent: id }, { text: `${TEXT} Now.` }]);
  // With no posts left, the search has to end with advice to the user, not with an exception.
  threads.threads.posts.length = 0;
  expect(await ask('find-trial-threads-post', ob)).toEqual({
    ok: false,
    error: 'No suitable post found. Try adding more keywords.',
  });
});

test('on Instagram a newer search replaces the older one, and a comment that the site drops is reported', async () => {
  hurry(instagram.page);
  // The hashtag in both captions is what the search goes by: `ig` below asks for 'bikes', and the
  // post found reports it.
  instagram.instagram.write(`
- mila, 1h ago: How did you find your first customers? #bikes
- otto, 2h ago: I called ninety people from the public register. #bikes
`);
  const ask = trialsOf(instagramAgent(instagram) as never);
  const ig: OnboardingConfig = { ...ob, instagramHandle: 'ada', hashtags: ['bikes'] };
  // Both searches start together, and only the first answer is checked. It has to carry
  // `superseded`, so that the page can tell it from a real failure and ignore it.
  const [older] = await Promise.all([1, 2].map(() => ask('find-trial-instagram-post', ig)));
  expect(older).toEqual({ ok: false, error: 'superseded', superseded: true });
  const found = await ask('find-trial-instagram-post', ig);
  expect(found).toMatchObject({ ok: true, post: { hashtag: 'bikes', image: '' } });
  if (!found.ok) return;
  const { id: postId, url: postUrl, caption, author, hashtag } = found.post;
  const { comment } = await ask('generate-trial-instagram-comment', { ob: ig, caption, author, hashtag });
  const approved = { postUrl, commentText: comment, agentId: '', author, postId, hashtag };
  // The site takes the comment and then loses it. The agent cannot see its comment, so it must
  // report it as not confirmed and not as published.
  instagram.instagram.trouble.loses = 'comment';
  const refused = await ask('execute-trial-instagram-comment', approved);
  expect(refused).toMatchObject({ ok: false, reason: expect.stringContaining('not confirmed') });
  instagram.instagram.trouble = {};
  // Until then, the comment may still appear.
  await pause(10 * 60_000);
  expect(await ask('execute-trial-instagram-comment', approved)).toEqual({ ok: true });
  // After the pause the same approval may be used again, and exactly one comment is there in the
  // end.
  expect(instagram.instagram.by('ada')).toMatchObject([{ text: comment, parent: postId }]);
});

test('on LinkedIn a post is found, skipped and commented on, and one of three versions of a post is published', async () => {
  hurry(linkedin.page);
  // Comments and posts are written by two different modules on LinkedIn, so this test needs a
  // second set of requests further down.
  const ask = trialsOf(commentAgent(linkedin) as never);
  const first = await ask('find-trial-linkedin-comment', ob);
  expect(first).toMatchObject({ ok: true, post: { author: 'Mila', keyword: 'customers OR people' } });
  // LinkedIn posts are skipped by `postId`, in a list of their own.
  const trialSkipLinkedinIds = first.ok ? [first.post.postId] : [];
  const found = await ask('find-trial-linkedin-comment', { ...ob, trialSkipLinkedinIds });
  expect(found).toMatchObject({ ok: true, post: { author: 'Otto' } });
  if (!found.ok) return;
  const { text: postText, url: postUrl, author, postId, keyword } = found.post;
  const written = await ask('generate-trial-linkedin-comment', { ob, postText, author, keyword });
  expect(written).toEqual({ comment: TEXT, reason: '' });
  const answer = { postUrl, commentText: written.comment, agentId: '', author };
  expect(await ask('execute-trial-linkedin-comment', answer)).toEqual({ ok: true });

  const agent = postAgent(linkedin);
  agent.answers.post = 'One.\n@@@---@@@\nVersion 2: Two.\n@@@---@@@\nThree.';
  const askForPosts = trialsOf(agent as never);
  // Despite its name this request searches for nothing: it writes the versions, returns them as
  // `options`, and puts the first into `postText`.
  expect(await askForPosts('find-trial-linkedin-post', ob)).toEqual({
    ok: true,
    post: { topic: 'invoices', postText: 'One.', options: ['One.', 'Two.', 'Three.'] },
  });
  expect(await askForPosts('execute-trial-linkedin-post', { postText: 'Two.', agentId: '' })).toEqual({
    ok: true,
  });
  // Both modules work on the same site and account, so the comment and the post appear in one
  // list, in the order in which they were made.
  expect(linkedin.linkedin.by('ada')).toMatchObject([{ text: TEXT, parent: postId }, { text: 'Two.' }]);
  // An empty answer from the model has to become an error, or the user would be offered an empty
  // post to approve.
  agent.answers.post = '';
  expect(await askForPosts('find-trial-linkedin-post', ob)).toEqual({
    ok: false,
    error: 'Could not generate a post. Check your AI provider settings.',
  });
  linkedin.linkedin.posts.length = 0;
  expect(await ask('find-trial-linkedin-comment', ob)).toEqual({
    ok: false,
    error: 'No suitable post found. Try adding more keywords.',
  });
});

test('on Facebook skipped posts are not shown again, and the approved comment is published once', async () => {
  // `await using` closes the site when the test ends, even if an expectation fails.
  await using facebook = await openFacebook();
  hurry(facebook.page);
  // The posts come back in the order in which they are written here, so the second one is Otto's.
  // Its id is needed for the comparisons below.
  const [, otto] = facebook.facebook.write(`
## Founders (groups/77)
${POSTS.trim()}
`);
  const agent = facebookAgent(facebook);
  agent.answers.posts = '-1';
  const ask = trialsOf(agent as never);
  // Without keywords the group is the only source. Its address has no scheme and a query at the
  // end, and must still lead to group 77.
  const fb: OnboardingConfig = { ...ob, keywords: [], facebookGroups: ['facebook.com/groups/77?x=1'] };
  const first = await ask('find-trial-facebook-post', fb);
  expect(first).toMatchObject({ ok: true, post: { author: 'Mila', source: 'group', isReel: false } });
  const trialSkipFacebookKeys = first.ok ? [first.post.id] : [];
  const found = await ask('find-trial-facebook-post', { ...fb, trialSkipFacebookKeys });
  // The key is the site's id with "fb:" in front. The same form is expected in the list of posts
  // to skip.
  expect(found).toMatchObject({ ok: true, post: { id: `fb:${otto.id}`, text: otto.text } });
  if (!found.ok) return;
  const { url: postUrl, text: postText, author, source, id: postKey } = found.post;
  const { comment } = await ask('generate-trial-facebook-comment', { ob: fb, postText, author, source });
  const approved = { postUrl, commentText: comment, agentId: '', author, postKey, source };
  // A refusal is final, unlike a comment that gets lost: nothing can turn up later. The same
  // approval therefore works again straight away, without the wait that Instagram needs.
  facebook.facebook.trouble.refuses = true;
  const refused = await ask('execute-trial-facebook-comment', approved);
  expect(refused).toMatchObject({ ok: false, reason: 'Facebook did not take the comment' });
  facebook.facebook.trouble = {};
  expect(await ask('execute-trial-facebook-comment', approved)).toEqual({ ok: true });
  expect(facebook.facebook.by('ada')).toMatchObject([{ text: comment, parent: otto.id }]);
  // With both posts skipped nothing is left, so the search must not fall back to a post that was
  // already shown.
  const all = [...trialSkipFacebookKeys, postKey];
  expect(await ask('find-trial-facebook-post', { ...fb, trialSkipFacebookKeys: all })).toEqual({
    ok: false,
    error: 'No suitable post found. Try adding more search keywords.',
  });
});
