/*
 * Lets a commenting agent live through two weeks on each of six sites, then compares the weeks and
 * looks for people who were answered twice. Each entry of SITES opens a site and returns it with a
 * function that adds a post and one that prepares the agent. The test swaps the agent's reply
 * publisher for one that notes author and time, and hands liveTwoWeeks the means to add posts, run
 * the agent and count. The swap must come before the first run, so it happens in the callback that
 * builds the agent.
 */
import { expect, test, vi } from 'vitest';
import type { Publisher, PublishItem } from '../../src/engine/engine.ts';
import { DAY } from '../../src/shared/shared.ts';
import { readPeople } from '../doubles/instagram/people.ts';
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
import { liveTwoWeeks, oneOf, RUNS_A_WEEK } from './two-weeks.ts';
import { xAgent } from './x-setup.ts';

// Vitest moves this call above the imports, so the agents' modules get the double from their first
// load.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/** So few that the same people are found again within days. */
const PEOPLE = 25;
const WORDS = 'prices refunds onboarding trials support churn hiring taxes referrals demos'.split(' ');
const word = () => WORDS[oneOf(WORDS.length)];

/**
 * Stories and comments share this counter, so no two texts are the same, even if the random words
 * are.
 */
let written = 0;
const story = () =>
  `My story number ${++written} about customers: we changed our ${word()} and did not expect what ${word()} had to do with it.`;
const comment = () =>
  `We asked ${++written} of them about ${word()}, and ${word()} mattered more than ${word()}.`;
/** The JSON form that some agents expect. */
const wrapped = () => JSON.stringify({ reply: comment(), reason: '' });
/**
 * The numbers start at 0, as the same helper also picks an index into WORDS.
 */
const somebody = () => `pers${oneOf(PEOPLE)}`;
/** Posts of a few people stay at the top for weeks, and fill more than the first screen. */
const popular = (write: (author: string) => string) =>
  Array.from({ length: 14 }, (_, at) => write(`pers${at % 3}`)).join('\n');

/**
 * Changes the agent's own answers in place and returns the same agent. Answers under other names
 * stay as they were.
 */
function writing<Agent extends { answers: object }>(agent: Agent, answer = comment): Agent {
  Object.assign(agent.answers, { comment: answer, reply: answer });
  return agent;
}

/**
 * The little that the test needs from agents of six kinds. Only send is picked from the publisher,
 * because that is the part being replaced.
 */
interface Writer {
  answers: object;
  module: { publishers?: { reply?: Pick<Publisher, 'send'> } };
  run(): Promise<unknown>;
}

const SITES: Record<string, () => Promise<[OpenSite, talk: () => void, begin: () => Writer]>> = {
  async Reddit() {
    const setup = await openReddit();
    // The author of a thread also writes the comments below it, so all of a thread counts as one
    // person.
    const thread = (author: string, answers: number) =>
      `## ${story()}\nr/SaaS by ${author}, 1h ago, 20 points\n\n${story()}\n\n${`- ${author}, 1h ago, 9 points: I see it the same way.\n`.repeat(answers)}`;
    const begin = () => {
      // Of these 14 threads, pers0 and pers1 write five each and pers2 four. If each may be
      // answered once a week, the agent has to look past them to find others.
      setup.reddit.write(popular((author) => thread(author, 3)));
      return writing(redditReplyAgent(setup, { commentsPerCycle: 1 }));
    };
    return [setup, () => setup.reddit.write(thread(somebody(), 1)), begin];
  },
  async X() {
    const setup = await openX('');
    return [
      setup,
      () => void setup.x.post(somebody(), story()),
      () => writing(xAgent(setup, { keywords: ['customers'] }), wrapped),
    ];
  },
  async Threads() {
    const setup = await openThreads();
    const begin = () => writing(threadsAgent(setup, { keywords: ['customers'] }), wrapped);
    return [setup, () => void setup.threads.post(somebody(), story()), begin];
  },
  async Instagram() {
    const setup = await openInstagram('', '');
    const { instagram } = setup;
    // These are the same names that somebody() draws from, so whoever posts also has a profile.
    instagram.people = readPeople(
      Array.from({ length: PEOPLE }, (_, at) => `pers${at}, 900 followers: Runs shop ${at}.`).join('\n'),
    );
    const begin = () => {
      const agent = writing(instagramAgent(setup, { commentsPerCycle: 1 }));
      instagram.write(popular((author) => `- ${author}, 1h ago, 500 likes: ${story()} #bikes`));
      // Judges each handle named in the prompt once, since the Set removes repeats. If there is
      // none, match gives null, the Set is empty and the answer is an empty list.
      const people = (prompt: string) =>
        JSON.stringify(
          [...new Set(prompt.match(/\bpers\d+\b/g))].map((handle) => ({
            handle,
            fit: 90,
            reason: 'Runs a shop.',
          })),
        );
      Object.assign(agent.answers, { people });
      return agent;
    };
    return [setup, () => void instagram.post(somebody(), `${story()} #bikes`), begin];
  },
  async Facebook() {
    const setup = await openFacebook();
    const begin = () =>
      writing(facebookAgent(setup, { keywords: ['customers'], facebookGroups: [], commentsPerCycle: 1 }));
    return [setup, () => void setup.facebook.post(somebody(), story()), begin];
  },
  async LinkedIn() {
    const setup = await openLinkedIn();
    return [
      setup,
      () => void setup.linkedin.post(somebody(), story()),
      () => writing(commentAgent(setup), wrapped),
    ];
  },
};

test.each(Object.keys(SITES))(
  'on %s the second week brings as many comments as the first, and nobody gets two in a week',
  async (site) => {
    const [setup, talk, begin] = await SITES[site]();
    // Closes the site when the test ends, also if an expectation fails.
    await using _ = setup;
    const sent: { author?: string; at: number }[] = [];
    const weeks = await liveTwoWeeks(setup.page, () => {
      const agent = begin();
      // Typing has its own tests, and would take most of the time.
      const send: Publisher['send'] = async (_work, { context }: PublishItem, outgoing) => {
        // If release throws, nothing is counted as sent.
        await outgoing.release();
        // For an answer to a comment, its writer counts and not the author of the post. Empty
        // names fall through to the next field. If all are missing, two such sends within a week
        // count as the same person.
        sent.push({
          author: context.targetCommentAuthor || context.postAuthor || context.author,
          at: Date.now(),
        });
        return {};
      };
      // Without a reply publisher nothing would be noted, and the first week would fail with 0.
      if (agent.module.publishers?.reply) agent.module.publishers.reply.send = send;
      for (let count = 0; count < 6; count++) talk();
      const chat = () => {
        for (let count = 0; count < 3; count++) talk();
      };
      return { talk: chat, run: () => agent.run(), brought: () => sent.length };
    });
    const [first, second] = weeks;
    expect(first).toBeGreaterThan(0.7 * RUNS_A_WEEK);
    // After 80 comments in the first week, the second needs at least 61.
    expect(second).toBeGreaterThan(0.75 * first);
    // Each comment is compared with all earlier ones. A gap of exactly seven days is allowed.
    const again = sent.filter(({ author, at }, index) =>
      sent.slice(0, index).some((earlier) => earlier.author === author && at - earlier.at < 7 * DAY),
    );
    expect(again).toEqual([]);
  },
);
