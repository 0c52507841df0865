/*
 * Lets agents that look for people and draft messages to them live through two weeks on four
 * sites, and checks that the second week does not dry up. Opening a site gives a begin function,
 * which builds the agent, sets the model's answers and returns what liveTwoWeeks works with: talk
 * adds posts, run lets the agent work, review plays the user and brought counts the messages. The
 * last two come from queueOf and are the same for all sites. The expected number grows with the
 * prospects per cycle.
 */
import { expect, test, vi } from 'vitest';
import type { Outreach } from '../../src/outreach/outreach.ts';
import { readPeople as instagramPeople } from '../doubles/instagram/people.ts';
import { readPeople as xPeople } from '../doubles/x/people.ts';
import { openInstagram } from '../sites/instagram-setup.ts';
import { openLinkedIn } from '../sites/linkedin-setup.ts';
import type { OpenSite } from '../sites/open-site.ts';
import { openReddit } from '../sites/reddit-setup.ts';
import { openX } from '../sites/x-setup.ts';
import { instagramFinder } from './instagram-dm-setup.ts';
import { linkedinFinder } from './linkedin-outreach-setup.ts';
import { redditFinder } from './reddit-dm-setup.ts';
import { type Life, liveTwoWeeks, oneOf, RUNS_A_WEEK, random } from './two-weeks.ts';
import { xFinder } from './x-dm-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const PEOPLE = 300;
const everybody = (describe: (place: number) => string) =>
  Array.from({ length: PEOPLE }, (_, place) => describe(place)).join('\n');

/**
 * One counter for posts and drafts keeps every text different from the others.
 */
let written = 0;
const complaint = () =>
  `My client says that invoice ${++written} is late because of reason ${written}, and I have to pay my rent.`;
/**
 * About seven in ten people score 80, the others 20. The draw comes from the same helper module as
 * oneOf.
 */
const answers = {
  /** Some people are suitable, and some are not. */
  score: () =>
    `{"score": ${random() < 0.7 ? 80 : 20}, "reasoning": "Waits for a client.", "primaryHook": "94 days",
      "requiredEvidence": true, "disqualifierMatched": "none"}`,
  // The counter goes up at its first use only, so one message repeats a single number: 12 days,
  // invoice 12, week 12.
  write: () =>
    `a client who pays after ${++written} days and calls invoice ${written} an oversight, every time? i make reminders that keep clients. what did you send in week ${written}?`,
};

/**
 * Used both as agent settings and in the table of tests, so that the expected number follows the
 * setting.
 */
const one = { prospectsPerCycle: 1 };
const two = { prospectsPerCycle: 2 };

/**
 * Here the queue itself is the measure: a draft counts as soon as it is listed, not when it is
 * sent.
 */
const queueOf = (outreach: Outreach): Pick<Life, 'brought' | 'review'> => ({
  brought: () => outreach.listMessages('finder').length,
  review() {
    // A draft that still waits is only approved. As approved drafts are listed too, a later review
    // meets it again and marks it as sent once the wait is over.
    for (const { id, followState } of outreach.listMessages('finder', ['pending_review', 'approved'])) {
      if (followState === 'waiting') outreach.setReviewed([id], 'approved');
      else outreach.setStatus(id, 'sent', { finalText: 'Hi.', account: 'ada' });
    }
  },
});

