// Three agents of one account (the last one only publishes planned texts), a user who also answers, a site
// that responds late, wrongly or not at all, and an application that can crash at any moment. `ROUNDS=200 npm
// test -- test/agents/reddit-one-account` runs more rounds, and `SEED=…` repeats a failed one.

import { setTimeout as later } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type PublishItem, publishText } from '../../src/engine/engine.ts';
import { HOUR } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import type { Comment, Post, Trouble } from '../doubles/reddit/reddit.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { openReddit, type Setup } from '../sites/reddit-setup.ts';
import { redditReplyAgent } from './reddit-reply-setup.ts';

// Vitest hoists this above the imports, so `later` comes from the double too, and `later(HOUR)` at
// the end of a round goes through it.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const ROUNDS = Number(process.env.ROUNDS || 10);
const SEED = Number(process.env.SEED || 7);
const LIMIT = 3;
/**
 * All names start with a consonant, so none of them can be `ada`, the account whose comments are
 * checked.
 */
const PEOPLE = [...'bdfgklmnprst'].flatMap((letter) =>
  ['ea', 'ino', 'ora', 'ulf'].map((end) => letter + end),
);
/** Each word is used in only one post, so that answers can be matched. */
const THINGS = [...'bcdfghjklmnprstvw'].flatMap((letter) =>
  ['andles', 'uckles', 'ottoms', 'illows', 'arrels'].map((end) => letter + end),
);
/**
 * The empty entry is there three times, so `pick` draws no trouble in about a third of the cases.
 */
const TROUBLES: Trouble[] = [
  {},
  {},
  {},
  { loses: 'comment' },
  { loses: 'answer' },
  { loses: 'truth' },
  { loses: 'keys' },
  { writesTooMuch: true },
  { blocks: '/user/' },
];

/** A random number generator that gives the same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    // The product can pass 2 ** 53 and get rounded, but it is rounded alike in every run, so a
    // seed still repeats. Seed 7 first gives the state 1282168116, about 0.597 of the range, so
    // `roll(3)` is 1.
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * sides);
  };
}

/** A page that stops responding after a number of calls, as if the application had been killed. */
function mortal(page: Page, breaths: number): { page: Page; death: Promise<void> } {
  const { promise: death, resolve: die } = Promise.withResolvers<void>();
  // A call after death hangs instead of failing. An error would let the task run its `catch` and
  // `finally` blocks, which a killed process never does.
  const forever = new Promise(() => {});
  let left = breaths;
  // Counts settled calls. With 20 breaths, 19 results are delivered and the 20th is lost; with
  // infinite breaths the page never dies.
  const breathe = () => {
    if (--left > 0) return true;
    die();
    return false;
  };
  const mortals = new Map<object, object>();
  const wrap = <Thing extends object>(thing: Thing): Thing => {
    const known = mortals.get(thing);
    if (known) return known as Thing;
    const proxy = new Proxy(thing, {
      get(target, name) {
        // The target is the receiver here and `this` in `apply` below, because private fields
        // cannot be read through a proxy.
        const value = Reflect.get(target, name, target);
        if (name === 'keyboard' || name === 'mouse') return wrap(value as object);
        if (typeof value !== 'function') return value;
        return (...args: unknown[]) => {
          if (left <= 0) return name === 'url' ? page.url() : forever;
          const result = value.apply(target, args);
          if (!(result instanceof Promise)) return result;
          // The call has already reached the page when its breath is counted, so a comment can be
          // sent without the agent ever learning of it.
          return result.then(
            (given) => (breathe() ? given : forever),
            (error) => (breathe() ? Promise.reject(error) : forever),
          );
        };
      },
    });
    mortals.set(thing, proxy);
    return proxy;
  };
  return { page: wrap(page), death };
}

let setup: Setup;
beforeAll(async () => {
  setup = await openReddit();
});
afterAll(() => setup?.[Symbol.asyncDispose]());

