// The six sites on which agents answer people, each with a post by mila and an agent that may answer it. For
// rules that apply to all sites.

import type { PublishItem, PublishResult, SendTrigger } from '../../src/engine/engine.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import { type Agent, type DraftContext, platformFacts, type WayOut } from '../../src/shared/shared.ts';
import type { Feed } from '../doubles/feed/feed.ts';
import { postUrl } from '../doubles/reddit/content.ts';
import { openFacebook } from '../sites/facebook-setup.ts';
import { openInstagram } from '../sites/instagram-setup.ts';
import { openLinkedIn } from '../sites/linkedin-setup.ts';
import type { OpenSite } from '../sites/open-site.ts';
import { openReddit } from '../sites/reddit-setup.ts';
import { openThreads } from '../sites/threads-setup.ts';
import { openX } from '../sites/x-setup.ts';
import { facebookAgent } from './facebook-setup.ts';
import { instagramAgent } from './instagram-setup.ts';
import { commentAgent } from './linkedin-setup.ts';
import { redditReplyAgent } from './reddit-reply-setup.ts';
import { threadsAgent } from './threads-setup.ts';
import { xAgent } from './x-setup.ts';

/**
 * What the agents of all six sites have in common, so that one test can drive any of them without
 * knowing the site.
 */
export interface Answerer {
  agent: Agent;
  book: AccountBook;
  publish(item: PublishItem, trigger?: SendTrigger): Promise<PublishResult>;
  run(): Promise<unknown>;
  find(): Promise<unknown>;
  lines(): string[];
  prompts(): string[];
  /** What the model answers to each kind of question. */
  answers: Record<string, unknown>;
  /**
   * The key may be missing, so a test has to allow for no list at all, not just an empty one.
   */
  events: { 'held-back'?: { reason: string; wayOut?: WayOut }[] };
  /** Called before anything is sent. */
  user: { reviews(): boolean };
}

/**
 * An open site on which mila's post already stands. How the context names that post differs: some
 * sites add the author, Facebook a key and Reddit the kind of target.
 */
export interface SiteWithPost extends OpenSite {
  /** The context for an answer to mila's post. */
  context: DraftContext;
  /**
   * Each call builds an agent on the same open site. Without settings, the site's setup function
   * gets undefined.
   */
  answerer(settings?: Partial<Agent>): Answerer;
  /** Problems of the site. The test can change them at any time. */
  trouble: { tooManyRequests?: boolean };
  /** The answers below the post, oldest first. */
  answers(): { author: string; text: string }[];
  /** Adds an answer by somebody. */
  answer(author: string, text: string): void;
  /** Ada answers another post. */
  answerElsewhere(text: string): void;
}

/**
 * The same question on every site, so that a rule is tested on equal ground. On Reddit it is both
 * title and text.
 */
const ASKED = 'How did you find your first customers? Nobody pays for our bikes so far.';

/**
 * Serves the five sites that keep posts and answers in one feed. It needs the id of mila's post,
 * so that post has to be written first.
 */
function below(feed: Feed, id: string): Pick<SiteWithPost, 'answers' | 'answer' | 'answerElsewhere'> {
  // Zoe's post is added while the site is being opened. Ada's answers to it have another parent,
  // so they do not show up among the answers to mila.
  const other = feed.post('zoe', 'Who has a good word for today? I could use one, to be honest with you.');
  return {
    answerElsewhere: (text) => void feed.post('ada', text, other.id),
    // Filters anew at each call, so later answers are included. An answer to an answer has a
    // different parent and is left out.
    answers: () => feed.posts.filter(({ parent }) => parent === id),
    answer: (author, text) => void feed.post(author, text, id),
  };
}

/**
 * Sites are opened by a function and not in advance, so each test can get a fresh one.
 */