const SITES: Record<string, () => Promise<[OpenSite, () => Life]>> = {
  async Reddit() {
    const setup = await openReddit();
    // The author of the post also writes all its comments, so a thread brings one new person at
    // most.
    const talk = (comments = 3) => {
      const author = `r${oneOf(PEOPLE)}`;
      const answer = `- ${author}, 1h ago, 9 points: I write to accounting in such a case.`;
      setup.reddit.write(
        `## My late invoice number ${++written}\nr/freelance by ${author}, 1h ago, 20 points\n\n${complaint()}\n\n${Array(comments).fill(answer).join('\n')}\n`,
      );
    };
    const begin = () => {
      const agent = redditFinder(setup, one);
      Object.assign(agent.answers, answers);
      // The most discussed posts stay at the top of each search.
      for (let count = 0; count < 12; count++) talk(5);
      // The wrapper keeps arguments of the caller away from the number of comments, which stays 3.
      return { ...queueOf(agent.outreach), talk: () => talk(), run: () => agent.run() };
    };
    return [setup, begin];
  },

  async X() {
    const setup = await openX('', '');
    // Three of four people are reserved. That leaves 75 of the 300 without the mark: p0, p4, p8
    // and so on.
    setup.x.people = xPeople(
      everybody(
        (at) =>
          `- p${at} (Person ${at}), 100 followers, since March 2020${at % 4 ? ', reserved' : ''}: Freelance designer ${at}.`,
      ),
    );
    const begin = () => {
      const agent = xFinder(setup, { ...one, followQualifiedProspects: true, engageBeforeMessaging: false });
      Object.assign(agent.answers, answers);
      const talk = () => {
        for (let count = 0; count < 4; count++) setup.x.post(`p${oneOf(PEOPLE)}`, complaint());
      };
      return { ...queueOf(agent.outreach), talk, run: () => agent.run() };
    };
    return [setup, begin];
  },

  async Instagram() {
    const setup = await openInstagram('', '');
    setup.instagram.people = instagramPeople(
      everybody((at) => `ig${at}, 100 followers: Freelance designer ${at}, waits for clients.`),
    );
    const begin = () => {
      const agent = instagramFinder(setup, { ...two, productUrl: '' });
      Object.assign(agent.answers, answers);
      // Posts of a few people stay at the top for weeks, and fill more than the first screen.
      const popular = (_: unknown, at: number) =>
        `- ig${at % 7}, 1h ago, 500 likes: ${complaint()} #lateinvoices`;
      // Two posts each by ig0 to ig6, in place before the first run.
      setup.instagram.write(Array.from({ length: 14 }, popular).join('\n'));
      const talk = () => {
        for (let count = 0; count < 4; count++) {
          setup.instagram.post(`ig${oneOf(PEOPLE)}`, `${complaint()} #lateinvoices`);
        }
      };
      return { ...queueOf(agent.outreach), talk, run: () => agent.run() };
    };
    return [setup, begin];
  },

  async LinkedIn() {
    const setup = await openLinkedIn();
    const { linkedin } = setup;
    // Removes whoever and whatever the site came with, so that only the people introduced below
    // can be found. Setting the length empties the same array that the site holds, where a new
    // array would need an assignment.
    linkedin.people.clear();
    linkedin.posts.length = 0;
    linkedin.introduce('ada: Ada, 1st | Founder | Berlin | Northwind | Makes reminders.');
    // Every tenth person is a 1st-degree contact, 30 in all, and the other 270 are 2nd. So both
    // sources set below, connections and topics, have people to offer.
    linkedin.introduce(
      everybody(
        (at) =>
          `pers-${at}: Pers Num${at}, ${at % 10 ? '2nd' : '1st'} | Founder of Studio | Lisbon | Company ${at} | Waits, case ${at}.`,
      ),
    );
    const begin = () => {
      const agent = linkedinFinder(setup, {
        ...two,
        linkedinDiscoverySources: ['connections', 'topics'],
      });
      const note = () =>
        `Client ${++written} calls invoice ${written} an oversight? I write reminders for a living.`;
      // Longer messages share one generator under two names, while note has its own, shorter text.
      Object.assign(agent.answers, { ...answers, message: answers.write, note });
      const talk = () => {
        // The id makes the next three posts answers to this one. Their authors are drawn
        // separately, so one talk can bring up to four people.
        const { id } = linkedin.post(`pers-${oneOf(PEOPLE)}`, complaint());
        for (let count = 0; count < 3; count++) linkedin.post(`pers-${oneOf(PEOPLE)}`, complaint(), id);
      };
      return { ...queueOf(agent.outreach), talk, run: () => agent.run() };
    };
    return [setup, begin];
  },
};

test.each([
  ['Reddit', one],
  ['X', one],
  ['Instagram', two],
  ['LinkedIn', two],
])('on %s the second week brings as many messages as the first', async (site, { prospectsPerCycle }) => {
  const [setup, begin] = await SITES[site]();
  await using _ = setup;
  const [first, second] = await liveTwoWeeks(setup.page, begin);
  // With two prospects per cycle, this asks for more than 1.4 messages per planned run, with one
  // for more than 0.7.
  expect(first).toBeGreaterThan(0.7 * prospectsPerCycle * RUNS_A_WEEK);
  expect(second).toBeGreaterThan(0.75 * first);
});