test(
  `in ${ROUNDS} bad hours nobody is answered twice or in the wrong place, and limits and stops are respected`,
  async () => {
    const { reddit, page } = setup;
    hurry(page);
    const roll = dice(SEED);
    const pick = <T>(all: T[]): T => all[roll(all.length)];
    const outreach = temporaryOutreach();
    const things = [...THINGS];
    // A round takes four words, three for the comments and then one for the title. The 85 words
    // last for 21 rounds, and after that random numbers keep the words apart.
    const thing = () => things.shift() ?? `things${roll(1e9)}`;
    const byHand = new Set<Comment>();

    const talk = () => {
      const [author, ...others] = PEOPLE.toSorted(() => roll(3) - 1);
      const comments = others
        .slice(0, 3)
        .map((name) => `- ${name}, 2h ago, 9 points: How did you ever find customers for your ${thing()}?`);
      reddit.write(
        `## Who buys ${thing()} from customers?\nr/SaaS by ${author}, 5h ago, 9 points\n\n${comments.join('\n')}\n`,
      );
    };

    // All three get the same account book. The limit of 99 per subreddit is far above `LIMIT`, so
    // the daily limit is the one under test.
    const agents = ['a', 'b', 'c'].map((id) => {
      const agent = redditReplyAgent(
        setup,
        { id, commentLimitPerDay: LIMIT, repliesPerSubredditPerDay: 99 },
        { book: outreach.accountBook },
      );
      Object.defineProperty(agent.answers, 'place', { get: () => pick(['POST', '1', '2', '3']) });
      Object.defineProperty(agent.answers, 'reply', {
        // Takes the word from the comment in the latest prompt, or else from the title. "your
        // bandles?" becomes "Agent a would sell the bandles for money first.", from which `check`
        // reads `bandles` again.
        get() {
          const prompt = agent.prompts('reply').at(-1) ?? '';
          const about =
            /Replying to this comment:[\s\S]*?your (\w+)\?/.exec(prompt) ?? /Who buys (\w+)/.exec(prompt);
          return `Agent ${id} would sell the ${about?.[1]} for money first.`;
        },
      });
      return agent;
    });
    const planner = agents[2];
    const plan: PublishItem[] = [];

    /** Everything that the account wrote, and what it answers. */
    const written = () =>
      reddit.posts.flatMap((post) =>
        post.comments
          .filter(({ author }) => author === 'ada')
          .map((comment) => {
            // A parent that is not a comment of this post means that the post itself was answered.
            const answered = post.comments.find(({ id }) => id === comment.parent) ?? post;
            return { comment, post, answered, agent: /^Agent (\w)/.exec(comment.text)?.[1] };
          }),
      );

    function check(round: number): void {
      const all = written().toSorted((one, other) => one.comment.created - other.comment.created);
      const told = `round ${round}, SEED=${SEED}`;
      for (const [place, { comment, post, answered, agent }] of all.entries()) {
        if (byHand.has(comment)) continue;
        const about = / the (\w+) for/.exec(comment.text)?.[1] ?? 'nothing';
        expect('title' in answered ? answered.title : answered.text, told).toContain(about);
        // In the same post, any earlier answer to this person counts, even one by hand. In other
        // posts, only answers by agents count.
        const earlier = all.slice(0, place).filter((one) => {
          const isSamePerson = one.answered.author === answered.author;
          return isSamePerson && (one.post === post || !byHand.has(one.comment));
        });
        expect(
          earlier.map(({ comment: { text } }) => text),
          `${told}: ${comment.text}`,
        ).toEqual([]);
        // The limit holds for each agent and calendar day, not for 24 hours. Answers by hand have
        // no agent and do not count.
        const day = new Date(comment.created).toDateString();
        const today = all.filter(
          (one) => one.agent === agent && new Date(one.comment.created).toDateString() === day,
        );
        expect(today.length, told).toBeLessThanOrEqual(LIMIT);
      }
    }

    /** Runs a task. In half of the cases, the application crashes during it. */
    async function live(task: (page: Page) => Promise<unknown> | undefined): Promise<void> {
      const isKilled = roll(2) === 0;
      const life = mortal(page, isKilled ? 20 + roll(400) : Number.POSITIVE_INFINITY);
      // A killed task never settles, so `death` has to end the race. Errors are swallowed because
      // only what ends up on the page matters.
      await Promise.race([Promise.resolve(task(life.page)).catch(() => {}), life.death]);
      // What was already sent still arrives. Then the application starts again.
      await new Promise((arrived) => setTimeout(arrived, 3 * reddit.thinks));
      outreach.close();
    }

    for (let round = 0; round < ROUNDS; round++) {
      talk();
      reddit.trouble = pick(TROUBLES);
      reddit.thinks = pick([5, 20, 200]);
      if (roll(2) === 0) answerByHand(pick(reddit.posts));
      const agent = pick(agents.slice(0, 2));
      const isStopped = roll(4) === 0;
      // Puts the stop somewhere within the run: with 12 lines so far and a roll of 5, it takes
      // effect from the 18th line on.
      const stopAt = agent.lines().length + roll(40);
      agent.user.stops = () => isStopped && agent.lines().length > stopAt;
      agent.user.reviews = agent.user.stops;
      await live((page) => agent.module.runCycle?.({ ...agent.work(true), page }));
      if (agent.user.stops()) {
        const before = written().length;
        await agent.run(true).catch(() => {});
        expect(written(), `round ${round}, SEED=${SEED}: stopped`).toHaveLength(before);
      }
      check(round);

      reddit.trouble = pick(TROUBLES);
      // If the search fails, nothing is written, the content stays empty and the item never joins
      // the plan.
      const target = await planner.find().catch(() => undefined);
      const text = target && (await planner.module.answers?.write(planner.work(false, 'planned'), target));
      const item = {
        id: `plan-${round}`,
        type: 'reply',
        content: text?.text ?? '',
        context: target?.context ?? {},
      } as const;
      if (item.content) plan.push(item);
      // The user may answer first, and whatever failed is tried again and again.
      const [answered] = reddit.posts.filter((post) => target?.id.includes(post.id));
      if (answered && roll(3) === 0) answerByHand(answered);
      // Published items stay in the plan, so every later round tries them again, and `check` would
      // find a second copy.
      for (const item of plan) {
        // The user has checked that the answer is not on the page.
        const isMissing = !written().some(({ comment }) => comment.text === item.content);
        const trigger = isMissing && roll(3) === 0 ? 'asked' : 'planned';
        await live((page) => publishText({ ...planner.work(false, trigger), page }, planner.module, item));
        check(round);
      }
      await later(HOUR);
    }
    reddit.trouble = {};
    // Without this, the test would also pass if the agents never wrote anything.
    expect(written().filter(({ comment }) => !byHand.has(comment)).length).toBeGreaterThan(0);

    function answerByHand(post: Post): void {
      // Needs a comment by somebody else, since `pick` gives undefined for an empty list. The
      // answer goes to a commenter, never directly to the post.
      const { id: parent } = pick(post.comments.filter(({ author }) => author !== 'ada'));
      const comment = {
        id: reddit.newId(),
        author: 'ada',
        text: 'By hand.',
        created: Date.now(),
        score: 1,
        parent,
      };
      // `check` looks comments up by identity, so the set and the post must hold the same object.
      byHand.add(comment);
      post.comments.push(comment);
    }
  },
  60_000 + ROUNDS * 60_000,
);
