// Trying an agent out during its set-up: find a real post or person, write a text for it, and publish only
// what the user approved. Requests that write a text reject when the model fails.

import type { OnboardingConfig, PendingDraft } from '../records/records.ts';
import type { EmailQueueItem } from './email-messages.ts';
import type { OutreachMessage } from './messaging.ts';
import { answers, answersBare } from './request.ts';

/** A post on X, Threads or LinkedIn. */
export interface TrialPost {
  /**
   * The LinkedIn search answers with `postId` in place of this member. The requests that publish a
   * reply on X or Threads do not take it: they find the post by its address.
   */
  id: string;
  url: string;
  author: string;
  /**
   * The requests that write an answer expect this under another name: `tweetText` for X,
   * `postText` for Threads and LinkedIn. A found post therefore cannot be passed on unchanged.
   */
  text: string;
}

export interface TrialInstagramPost {
  url: string;
  id: string;
  caption: string;
  author: string;
  hashtag: string;
  image: string;
}

export interface TrialFacebookPost {
  url: string;
  permalink: string;
  id: string;
  caption: string;
  text: string;
  author: string;
  source: string;
  isReel: boolean;
}

export interface TrialRedditThread {
  url: string;
  subreddit: string;
  title: string;
  body: string;
  author: string;
  /**
   * Entries may carry further members, typed `unknown`, so a reader has to narrow them before use.
   * `index` is stored in the entry itself; the type does not promise that it equals the position
   * in this array.
   */
  comments: { index: number; author: string; text: string; [more: string]: unknown }[];
  /**
   * Has to agree with `targetCommentIndex`, which the type does not enforce. For example, `root`
   * goes with -1 and matches the target `{ kind: 'root' }`, while `comment` with index 3 matches a
   * target that also needs the author and text of that comment.
   */
  targetKind: 'root' | 'comment';
  /** -1 for an answer to the post itself. */
  targetCommentIndex: number;
  targetReason: string;
}

/** What to answer in a thread. A comment is found again by its author and text. */
export type RedditTarget =
  { kind: 'root' } | { kind?: 'comment'; index: number; author: string; text: string };

/** Why a search for a person on Instagram found nobody, and where it searched. */
export interface FruitlessSearch {
  /**
   * Reaches the caller as an additional member of a refusal, and those are all optional. A refusal
   * can lack both `reason` and `sources`: the neutral answer, for one, has only `ok` and `error`.
   * Check for `sources` before reading its counts.
   */
  reason: 'no_sources' | 'no_candidates' | 'no_match';
  sources: {
    recentEngagement: number;
    curatedProfiles: number;
    discoveryTopics: number;
    candidates: number;
  };
}

/**
 * Wraps the configuration when other members travel with it. Requests that need nothing else, such
 * as the searches, take the configuration itself as the payload, without `ob`.
 */
type OfSetup = { ob: OnboardingConfig };
type Written = { reply: string; reason: string };
type OwnPost = { agentId: string };
/**
 * Leaves out the address of the post because its name differs: X adds `tweetUrl`, Threads adds
 * `postUrl`. The Reddit reply lists its own members, since it also needs a target.
 */
type Reply = { replyText: string; agentId: string; author?: string };
type Comment = { postUrl: string; commentText: string; agentId: string; author?: string };
/** The user has started a newer search, which replaces this one. */
type Superseded = { superseded: true };

/**
 * Both requests that use this hold the same object, as `describe` stores it without copying, so it
 * must not be modified. It has no `ok`: a caller sees an empty `reply`, not a refusal, while no
 * service has registered.
 */
const NO_REPLY: Written = { reply: '', reason: '' };

/**
 * No entry calls `needs`, so `payloadFault` finds nothing wrong with any payload here and
 * `OpenChannel` leaves these channels out. Channel and method names must be unique across all
 * tables: `requests` spreads them into one object and `methodChannels` is keyed by method, so a
 * later duplicate silently replaces an earlier one. Entries made with `unsentAs` still get a page
 * method, because it is the same function as `as`.
 */
