// The sample agents: one person with a product, a few weeks after she started.

import type { Agent, RedditReplyState, StateLogEntry } from '../../src/shared/shared.ts';
import { todayKey } from '../../src/shared/shared.ts';
import { type Store, writeWhole } from '../../src/store/store.ts';
import type { Post } from '../../test/doubles/reddit/reddit.ts';
import { emailAgents } from './email.ts';
import { facebookAgents } from './facebook.ts';
import { feedAgents } from './feeds.ts';
import { instagramAgents } from './instagram.ts';
import { linkedinAgents } from './linkedin.ts';
import { messageAgents } from './messages.ts';
import { replyTo } from './model.ts';
import { postsAgent } from './reddit-posts.ts';

/** The account that is logged in on the stand-ins of the sites. */
export const ACCOUNT = 'maya_builds';

const HOUR = 3_600_000;

const common: Partial<Agent> = {
  platform: 'reddit-reply',
  onboardingComplete: true,
  redditUsername: ACCOUNT,
  personaBio: 'Runs Northwind. Was a freelance designer for nine years and waited for most of the invoices.',
  productDesc:
    'Northwind tells freelancers and small studios which invoices will be late, and asks for the money politely.',
  aiProvider: 'tarvo-ai',
  replyTone: 'helpful',
  agentGoal: 'build-authority',
  brandMentionMode: 'relevant',
  visionEnabled: false,
  learningMode: 'adaptive',
};

const agents: Agent[] = [
  {
    ...common,
    id: 'agent-maya',
    platform: 'reddit-reply',
    personaName: 'Maya for Northwind',
    approvalMode: 'auto',
    keywords: ['customers', 'invoices', 'clients', 'getting paid'],
    subreddits: ['SaaS', 'freelance', 'smallbusiness'],
    commentLimitPerDay: 5,
    schedulerOn: true,
    postFreqHrs: 4,
    automationSchedule: {
      id: 'recurring-agent-maya',
      type: 'recurring',
      enabled: true,
      frequencyMinutes: 240,
      daysOfWeek: [1, 2, 3, 4, 5],
      startTime: '08:00',
      endTime: '18:00',
      revision: 1,
      updatedAt: Date.now(),
    },
  },
  {
    ...common,
    id: 'agent-startups',
    platform: 'reddit-reply',
    personaName: 'Founder talk',
    approvalMode: 'auto',
    keywords: ['churn', 'outreach', 'pricing'],
    subreddits: ['startups', 'Entrepreneur'],
    commentLimitPerDay: 3,
  },
  {
    ...common,
    id: 'agent-careful',
    platform: 'reddit-reply',
    personaName: 'Northwind, careful',
    approvalMode: 'manual',
    keywords: ['late payment', 'reminder'],
    subreddits: ['freelance'],
    zeroYieldStreak: 6,
    healthPausedAt: Date.now() - 5 * HOUR,
    healthReason: 'Reddit could not read any posts in 6 discovery runs. Check the Reddit session or retry.',
  },
  { ...common, ...postsAgent } as Agent,
];

/** `repository` holds the software that Maya ships. */
export const sampleAgents = (repository: string): Agent[] => [
  ...agents,
  ...feedAgents(common, repository),
  ...linkedinAgents(common),
  ...instagramAgents(common),
  ...facebookAgents(common),
  ...messageAgents(common),
  ...emailAgents(common),
];

export function addSampleAgents(store: Store, posts: Post[], repository: string): void {
  store.saveAgents(sampleAgents(repository));
  store.setFlag('hasSeenIntro', true);
  writeHistory(store, 'agent-maya', posts, 46);
  writeHistory(store, 'agent-startups', posts, 17);
}

/** Writes a history of replies on threads of the past weeks. */
function writeHistory(store: Store, agentId: string, posts: Post[], count: number): void {
  const threads = posts.filter(({ comments, marks }) => comments.length > 2 && marks.length === 0);
  const log = Array.from({ length: count }, (_, index): StateLogEntry => {
    const { title, text, subreddit, comments } = threads[index % threads.length];
    const { author, text: targetComment } = comments[index % comments.length];
    // Every few hours, with a quiet day now and then.
    const at = new Date(Date.now() - (count - index) * 11 * HOUR - (index % 7) * 2 * HOUR - 20 * HOUR);
    return {
      type: 'reply',
      subreddit: subreddit.toLowerCase(),
      title,
      targetKind: 'comment',
      targetComment,
      url: `https://www.reddit.com/r/${subreddit}/comments/old${index}/`,
      reply: replyTo(`${title} ${text}`),
      at: at.toISOString(),
      thread: [
        { role: 'root', author: `u/${posts[0].author}`, text },
        { role: 'parent', author: `u/${author}`, text: targetComment },
      ],
      model: '✦ Tarvo AI',
      usage: null,
    };
  });
  const state: Partial<RedditReplyState> = {
    date: todayKey(),
    redditReplyCount: 0,
    log,
    lastActionAt: log.at(-1)?.at ?? null,
  };
  const file = store.getStateFile(agentId, 'reddit-reply');
  writeWhole(file, JSON.stringify(state, null, 2));
}
