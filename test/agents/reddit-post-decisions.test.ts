/*
 * Calls the functions that decide about a Reddit post directly, with small tables of inputs and
 * expected results, and opens no page. The cases follow a post through its life: which links a
 * subreddit allows, whether a subreddit is due, whether a draft has flaws, which flair it gets,
 * what a moderation notice means, and how long the post and its commenters are watched. Wherever
 * time matters, the functions get the fixed `NOW` as an argument, so limits can be tested to the
 * millisecond. The tests share only constants and can run in any order.
 */
import { expect, test } from 'vitest';
import {
  containsUrl,
  inferLinkPolicy,
  normalizeProductUrl,
  postPattern,
} from '../../src/agents/reddit-post/links.ts';
import { flawsOf } from '../../src/agents/reddit-post/publishers.ts';
import { eligibleSubreddits } from '../../src/agents/reddit-post/state.ts';
import { researchFresh } from '../../src/agents/reddit-post/study.ts';
import { validateDraft } from '../../src/agents/reddit-post/validation.ts';
import { nurtureDecision, partitionCommenters } from '../../src/agents/reddit-post/watch-state.ts';
import { chooseFlair } from '../../src/agents/reddit-post/writing.ts';
import { redditPostDraftError } from '../../src/pages/main/drafts/reddit-post.ts';
import {
  DAY,
  HOUR,
  type LinkPolicy,
  type PendingDraft,
  type PublishedRedditPost,
} from '../../src/shared/shared.ts';
import { reddit } from '../../src/sites/sites.ts';

const NOW = Date.parse('2027-03-01T12:00:00Z');

/**
 * `plain` only provides the type of the studied posts. The cast is needed because a bare `[]`
 * would not accept the address in `linked`.
 */
const plain = { body: 'No link', outboundUrls: [] as string[] };
/**
 * The body has no address, so the link shows only in `outboundUrls`.
 */
const linked = { body: 'See below', outboundUrls: ['https://a.example.org'] };

// Small differences in wording decide: "Never post links." prohibits them, but with "without
// context" added they are allowed. A required link counts only if it can be the product's, so a
// link to a recipe or a news source leaves the mode at `allowed`. Two studied posts with links
// neither lift a ban nor turn `allowed` into `required`.
test.each<[rule: string, mode: LinkPolicy['mode'], posts?: (typeof plain)[]]>([
  ['Posts must include a link to the product.', 'required'],
  ['A website is mandatory', 'required'],
  ['Posts must be tagged. Links to blogs are fine.', 'allowed'],
  ['No link required.', 'allowed'],
  ['No links to other subs', 'prohibited'],
  ['Self-promotion is not allowed', 'prohibited'],
  ['Link to your app, the link is required. No links to shops.', 'required'],
  ['Every launch must include: what it does, who it helps, and a URL.', 'required'],
  ['Posts without a link to your site will be removed.', 'required'],
  ['Include your location and a link to photos.', 'allowed', [linked, linked]],
  ['Posts must include a link to the recipe.', 'allowed', [linked, linked]],
  ['No self-promotion.', 'prohibited', [linked, linked]],
  ['You must not include a link in your post.', 'prohibited'],
  ['Never post links.', 'prohibited'],
  ['Never post links without context.', 'allowed'],
  ['Links in the comments only.', 'prohibited'],
  ['Self-promotion is only allowed in the weekly thread.', 'prohibited'],
  ['Self promotion will get you a permanent ban.', 'prohibited', [linked, linked]],
  ['Keep self-promotion to a minimum.', 'allowed'],
  ['Keine Eigenwerbung.', 'prohibited'],
  ['Posts with links will be removed.', 'prohibited'],
  ['You must read the wiki before you post a link.', 'allowed', [linked, linked]],
  ['A link is not required.', 'allowed', [linked, linked]],
  ['News posts must include a link to the source.', 'allowed'],
  ['Links must be relevant.', 'allowed', [linked, linked]],
  ['Direct links only, no URL shorteners.', 'allowed'],
  ['Link flair is required.', 'allowed'],
  ['', 'allowed', [linked, linked]],
  ['No ads: This sub is not for selling or marketing your product.', 'prohibited', [linked, linked]],
  ['No shameless plugs', 'prohibited'],
  ['Do not post about your own product', 'prohibited'],
  ['Posts that promote a product will be removed', 'prohibited'],
  ['do not link your website', 'prohibited'],
  ['Adverts dressed up as answers are removed.', 'allowed'],
  ['No job ads', 'allowed'],
  ['Werbung ist verboten', 'prohibited'],
  ['No se permite spam ni autopromoción', 'prohibited'],
  ['Interdiction de faire de la publicité', 'prohibited'],
  ['Zakaz reklamy', 'prohibited'],
])('the rule "%s" means that links are %s', (rule, mode, posts = []) => {
  // `studied` is the number of posts passed in, so it is 0 in the rows without a third value.
  expect(inferLinkPolicy([rule], posts)).toMatchObject({ mode, studied: posts.length });
});

