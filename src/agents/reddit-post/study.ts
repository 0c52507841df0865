// Studies a community before the agent writes there: its rules, its flairs, and what its best posts of the
// month have in common. Texts with instructions for the model are left out.

import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import {
  DAY,
  type InspirationPost,
  type Ms,
  type PostExample,
  type SubredditResearch,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { asksForLogin, hasSecurityThreat, say } from '../common/common.ts';
import { inferLinkPolicy, type PostPattern, postPattern } from './links.ts';
import type { PostWork } from './settings.ts';

export const RESEARCH_TTL_MS = 30 * DAY;
const MAX_LISTED = 8;
const MAX_STUDIED = 3;
const EXAMPLE_LENGTH = 1600;
const INSPIRATION_LENGTH = 2400;
const MAX_COMMENTS = 10;
const COMMENT_LENGTH = 500;

type Dated = Partial<Pick<SubredditResearch, 'researchedAt' | 'rulesLoaded' | 'linkPolicy'>>;

/**
 * Derives the rule on links again, with today's code. A rule from a moderator's notice stays, since the
 * community's rules do not contain it.
 */
export function asReadToday(study: SubredditResearch): SubredditResearch {
  const { rules, examples, linkPolicy } = study;
  return linkPolicy?.source === 'moderation'
    ? study
    : { ...study, linkPolicy: inferLinkPolicy(rules, examples) };
}

/**
 * True while a study can be used. Rules change, so it expires; a study without verified rules is always
 * repeated.
 */
export function researchFresh(
  study: Dated | undefined,
  now: Ms = Date.now(),
  ttl = RESEARCH_TTL_MS,
): boolean {
  const { researchedAt, rulesLoaded, linkPolicy } = study ?? {};
  return Boolean(researchedAt) && rulesLoaded === true && !!linkPolicy && now - (researchedAt ?? 0) < ttl;
}

/** Whether a study is enough to write a post that stays. */
export function researchUsable({ rulesLoaded, examples, flairRequired, flairs }: SubredditResearch): boolean {
  return rulesLoaded && examples.length > 0 && (!flairRequired || flairs.length > 0);
}

/** Throws when the best posts, or the page for writing a post, cannot be loaded. */
export async function researchSubreddit(
  work: Pick<PostWork, 'page' | 'emit'>,
  subreddit: string,
): Promise<SubredditResearch> {
  const { page } = work;
  say(work, `Researching rules and successful posts in r/${subreddit}...`);
  const rules = await reddit.scrapeRules(page, subreddit);
  say(work, aboutRules(subreddit, rules), rules.loaded ? 'info' : 'warn');
  // If the flairs cannot be read, this throws and nothing is stored, since a study is kept for a month.
  const submitPage = await reddit.scrapeSubmitPage(page, subreddit);
  if (await reddit.detectBlockPage(page)) {
    throw new reddit.SoftLimitError(`reading what r/${subreddit} asks for`);
  }
  if (asksForLogin(work, 'reddit')) {
    work.emit('status', 'needs-login');
    throw new Error('You are logged out of Reddit, which shows its flairs only to its users. Log in first.');
  }
  const { flairRequired, submissionHints } = submitPage;
  const flairs = submitPage.flairs.filter(({ name }) => !hasSecurityThreat(name));
  say(work, aboutFlairs(submitPage));

  await reddit.visit(page, `${reddit.subredditUrl(subreddit)}top/?t=month`);
  const rows = await reddit.scrapeListing(page, { subreddit, limit: MAX_LISTED, scrolls: 1 });
  if (await reddit.detectBlockPage(page)) {
    throw new reddit.SoftLimitError(`reading the best posts in r/${subreddit}`);
  }
  if (rows.length === 0) {
    const msg = `Could not read top monthly posts in r/${subreddit}. Drafting is blocked until examples load.`;
    say(work, msg, 'warn');
  } else {
    const opening = 'Opening the strongest three to study their structure and replies.';
    say(work, `Found ${rows.length} top monthly posts. ${opening}`);
  }
  const examples: PostExample[] = [];
  const notices: string[] = [];
  for (const row of rows.filter(({ stickied }) => !stickied).slice(0, MAX_STUDIED)) {
    const read = await readExample(page, row).catch((error) => {
      if (error instanceof RateLimitError || error instanceof reddit.SoftLimitError) throw error;
    });
    if (!read) continue;
    examples.push(read.example);
    notices.push(...read.notices);
  }

  const signals = [...rules.rules, ...rules.siteRules, ...submissionHints, ...notices];
  const safe = signals.filter((signal) => !hasSecurityThreat(signal));
  const linkPolicy = inferLinkPolicy(safe, examples);
  if (examples.length > 0) say(work, `Patterns studied: ${examples.map(aboutExample).join('; ')}.`);
  say(work, `Link policy for r/${subreddit}: ${linkPolicy.mode}. ${linkPolicy.reason}`);
  return {
    subreddit,
    researchedAt: Date.now(),
    rulesLoaded: rules.loaded,
    rulesSource: rules.rulesSource,
    rules: safe,
    flairRequired,
    flairs,
    examples,
    linkPolicy,
  };
}

/** Reads a post that the user gave as a model for the agent's own. Throws when it cannot be read. */
export async function researchInspiration(page: Page, address: string): Promise<InspirationPost> {
  const url = reddit.normalizeRedditUrl(address);
  if (!url) throw new Error('Use a Reddit post URL for inspiration.');
  const post = await readPost(page, url);
  if (post.skip || !post.title || hasSecurityThreat(`${post.title}\n${post.text}`)) {
    throw new Error('The inspiration post content did not load.');
  }
  // Some posts say everything in their title.
  const body = post.text || post.title;
  const { outboundUrls } = await readSignals(page);
  return {
    url,
    researchedAt: Date.now(),
    subreddit: '',
    title: post.title,
    body: body.slice(0, INSPIRATION_LENGTH),
    outboundUrls,
    comments: await readComments(page),
  };
}

/** Reads one of the best posts; undefined when there is nothing to learn from it. */
async function readExample(
  page: Page,
  row: reddit.ListingRow,
): Promise<{ example: PostExample; notices: string[] } | undefined> {
  const post = await readPost(page, row.url);
  if (post.skip) return undefined;
  const body = (post.text || row.excerpt).slice(0, EXAMPLE_LENGTH);
  const title = post.title || row.title;
  if (hasSecurityThreat(`${title}\n${body}`)) return undefined;
  const comments = await readComments(page);
  const { outboundUrls, automodNotices } = await readSignals(page);
  const example = { url: row.url, title, body, outboundUrls, comments };
  return { example, notices: automodNotices };
}

async function readPost(page: Page, url: string): Promise<reddit.PostInspection> {
  await reddit.visit(page, url);
  await reddit.waitForPost(page);
  if (await reddit.detectBlockPage(page)) throw new reddit.SoftLimitError('reading a post');
  return reddit.inspectPost(page, '');
}

async function readComments(page: Page): Promise<string[]> {
  const comments = await reddit.scrapeComments(page, '');
  return comments
    .filter(({ text }) => !hasSecurityThreat(text))
    .slice(0, MAX_COMMENTS)
    .map(({ text }) => text.slice(0, COMMENT_LENGTH));
}

function readSignals(page: Page): Promise<reddit.PostLinkSignals> {
  return reddit.scrapePostSignals(page).catch(() => ({ outboundUrls: [], automodNotices: [] }));
}

export const ruleNames = (rules: string[]): string => rules.map((rule) => rule.split(':')[0]).join(', ');

function aboutRules(
  subreddit: string,
  { loaded, rules, rulesSource }: Awaited<ReturnType<typeof reddit.scrapeRules>>,
): string {
  if (!loaded) {
    return `Could not verify r/${subreddit} rules from the API, rules page, or sidebar. Tarvo will finish the remaining research, then skip drafting if rule status is still unknown.`;
  }
  return rules.length > 0
    ? `Read ${rules.length} r/${subreddit} rules from ${rulesSource}: ${ruleNames(rules)}.`
    : `Confirmed r/${subreddit} publishes no explicit community rules. Continuing with submission requirements and successful-post patterns.`;
}

function aboutFlairs({ flairs, flairRequired }: reddit.SubmitPageReading): string {
  if (flairs.length === 0) {
    return `No valid post flair options found${flairRequired ? ', but Reddit says flair is required' : ''}.`;
  }
  const plural = flairs.length === 1 ? '' : 's';
  return `Found ${flairs.length} valid post flair option${plural}${flairRequired ? '; flair is required' : ''}.`;
}

function aboutExample(example: PostExample): string {
  const { framing, placement, close }: PostPattern = postPattern(example);
  return `“${example.title.slice(0, 80)}” (${framing}, URL ${placement}, ${close})`;
}
