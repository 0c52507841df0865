// The kinds of agents and the basic facts about each. A new kind needs an entry here and its own folder.

import type { ActivityChannel, Agent, CountField, DmKey, DraftType, PlatformKey } from './records/records.ts';

export interface PlatformFacts {
  label: string;
  channel: ActivityChannel;
  purpose: 'post' | 'reply' | 'message';
  /** Runs only research and write drafts, even when the agent's approval mode is automatic. */
  reviewOnly?: true;
  /** Key under which memories, corrections and learned rules are stored. */
  learningKey: string;
  /** The kind of agent whose state file is used. Default: this kind. */
  stateFile?: 'twitter';
  /**
   * The agent's own account: the setting that holds it, and the prefix with which it is shown. An optional one may
   * stay empty, and the agent then writes as whoever is logged in.
   */
  account?: { setting: AccountSetting; prefix: string; isOptional?: true };
  /**
   * The agent finds its way on the site whatever language that is in. The others work only in the languages
   * that `sites/labels.ts` knows.
   */
  inAnyLanguage?: true;
  /** Maximum number of characters on the site; undefined when the limit does not matter in practice. */
  textLimit?: number;
  /** Maximum number of characters with X Premium. */
  premiumTextLimit?: number;

  /** Daily limits for posts and for replies or comments; undefined for what the agent does not write. */
  posts?: DailyLimit;
  replies?: DailyLimit;
  /** Comments are published an hour apart, like posts. */
  rareReplies?: true;
  /** The counters shown on the agent's card: one or two. */
  today: DailyLimit[];
}

type AccountSetting =
  | 'twitterHandle'
  | 'threadsHandle'
  | 'instagramHandle'
  | 'facebookHandle'
  | 'linkedinHandle'
  | 'redditUsername';

export interface DailyLimit {
  label: string;
  /** What is counted; undefined for messages to people. */
  type?: DraftType;
  /** Counter in the agent's state; undefined for messages, which are counted in the database. */
  count?: CountField;
  setting:
    | 'postLimitPerDay'
    | 'replyLimitPerDay'
    | 'commentLimitPerDay'
    | 'dailyProspectGoal'
    | 'dailyOutreachGoal';
  /** The limit when the setting is missing or 0. */
  fallback: number;
  /** Higher settings are reduced to this. */
  ceiling?: number;
  /** Limit for all agents of an account together. The lowest of their own settings applies as well. */
  ofAccount?: number;
}

const posts = (count: CountField, fallback: number, ceiling?: number): DailyLimit => ({
  label: 'posts',
  type: 'post',
  count,
  setting: 'postLimitPerDay',
  fallback,
  ceiling,
});
const replies = (count: CountField): DailyLimit => ({
  label: 'replies',
  type: 'reply',
  count,
  setting: 'replyLimitPerDay',
  fallback: 30,
});
const comments = (fallback: number): DailyLimit => ({
  label: 'comments',
  type: 'comment',
  count: 'commentCount',
  setting: 'commentLimitPerDay',
  fallback,
});

const X_POSTS = posts('tweetCount', 6);
const X_REPLIES: DailyLimit = { ...replies('twitterReplyCount'), ofAccount: 50 };
const THREADS_POSTS = posts('threadPostCount', 6);
const THREADS_REPLIES = replies('threadReplyCount');
const LINKEDIN_POSTS = posts('postCount', 2);
const LINKEDIN_COMMENTS = comments(10);
const META_COMMENTS = comments(20);
const REDDIT_POSTS = posts('redditPostCount', 2, 2);
const REDDIT_REPLIES: DailyLimit = {
  label: 'replies',
  type: 'reply',
  count: 'redditReplyCount',
  setting: 'commentLimitPerDay',
  fallback: 5,
  ceiling: 100,
};
/** The most messages a day from any account, whatever the user has set. */
export const MAX_MESSAGES_A_DAY = 25;
const MESSAGES: DailyLimit = {
  label: 'DMs sent',
  setting: 'dailyProspectGoal',
  fallback: MAX_MESSAGES_A_DAY,
  ceiling: MAX_MESSAGES_A_DAY,
};
const FIRST_TOUCHES: DailyLimit = {
  label: 'first touches',
  setting: 'dailyOutreachGoal',
  fallback: 10,
  ceiling: 25,
};