test('links and products are recognised however they are written', () => {
  const links = ['see example.io/x', '[docs](/wiki)', 'notes.common', 'www.', 'HTTPS://x'];
  expect(links.map(containsUrl)).toEqual(links.map(() => true));
  expect(['file.txt', 'example dot com'].map(containsUrl)).toEqual([false, false]);
  const products = ['Example.com/', 'http://a.io/x?y=1#z', 'localhost:3000', 'ftp://a.io', ' '];
  // A missing scheme becomes https, the host is put in lower case, and the final slash and the
  // fragment are dropped, while http and the query stay. Whatever cannot be a product address
  // gives an empty string, such as localhost or ftp.
  expect(products.map(normalizeProductUrl)).toEqual(['https://example.com', 'http://a.io/x?y=1', '', '', '']);
});

// The host decides, not the text: `notreddit.com` and a path that contains `reddit.com` are both
// refused. Accepted addresses lose their query, fragment and final slash, and a short `redd.it`
// address becomes a `/comments/` address.
test.each([
  ['reddit.com/r/SaaS/comments/abc/Title/?a=1#b', 'https://www.reddit.com/r/SaaS/comments/abc/Title'],
  ['https://redd.it/abc', 'https://www.reddit.com/comments/abc'],
  ['https://v.redd.it/abc', undefined],
  ['https://notreddit.com/r/SaaS/comments/abc/', undefined],
  ['https://evil.example.com/reddit.com/', undefined],
  [' ', undefined],
])('the address %s on Reddit is %s', (address, url) => {
  expect(reddit.normalizeRedditUrl(address)).toBe(url);
});

test('the position of the link in a post is recognised', () => {
  const body = (line: number) =>
    Array.from({ length: 10 }, (_, index) => (index === line ? 'https://a.example.org' : 'Text')).join('\n');
  const placeOf = (line: number) => postPattern({ body: body(line), outboundUrls: [] }).placement;
  // Of ten lines, the second still belongs to the opening, the third is already the middle, and
  // the ninth is the closing.
  expect([1, 2, 8].map(placeOf)).toEqual(['opening', 'middle', 'closing']);
  // This link is known only from `outboundUrls`, so it has no position in the body. The request
  // for feedback is recognised without a question mark.
  expect(postPattern({ body: 'We built this.\nAny feedback', outboundUrls: ['https://b.org'] })).toEqual({
    hasUrl: true,
    placement: 'present, position unavailable',
    framing: 'founder-built disclosure',
    close: 'ends with a feedback ask',
  });
});

test('a subreddit gets one post a week, and no second draft while one waits', () => {
  const config = { subreddits: ['r/SaaS', 'startups', 'Sourdough', ' '], redditPostCooldownDays: 7 };
  // Exactly seven days are enough for `startups`, while `sourdough` is one hour short. `r/SaaS`
  // drops out because of the waiting draft for `saas`, so names are compared without the prefix
  // and without regard to case.
  const lastPublishedBySubreddit = { startups: NOW - 7 * DAY, sourdough: NOW - 7 * DAY + HOUR };
  expect(eligibleSubreddits(config, { lastPublishedBySubreddit }, ['saas'], NOW)).toEqual(['startups']);
});