export const trialRequests = {
  'find-trial-tweet': answers<OnboardingConfig, { tweet: TrialPost }>().as('findTrialTweet'),
  'generate-trial-reply': answersBare<OfSetup & { tweetText: string; author: string }, Written>(NO_REPLY).as(
    'generateTrialReply',
  ),
  'execute-trial-reply': answers<Reply & { tweetUrl: string }>().as('executeTrialReply'),
  'generate-trial-post': answersBare<OnboardingConfig, { tweet: string; topic: string; options: string[] }>({
    tweet: '',
    topic: '',
    options: [],
  }).as('generateTrialPost'),
  'execute-trial-post': answers<OwnPost & { tweetText: string }>().as('executeTrialPost'),

  'find-trial-threads-post': answers<OnboardingConfig, { post: TrialPost }>().as('findTrialThreadsPost'),
  'generate-trial-threads-reply': answersBare<OfSetup & { postText: string; author: string }, Written>(
    NO_REPLY,
  ).as('generateTrialThreadsReply'),
  'execute-trial-threads-reply': answers<Reply & { postUrl: string }>().as('executeTrialThreadsReply'),
  'generate-trial-threads-post': answersBare<
    OnboardingConfig,
    { post: string; topic: string; options: string[] }
  >({ post: '', topic: '', options: [] }).as('generateTrialThreadsPost'),
  'execute-trial-threads-post': answers<OwnPost & { postText: string }>().as('executeTrialThreadsPost'),

  'find-trial-instagram-post': answers<OnboardingConfig, { post: TrialInstagramPost }, Superseded>().as(
    'findTrialInstagramPost',
  ),
  'generate-trial-instagram-comment': answersBare<
    OfSetup & { caption: string; author: string; hashtag: string },
    { comment: string }
  >({ comment: '' }).as('generateTrialInstagramComment'),
  /** If refused, the sentence for the user is in `reason`; the same on Facebook. */
  'execute-trial-instagram-comment': answers<Comment & { postId: string; hashtag?: string }>().as(
    'executeTrialInstagramComment',
  ),

  'find-trial-facebook-post': answers<OnboardingConfig, { post: TrialFacebookPost }, Superseded>().as(
    'findTrialFacebookPost',
  ),
  'generate-trial-facebook-comment': answersBare<
    OfSetup & { postText: string; author: string; source: string },
    { comment: string }
  >({ comment: '' }).as('generateTrialFacebookComment'),
  'execute-trial-facebook-comment': answers<
    Comment & { postKey: string; source?: string; isReel?: boolean }
  >().as('executeTrialFacebookComment'),

  'find-trial-reddit-post': answers<OnboardingConfig, { post: TrialRedditThread }>().as(
    'findTrialRedditPost',
  ),
  /** Without a comment text, this answers the post itself. */
  'generate-trial-reddit-reply': answersBare<
    OfSetup & { postContext: string; targetCommentText?: string },
    { reply: string }
  >({ reply: '' }).as('generateTrialRedditReply'),
  'execute-trial-reddit-reply': answers<
    { postUrl: string; replyText: string; agentId: string; subreddit?: string } & (
      | { target: RedditTarget; commentIndex?: undefined }
      | { commentIndex: number; target?: undefined }
    )
  >().as('executeTrialRedditReply'),
  /** `stored`: the draft is ready for review. */
  'run-trial-reddit-post': answers<
    OnboardingConfig,
    { draft: PendingDraft; stored: boolean },
    { reason: 'login' }
  >().as('runTrialRedditPost'),

  'find-trial-dm-prospect': answers<OnboardingConfig, { message: OutreachMessage }, FruitlessSearch>().as(
    'findTrialDmProspect',
  ),
  'regen-trial-dm': answers<OfSetup & { messageId: number }, { draft: string }>().as('regenTrialDm'),
  'find-trial-email-prospect': answers<
    OnboardingConfig,
    { message: Omit<EmailQueueItem, 'footerText'>; campaignId: string }
  >().unsentAs('findTrialEmailProspect'),
  'regen-trial-email': answers<OfSetup & { messageId: string }, { subject: string; body: string }>().unsentAs(
    'regenTrialEmail',
  ),

  'find-trial-linkedin-post': answers<
    OnboardingConfig,
    { post: { topic: string; postText: string; options: string[] } }
  >().as('findTrialLinkedInPost'),
  'execute-trial-linkedin-post': answers<OwnPost & { postText: string }>().as('executeTrialLinkedInPost'),
  'find-trial-linkedin-comment': answers<
    OnboardingConfig,
    { post: Omit<TrialPost, 'id'> & { postId: string; keyword: string } }
  >().as('findTrialLinkedInComment'),
  'generate-trial-linkedin-comment': answersBare<
    OfSetup & { postText: string; author: string; keyword: string },
    { comment: string; reason: string }
  >({ comment: '', reason: '' }).as('generateTrialLinkedInComment'),
  'execute-trial-linkedin-comment': answers<Comment>().as('executeTrialLinkedInComment'),
};