export const SITES: [name: string, open: () => Promise<SiteWithPost>][] = [
  [
    'X',
    async () => {
      const site = await openX();
      // The id comes from the site and goes into the address below, which therefore leads to this
      // very post.
      const [{ id }] = site.x.write(`- mila, 1h ago: ${ASKED}`);
      const context = { tweetUrl: `https://x.com/mila/status/${id}`, author: 'mila' };
      return {
        ...site,
        context,
        answerer: (more) => xAgent(site, more),
        trouble: site.x.trouble,
        ...below(site.x, id),
      };
    },
  ],
  [
    'Threads',
    async () => {
      const site = await openThreads();
      const [{ id }] = site.threads.write(`- mila, 1h ago: ${ASKED}`);
      const context = { postUrl: `https://www.threads.com/@mila/post/${id}`, author: 'mila' };
      return {
        ...site,
        context,
        answerer: (more) => threadsAgent(site, more),
        trouble: site.threads.trouble,
        ...below(site.threads, id),
      };
    },
  ],
  [
    'Instagram',
    async () => {
      // Mila gets a profile here as well as a post.
      const site = await openInstagram('', 'mila, 1.2K followers: Runs a bike shop in Leeds.');
      const [{ id }] = site.instagram.write(`- mila, 2h ago, 12 likes: ${ASKED} #bikes`);
      const context = { postUrl: `https://www.instagram.com/mila/p/${id}/`, author: 'mila' };
      return {
        ...site,
        context,
        answerer: (more) => instagramAgent(site, more),
        trouble: site.instagram.trouble,
        ...below(site.instagram, id),
      };
    },
  ],
  [
    'Facebook',
    async () => {
      const site = await openFacebook();
      // The heading places the post in group 48213. The address in the context repeats that
      // number, so the two have to change together.
      const [{ id }] = site.facebook.write(
        `\n## Bike shops (groups/48213)\n- mila.hartmann, 2h ago, 12 likes: ${ASKED}\n`,
      );
      // No author is given here. The key is the id with a prefix: post 7 becomes fb:7.
      const context = { postUrl: `https://www.facebook.com/groups/48213/posts/${id}/`, postKey: `fb:${id}` };
      return {
        ...site,
        context,
        answerer: (more) => facebookAgent(site, more),
        trouble: site.facebook.trouble,
        ...below(site.facebook, id),
      };
    },
  ],
  [
    'LinkedIn',
    async () => {
      const site = await openLinkedIn();
      const [{ id }] = site.linkedin.write(`- mila-kowalski, 1h ago: ${ASKED}`);
      const context = { postUrl: `https://www.linkedin.com/feed/update/urn:li:activity:${id}` };
      return {
        ...site,
        context,
        answerer: (more) => commentAgent(site, more),
        trouble: site.linkedin.trouble,
        ...below(site.linkedin, id),
      };
    },
  ],
  [
    'Reddit',
    async () => {
      const site = await openReddit();
      // Both posts are written at once and come back in the order of the text, mila's first. Zoe's
      // takes the part that below() gives to her post on the other sites.
      const [post, other] = site.reddit.write(
        `\n## ${ASKED}\nr/SaaS by mila, 1h ago, 40 points\n\n${ASKED}\n\n## A good word?\nr/cats by zoe, 1h ago, 1 points\n\nFor today.\n`,
      );
      // Comments are pushed straight into a post, so the id, time and score that they need are
      // filled in here.
      const comment = (author: string, text: string) => {
        const id = site.reddit.newId();
        return { id, created: Date.now(), score: 1, author, text };
      };
      // Without "as const" the kind would widen to string and no longer fit the context type.
      const context = { postUrl: `https://www.reddit.com${postUrl(post)}`, targetKind: 'root' as const };
      return {
        ...site,
        context,
        answerer: (more) => redditReplyAgent(site, more),
        trouble: site.reddit.trouble,
        // This is the post's own array and not a copy: a test that holds on to it also sees
        // comments that come later. Pushing at the end keeps the oldest first.
        answers: () => post.comments,
        answer: (author, text) => void post.comments.push(comment(author, text)),
        answerElsewhere: (text) => void other.comments.push(comment('ada', text)),
      };
    },
  ],
];

/** Settings for an agent that uses this account. */
export function as(name: string, { platform }: Pick<Agent, 'platform'>): Partial<Agent> {
  // The name of the setting differs by platform, so it is looked up and used as a computed key.
  const setting = platformFacts(platform)?.account?.setting;
  // If a platform has no such setting, the result is empty, and spreading it into other settings
  // changes nothing.
  return setting ? { [setting]: name } : {};
}