test('a study of a subreddit needs verified rules, and is valid for thirty days', () => {
  const linkPolicy = inferLinkPolicy([], []);
  // At `NOW` the study is one millisecond short of thirty days and still valid. One millisecond
  // later it is exactly thirty days old and no longer counts.
  const study = { researchedAt: NOW - 30 * DAY + 1, rulesLoaded: true, linkPolicy };
  expect(researchFresh(study, NOW)).toBe(true);
  expect(researchFresh(study, NOW + 1)).toBe(false);
  expect(researchFresh({ ...study, rulesLoaded: false }, NOW)).toBe(false);
  expect(researchFresh({ ...study, linkPolicy: undefined }, NOW)).toBe(false);
});

const NO_URL = 'This subreddit requires a relevant URL in every post.';
const NO_PRODUCT = 'Add the product URL to this Reddit Post agent before drafting for this subreddit.';

test.each<[content: string, demands: Parameters<typeof validateDraft>[1], errors: string[]]>([
  ['Text', { linkPolicy: 'required', productUrl: 'a.io' }, [NO_URL]],
  ['Text', { linkPolicy: 'required' }, [NO_URL, NO_PRODUCT]],
  ['See a.io', { linkPolicy: 'prohibited' }, ['This subreddit prohibits links or URLs in posts.']],
  ['See a.io', { productUrl: 'a.io' }, ['Use only the configured product URL (https://a.io).']],
  ['See https://a.io', { productUrl: 'a.io', linkPolicy: 'required' }, []],
  ['See a.io', {}, ['The draft contains a URL, but this agent has no verified product URL configured.']],
  ['Text', { flairRequired: true }, ['This subreddit requires post flair.']],
  [' ', {}, ['Post body is required.']],
])('"%s" with %o', (content, demands, errors) => {
  expect(validateDraft({ title: 'T', content }, demands)).toEqual({ ok: errors.length === 0, errors });
});

// A draft may outlive a change of the product address. Both the address from the time of writing
// and the current one pass, but a third is refused with a message that names the current one. An
// empty string means no flaw.
test.each([
  ['', 'See https://a.io', 'a.io', ''],
  ['https://a.io', 'See https://a.io', 'b.io', ''],
  ['https://a.io', 'See https://b.io', 'b.io', ''],
  ['https://a.io', 'See https://c.io', 'b.io', 'Use only the configured product URL (https://b.io).'],
])(
  'a text written when the product was at "%s" may contain "%s" when it is at %s',
  (then, content, now, flaw) => {
    const context = { subreddit: 'SaaS', linkPolicy: inferLinkPolicy([], []), productUrl: then };
    expect(flawsOf({ title: 'T', content, context }, { productUrl: now })).toBe(flaw);
  },
);

test.each([
  ['See a.io', ''],
  ['See https://b.io', ''],
  ['Text', 'This subreddit requires a relevant URL in every post.'],
  ['See https://c.io', 'Include the configured product URL (b.io).'],
])('the page reports the same problem with "%s" as publishing would', (content, error) => {
  // With no rules the mode would not be `required`, so it is set here to make the draft without a
  // link fail.
  const context = { linkPolicy: { ...inferLinkPolicy([], []), mode: 'required' as const } };
  const draft = { type: 'post', title: 'T', content, context: { ...context, productUrl: 'https://a.io' } };
  const agent = { platform: 'reddit-post', productUrl: 'b.io' } as const;
  expect(redditPostDraftError(agent, draft as PendingDraft)).toBe(error);
});