const X = {
  channel: 'x',
  account: { setting: 'twitterHandle', prefix: '@' },
  inAnyLanguage: true,
} as const;
const X_TEXT = { textLimit: 280, premiumTextLimit: 25_000 };
const X_FEED = { ...X, posts: X_POSTS, replies: X_REPLIES };
const THREADS = {
  channel: 'threads',
  learningKey: 'threads',
  account: { setting: 'threadsHandle', prefix: '@' },
  textLimit: 500,
  posts: THREADS_POSTS,
  replies: THREADS_REPLIES,
} as const;
const INSTAGRAM = {
  channel: 'instagram',
  account: { setting: 'instagramHandle', prefix: '@' },
  textLimit: 2200,
} as const;
const LINKEDIN = {
  channel: 'linkedin',
  account: { setting: 'linkedinHandle', prefix: '@' },
  textLimit: 3000,
} as const;
const REDDIT = {
  channel: 'reddit',
  account: { setting: 'redditUsername', prefix: 'u/' },
  inAnyLanguage: true,
  textLimit: 40_000,
} as const;
const OUTREACH = { purpose: 'message', reviewOnly: true } as const;

export const PLATFORMS: Record<PlatformKey, PlatformFacts> = {
  /** Older kind of X agent, which both posts and replies. */
  twitter: {
    ...X_FEED,
    ...X_TEXT,
    label: 'Twitter / X',
    purpose: 'post',
    learningKey: 'twitter',
    stateFile: 'twitter',
    today: [X_POSTS, X_REPLIES],
  },
  'twitter-post': {
    ...X_FEED,
    ...X_TEXT,
    label: 'Twitter Post',
    purpose: 'post',
    learningKey: 'twitter-post',
    today: [X_POSTS],
  },
  'twitter-reply': {
    ...X_FEED,
    ...X_TEXT,
    label: 'Twitter Reply',
    purpose: 'reply',
    learningKey: 'twitter-reply',
    today: [X_REPLIES],
  },
  'github-twitter': {
    ...X_FEED,
    label: 'Twitter Post',
    purpose: 'post',
    learningKey: 'github-twitter',
    stateFile: 'twitter',
    today: [X_POSTS],
  },
  'threads-post': { ...THREADS, label: 'Threads Post', purpose: 'post', today: [THREADS_POSTS] },
  'threads-reply': { ...THREADS, label: 'Threads Reply', purpose: 'reply', today: [THREADS_REPLIES] },
  instagram: {
    ...INSTAGRAM,
    label: 'Instagram Comment',
    purpose: 'reply',
    learningKey: 'instagram',
    replies: META_COMMENTS,
    rareReplies: true,
    today: [META_COMMENTS],
  },
  facebook: {
    label: 'Facebook Comment',
    channel: 'facebook',
    purpose: 'reply',
    learningKey: 'facebook',
    account: { setting: 'facebookHandle', prefix: '', isOptional: true },
    inAnyLanguage: true,
    textLimit: 8000,
    replies: META_COMMENTS,
    rareReplies: true,
    today: [META_COMMENTS],
  },
  'linkedin-post': {
    ...LINKEDIN,
    label: 'LinkedIn Post',
    purpose: 'post',
    learningKey: 'linkedin',
    posts: LINKEDIN_POSTS,
    today: [LINKEDIN_POSTS],
  },
  'linkedin-comment': {
    ...LINKEDIN,
    label: 'LinkedIn Comment',
    purpose: 'reply',
    learningKey: 'linkedin',
    replies: LINKEDIN_COMMENTS,
    today: [LINKEDIN_COMMENTS],
  },
  'reddit-reply': {
    ...REDDIT,
    label: 'Reddit Reply',
    purpose: 'reply',
    learningKey: 'reddit',
    replies: REDDIT_REPLIES,
    today: [REDDIT_REPLIES],
  },
  'reddit-post': {
    ...REDDIT,
    label: 'Reddit Post',
    purpose: 'post',
    reviewOnly: true,
    learningKey: 'reddit-post',
    posts: REDDIT_POSTS,
    today: [REDDIT_POSTS],
  },
  'twitter-dm': {
    ...X,
    ...X_TEXT,
    ...OUTREACH,
    label: 'Twitter DM Outreach',
    learningKey: 'twitter-dm',
    today: [MESSAGES],
  },
  'instagram-dm': {
    ...INSTAGRAM,
    ...OUTREACH,
    label: 'Instagram DM Outreach',
    learningKey: 'instagram-dm',
    today: [MESSAGES],
  },
  'reddit-dm': {
    ...REDDIT,
    ...OUTREACH,
    label: 'Reddit DM Outreach',
    learningKey: 'reddit-dm',
    today: [MESSAGES],
  },
  'linkedin-outreach': {
    ...LINKEDIN,
    ...OUTREACH,
    label: 'LinkedIn Outreach',
    learningKey: 'linkedin-outreach',
    stateFile: 'twitter',
    account: { setting: 'linkedinHandle', prefix: 'linkedin.com/in/' },
    today: [FIRST_TOUCHES],
  },
  'email-outreach': {
    ...OUTREACH,
    label: 'Business Profile',
    channel: 'email',
    learningKey: 'email-outreach',
    today: [],
  },
};

