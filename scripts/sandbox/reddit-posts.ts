// The sample agent that writes posts on Reddit, with two of its posts that it has not looked at for a while: below
// one of them people wrote, the other one was taken down.

import type { Agent, PublishedRedditPost, RedditPostState, StateLogEntry } from '../../src/shared/shared.ts';
import { todayKey } from '../../src/shared/shared.ts';
import { type Store, writeWhole } from '../../src/store/store.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { postUrl } from '../../test/doubles/reddit/content.ts';
import type { RedditDouble } from '../../test/doubles/reddit/reddit.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
export const PRODUCT = 'https://northwind.example.com';

export const postsAgent: Partial<Agent> = {
  id: 'agent-posts',
  platform: 'reddit-post',
  personaName: 'Northwind posts',
  approvalMode: 'manual',
  subreddits: ['Entrepreneur', 'startups', 'SaaS', 'freelance'],
  topics: ['getting paid on time'],
  productUrl: PRODUCT,
  replyTone: 'helpful and candid',
  postLimitPerDay: 2,
  postFreqHrs: 24,
  schedulerOn: true,
  nextRunAt: Date.now() + 20 * HOUR,
};

const postsOf = (account: string) => `
## I asked forty freelancers when they send the first reminder
r/freelance by ${account}, 20h ago, 61 points, Discussion

Most of them wait two weeks, and then write as if they had to apologise.

When do you send yours?

- words_by_wim, 9h ago, 12 points: The day after it was due, every time. Does anybody ever complain about that?
- studio_lena, 6h ago, 7 points: I let my accountant do it, because I am far too polite in writing.

## What nine years of late invoices taught me
r/Entrepreneur by ${account}, 8d ago, 34 points, Lessons learned

Ask for the payment run, not for the payment.

- AutoModerator, 20h ago, 1 points: Your post was removed because a relevant link is required. Add the address of what you write about.
`;

export function addRedditPosts(store: Store, reddit: RedditDouble, account: string): void {
  const posts = reddit.write(postsOf(account));
  const publishedPosts = posts.map(({ title, text, subreddit, created, ...post }): PublishedRedditPost => {
    const url = new URL(postUrl({ title, text, subreddit, created, ...post }), 'https://www.reddit.com').href;
    return {
      url,
      subreddit: subreddit.toLowerCase(),
      title,
      body: text,
      linkedRedditDmAgentId: '',
      publishedAt: created,
      lastCommentAt: Date.now() - DAY,
      nextNurtureCheckAt: Date.now(),
      nurtureStatus: 'active',
      nurtureIntervalHrs: 4,
      consecutiveEmptyChecks: 2,
    };
  });
  const log = publishedPosts.map(({ title, body, subreddit, url, publishedAt }): StateLogEntry => {
    return { type: 'post', title, post: body, subreddit, url, at: new Date(publishedAt).toISOString() };
  });
  const state: RedditPostState = {
    date: todayKey(),
    redditPostCount: 0,
    log: log.reverse(),
    publishedPosts,
    lastActionAt: log.at(-1)?.at,
    lastPublishedBySubreddit: Object.fromEntries(
      publishedPosts.map(({ subreddit, publishedAt }) => [subreddit, publishedAt]),
    ),
    research: {
      entrepreneur: {
        subreddit: 'Entrepreneur',
        researchedAt: Date.now() - 9 * DAY,
        rulesLoaded: true,
        rulesSource: 'rules_api',
        flairRequired: false,
        rules: ['Tell the whole story: Results without the way there help nobody.'],
        flairs: [{ id: 'flair-0', name: 'Lessons learned' }],
        examples: [
          {
            url: '',
            title: 'The year in which I said no',
            outboundUrls: [],
            comments: [],
            body: 'We turned down a third of all requests. What would you have done?',
          },
        ],
        linkPolicy: {
          mode: 'allowed',
          source: 'default',
          linkedExamples: 0,
          studied: 1,
          reason: 'None of the 1 studied top posts used an external URL.',
        },
      },
    },
  };
  writeWhole(store.getStateFile('agent-posts', 'reddit-post'), JSON.stringify(state, null, 2));
}

/** What the stand-in of the language model writes for them; undefined for any other question. */
export function answerForPosts({ user }: ModelRequest): string | undefined {
  const place = /^Write one original .* for r\/(\w+)/.exec(user)?.[1];
  if (!place) return undefined;
  const mustLink = user.includes('Include this exact product URL once');
  const link = `\n\nI built ${PRODUCT} out of that: it tells freelancers which invoices will be late. Tell me where it is wrong.`;
  const stories: Record<string, [title: string, body: string]> = {
    startups: [
      'Our first ten customers all paid late, and it nearly ended us',
      'We had 14,000 in open invoices and 900 in the bank.\n\nWhat got us through it:\n\n- asking for the payment run, not for the payment\n- half of it before the work begins\n\nWhat did you change after your first dry month?',
    ],
    Entrepreneur: [
      'The three sentences that got my oldest invoice paid',
      'It was 94 days old. I asked which day the payment run goes out, and what they need for it. It was paid on the next one.',
    ],
  };
  const [title, body] = stories[place] ?? [
    'How early do you tell customers that an invoice is late?',
    'We moved our first reminder from day 14 to day 1. Nobody complained, and half of them thanked us.\n\nHow early is too early?',
  ];
  const rationale = `People in r/${place} answer to numbers and to what went wrong.`;
  const flair = place === 'startups' ? 'Discussion' : place === 'SaaS' ? 'Story' : 'Lessons learned';
  return JSON.stringify({ title, body: body + (mustLink ? link : ''), flair, rationale });
}