test('a post gets the requested flair, or one with a similar name', () => {
  const flairs = ['Showcase', 'Show and Tell', 'Question'].map((name, id) => ({ id: `${id}`, name }));
  const choose = (name: string) => chooseFlair(name, { flairs }).flairName;
  // Case is ignored. `show` fits two flairs and gets the first in the list, while the full name
  // finds `Show and Tell`. An empty or unknown name falls back to the first flair.
  expect(['show', 'question', 'SHOW AND TELL', '', 'other'].map(choose)).toEqual([
    'Showcase',
    'Question',
    'Show and Tell',
    'Showcase',
    'Showcase',
  ]);
  // Without any flairs, the result is empty strings, not undefined.
  expect(chooseFlair('x', { flairs: [] })).toEqual({ flairId: '', flairName: '' });
});

// When a notice mentions both a pending approval and a missing URL, the missing URL wins and the
// post counts as removed. Line breaks between the words do not matter.
test.each([
  ['Sorry, this post has been removed by the moderators of r/SaaS.', 'removed', 'moderator_removed'],
  ["This post was removed by Reddit's filters", 'removed', 'reddit_filters'],
  ['This post was removed by Reddit’s filters', 'removed', 'reddit_removed'],
  ['relevant\nURL\nrequired', 'removed', 'relevant_url_required'],
  ['Your post is awaiting moderator approval. Relevant URL required', 'removed', 'relevant_url_required'],
  ['Your post is awaiting moderator approval.', 'pending_review', 'moderator_review'],
  ['This post was removed because it is off topic. A link is required elsewhere.', 'active', ''],
])('the notice "%s" means %s (%s)', (text, status, reason) => {
  expect(reddit.classifyModerationText(text)).toMatchObject({ status, reason });
});

// Each row changes a few fields of an active post that is one hour old. A check is due at the
// exact millisecond, and also when no time is set. The 72 hours run from the last comment if there
// is one: a post that is 90 hours old stays active with a comment from 71 hours ago.
test.each<[post: Partial<PublishedRedditPost>, decision: object]>([
  [{ nextNurtureCheckAt: NOW }, { check: true, reason: 'due' }],
  [{ nextNurtureCheckAt: NOW + 1 }, { check: false, reason: 'not_due' }],
  [{ publishedAt: NOW - 72 * HOUR }, { stopped: true, reason: 'inactive_72h' }],
  [
    { publishedAt: NOW - 90 * HOUR, lastCommentAt: NOW - 71 * HOUR },
    { stopped: false, check: true },
  ],
  [{ moderationStatus: 'removed' }, { stopped: true, reason: 'moderator_removed' }],
  [{ nurtureStatus: 'stopped' }, { stopped: true, reason: 'manual' }],
  [{ url: '' }, { stopped: true, reason: 'missing_url' }],
])('a post with %o is watched like this: %o', (post, decision) => {
  const fresh = { url: 'u', publishedAt: NOW - HOUR, nurtureStatus: 'active' } as PublishedRedditPost;
  expect(nurtureDecision({ ...fresh, ...post }, NOW)).toMatchObject(decision);
});

test('only one comment of each new person counts, preferably one without an answer', () => {
  const comment = (id: string, author: string, ownerReplied = false) => ({
    id,
    author,
    ownerReplied,
    text: id,
    index: 0,
    depth: 0,
    relevant: false,
  });
  const comments = [
    comment('1', 'bea', true),
    comment('2', 'Bea'),
    comment('3', 'u/Ada'),
    comment('4', 'otto'),
    comment('5', 'otto', true),
    comment('6', 'carl', true),
  ];
  // Ada owns the post and is left out, and names match regardless of case. For Bea, the unanswered
  // comment 2 wins over 1. Comment 4 is listed in the third argument and so does not count as
  // unanswered: 5 stands for Otto, and he is no candidate for a reply. Carl's only comment has an
  // answer, so he is a candidate for a message only.
  const people = partitionCommenters(comments, 'u/ada', { 4: NOW });
  expect(people.dmCandidates.map(({ id }) => id)).toEqual(['2', '5', '6']);
  expect(people.replyCandidates.map(({ id }) => id)).toEqual(['2']);
});