const KEYS = Object.keys(PLATFORMS) as PlatformKey[];
const where = (test: (facts: PlatformFacts) => boolean): ReadonlySet<string> =>
  new Set(KEYS.filter((key) => test(PLATFORMS[key])));

/** Agents of any other kind never run. */
export const RUNNABLE_PLATFORMS = where(() => true);
export const REVIEW_ONLY_PLATFORMS = where((facts) => facts.reviewOnly === true);
/** They write public content. In review mode, a run stores its drafts in the backlog. */
export const PUBLIC_PLATFORMS = where((facts) => facts.purpose !== 'message');
/** Agents that can show their model an image of each post before they answer it or write to its author. */
export const SEEING_PLATFORMS = where(
  (facts) => facts.purpose === 'reply' || facts === PLATFORMS['instagram-dm'],
);

type Key = string | null | undefined;

/** The facts about a kind of agent; undefined for a kind that this version does not know. */
export function platformFacts(key: Key): PlatformFacts | undefined {
  return RUNNABLE_PLATFORMS.has(key ?? '') ? PLATFORMS[key as PlatformKey] : undefined;
}

export function platformLabel(key: Key): string {
  return key ? (platformFacts(key)?.label ?? key) : PLATFORMS.twitter.label;
}

/**
 * Facts for kinds of agents that only a later version knows: the first word of their key names the site.
 * "github" is left out, since it names a source of texts and not a site.
 */
const RELATIVES = new Map<string, PlatformFacts>(
  KEYS.filter((key) => key !== 'github-twitter').map((key) => [key.split('-')[0], PLATFORMS[key]]),
);

function relative(key: Key): PlatformFacts | undefined {
  return platformFacts(key) ?? RELATIVES.get(key?.split('-')[0] ?? '');
}

/** The agent's own account, even for kinds that no longer run. */
export const accountFacts = (key: Key): PlatformFacts['account'] => relative(key)?.account;

/** The channel under which the agent's activity is listed. */
export function platformChannel(key: Key): string {
  return relative(key)?.channel ?? (key || 'other');
}

/** The names of the sites for the user. */
export const SITE_NAMES: Record<ActivityChannel | 'google-local', string> = {
  x: 'X',
  threads: 'Threads',
  instagram: 'Instagram',
  facebook: 'Facebook',
  linkedin: 'LinkedIn',
  reddit: 'Reddit',
  email: 'Email',
  'google-local': 'Google',
};

/** The name of the site where an agent of this kind works, or that a page load was for. */
export function siteName(key: Key): string {
  const channel = platformChannel(key);
  return SITE_NAMES[channel as ActivityChannel] ?? channel;
}

const SITE_ADDRESSES: Partial<Record<string, string>> = {
  x: 'https://x.com/home',
  threads: 'https://www.threads.com/',
  instagram: 'https://www.instagram.com/',
  facebook: 'https://www.facebook.com/',
  linkedin: 'https://www.linkedin.com/feed/',
  reddit: 'https://www.reddit.com/',
};

/** The first page of the site where an agent of this kind works; empty for agents without a site. */
export const siteAddress = (key: Key): string => SITE_ADDRESSES[platformChannel(key)] ?? '';

/** The key under which an agent's lessons are stored. */
export function normalizePlatform(key: Key): string {
  if (!key) return 'twitter';
  return platformFacts(key)?.learningKey ?? /^(threads|linkedin|reddit)(?=-)/.exec(key)?.[0] ?? key;
}

/** The kind that appears in the name of the agent's state file. */
export function stateFileKey(key: Key): string {
  const facts = platformFacts(key);
  return facts ? (facts.stateFile ?? String(key)) : 'twitter';
}

/** Maximum number of characters for a text of this agent; undefined when there is no limit. */
export function textLimitOf(
  agent: Pick<Agent, 'platform' | 'twitterPremium'> | null | undefined,
): number | undefined {
  const facts = relative(agent?.platform);
  return (agent?.twitterPremium && facts?.premiumTextLimit) || facts?.textLimit;
}

const DM_KEYS = where(({ purpose, channel }) => purpose === 'message' && channel !== 'email');

/** Whether agents of this kind write to people on a site. */
export const isDmKey = (key: Key): key is DmKey => DM_KEYS.has(key ?? '');

/** What the agent writes below the posts of others. */
export const answerType = (key: Key): DraftType => platformFacts(key)?.replies?.type ?? 'reply';

/** The account in the agent's settings, as the user wrote it. */
export function accountOf(agent: Pick<Agent, 'platform' | AccountSetting>): string {
  const setting = platformFacts(agent.platform)?.account?.setting;
  return (setting && agent[setting]) || '';
}

/** How much the agent may do in a day. */
export function dailyLimit(agent: Pick<Agent, DailyLimit['setting']>, limit: DailyLimit): number {
  return Math.min(Number(agent[limit.setting]) || limit.fallback, limit.ceiling ?? Infinity);
}
