import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PendingDraft } from '../../src/shared/shared.ts';
import type { Feed, Post } from '../doubles/feed/feed.ts';
import { hurry, setTimeout } from '../doubles/hurry.ts';
import { openThreads, type Setup as ThreadsSetup } from '../sites/threads-setup.ts';
import { openX, type Setup as XSetup } from '../sites/x-setup.ts';
import { watchPosts } from './own-posts-setup.ts';

// Vitest moves this call above the imports, so code under test that waits through
// node:timers/promises gets the hurried timer as well, and a wait of hours does not hold up the
// test run.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * What arrives on the site when a test leaves the prepared model answer alone. Several
 * expectations want this same text below both otto and pia, while the longer sentence in the first
 * test goes out only once, so a new wording here can change how many answers are sent.
 */
const ANSWER = 'It took a year.';
/**
 * Each reply stands for one outcome in the counts below: pia and otto are answered, guru is spam,
 * sam and rude wait for the user, and mila is skipped because ada has answered her already. The
 * order matters too, since some tests cut the text off before otto to keep only ada and pia.
 */
const POST = `
- ada, 5h ago: Freelancers lose more money to politeness than to bad clients.
  - pia, 4h ago: I am not sure that is true, my bad clients were very expensive.
  - otto, 3h ago: What do you write when the second reminder stays without an answer?
  - guru, 3h ago: nice one
  - sam, 2h ago: How much does your tool cost for a studio of five people?
  - mila, 2h ago: I had exactly this with a client last year, it was awful.
    - ada, 1h ago: That sounds familiar, mila.
  - rude, 1h ago: You are an idiot and your advice is worth nothing.
`;

/**
 * Shared by all tests here, because opening a site is done once for the whole run. Whatever a test
 * leaves behind on a page is still there for the next one.
 */
let sites: { x: XSetup; threads: ThreadsSetup };
beforeAll(async () => {
  const [x, threads] = await Promise.all([openX(), openThreads()]);
  sites = { x, threads };
});
// If opening the sites failed, the variable was never set. The fallback then keeps this hook from
// adding a second error that would hide the first.
afterAll(() => Promise.all(Object.values(sites ?? {}).map((site) => site[Symbol.asyncDispose]())));

/** Prepares one of the sites, where somebody has answered ada. */
function begin(name: 'x' | 'threads', conversation = POST) {
  // The sites differ in the name of their feed, so the check for the key x below both picks the
  // feed and tells the compiler which setup it has.
  const site = sites[name];
  hurry(site.page);
  const feed: Feed & { trouble: object } = 'x' in site ? site.x : site.threads;
  feed.trouble = {};
  // Emptying the array in place keeps it the same object, so whoever already holds the list of
  // posts sees the reset too.
  feed.posts.length = 0;
  const posts = feed.write(conversation);
  // Looks only among the posts of the opening conversation and returns the author's first one, so
  // by('ada') is the watched post and not her comment to mila. Authors who write later have to be
  // looked up through the feed, because the cast hides a missing result.
  const by = (author: string) => posts.find((post) => post.author === author) as Post;
  // Whatever ada has written since the start counts here, including texts that a test posts in her
  // name by hand. The result follows the order of the feed, and the expectations rely on that
  // order.
  const answered = () => {
    const answers = feed.posts.filter((post) => post.author === 'ada' && !posts.includes(post));
    return answers.map(({ text, parent }) => ({ text, to: feed.find(parent)?.author }));
  };
  return { site, feed, posts, by, answered };
}

/** The people whose replies wait for the user. */
const waitingIn = (watch: ReturnType<typeof watchPosts>) =>
  watch
    .posts()
    .flatMap(({ needsYou }) => needsYou.map(({ author }) => author))
    .sort();

// The void matters: Vitest treats a function returned from beforeEach as a cleanup step, and the
// spy is itself a function that would be called after the test.
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

// The const assertion keeps the two names as literal types. Without it they would widen to string,
// and begin would not accept them.
test.each(['x', 'threads'] as const)(
  'on %s no two people below a post get the same sentence',
  async (name) => {
    const { site, answered } = begin(name);
    const watch = watchPosts(site);
    // The model gives the same sentence for everybody. Both pia and otto could be answered, so two
    // texts would go out if repeats were not held back; one is expected.
    watch.answers.reply = '{"kind": "none", "reply": "Good point, it took me a year.", "reason": ""}';
    await watch.check();
    expect(answered()).toHaveLength(1);
  },
);

test.each(['x', 'threads'] as const)(
  "on %s people below the user's post get one answer each, and the rest is left to the user",
  async (name) => {
    const { site, by, answered, feed } = begin(name);
    const watch = watchPosts(site);
    await watch.check();
    // The order is part of the expectation: otto, who asks a question, comes before pia, although
    // she wrote an hour earlier.
    expect(answered()).toEqual([
      { text: ANSWER, to: 'otto' },
      { text: ANSWER, to: 'pia' },
    ]);
    expect(watch.prompts[0]).toContain('You are replying on YOUR OWN post');
    // The second prompt has to carry the answer that was just sent to the first person, so that
    // the model knows what already stands below the post.
    expect(watch.prompts[1]).toContain(ANSWER);
    // The counts add up to the six people who wrote directly below the post: two answered, one
    // skipped for the manual answer, one as spam, and two waiting for the user.
    expect(watch.posts()).toMatchObject([
      {
        status: 'active',
        postId: by('ada').id,
        account: 'ada',
        counts: { answered: 2, skippedManual: 1, skippedSpam: 1, skippedExcluded: 0, needsYou: 2 },
        needsYou: [
          { author: 'rude', reason: 'hostile' },
          { author: 'sam', reason: 'asks_for_commitment' },
        ],
      },
    ]);
    expect(watch.events).toContainEqual(['calendar-updated', { agentId: 'a', agentsChanged: true }]);
    // Only these lines have to be present; others may stand between them, and their order is not
    // checked.
    expect(watch.lines()).toEqual(
      expect.arrayContaining([
        'Watching 1 new post of yours for replies (until each is 72 hours old).',
        'Skipped @mila because you already replied manually.',
        expect.stringMatching(
          /^@sam replied to your post and it asks for pricing, support, a call, or a DM, so it is waiting for you: https/,
        ),
        'Checked 1 recent post, found 5 new replies.',
      ]),
    );

    // She has had her answer below this post. A second question from her must therefore reach the
    // user as an open question instead of getting another automatic text.
    feed.post('pia', 'And what would you do with the very expensive ones?', by('ada').id);
    // The argument is computed before the new value takes effect, so this is 16 minutes after the
    // current time. From here on the clock stands still, and the whole second check sees one
    // moment.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 16 * 60_000);
    await watch.check();
    expect(answered()).toHaveLength(2);
    expect(watch.posts()[0].needsYou[0]).toMatchObject({ author: 'pia', reason: 'open_question' });
  },
);

// The two values of user.left sit on either side of the limit. With 15 left only otto's question
// is answered and pia's thanks has to wait; with 16 left her thanks is answered too. Changing
// either number by one makes the test lose its point.
test('thanks get an answer as well, but leave half of the day to questions', async () => {
  const { site, answered } = begin(
    'x',
    `
- ada, 5h ago: Freelancers lose more money to politeness than to bad clients.
  - pia, 4h ago: Thank you, this saved my month.
  - otto, 3h ago: What do you write when the second reminder stays without an answer?
`,
  );
  const watch = watchPosts(site);
  watch.user.left = 15;
  await watch.check();
  expect(answered().map(({ to }) => to)).toEqual(['otto']);
  watch.user.left = 16;
  watch.answers.reply = '{"kind": "thanks", "reply": "Glad to hear that.", "reason": ""}';
  // Only the time and the room change between the checks, so pia's reply must have stayed open
  // after the first one instead of being marked as settled.
  await setTimeout(20 * 60_000);
  await watch.check();
  expect(answered().map(({ to }) => to)).toEqual(['otto', 'pia']);
});

// Follows the replies through three states. While sorting fails nobody is handed over, even after
// ten hours. Once sorting works again, rude and sam reach the user although there is no room for
// answers. After 72 more hours the waiting ends, and what is still open goes to the user.
test('replies wait for a model that is away, and for room; after three days they are left to the user', async () => {
  const { site, feed, by } = begin('threads');
  const watch = watchPosts(site);
  // Kept so that the working function can be put back after the model was away.
  const { sorted } = watch.answers;
  const away = () => {
    throw new Error('Ollama does not answer. Start it.');
  };
  // Stays at zero to the end, so nothing is answered in this test. Sorting replies must not depend
  // on room for sending.
  watch.user.left = 0;
  watch.answers.sorted = away;
  await watch.check();
  await setTimeout(10 * 60 * 60_000);
  await watch.check();
  expect(waitingIn(watch)).toEqual([]);
  watch.answers.sorted = sorted;
  await setTimeout(20 * 60_000);
  await watch.check();
  expect(waitingIn(watch)).toEqual(['rude', 'sam']);
  // She writes before the model goes away again, so her reply is never sorted. It must still end
  // up with the user, although its text alone would not call for that.
  feed.post('lea', 'Nice one, I had not thought of that.', by('ada').id);
  watch.answers.sorted = away;
  await setTimeout(72 * 60 * 60_000);
  await watch.check();
  expect(waitingIn(watch)).toEqual(['lea', 'otto', 'rude', 'sam']);
});

test('a wrong handle stops the checks of the posts only until it is corrected', async () => {
  const { site, answered } = begin('x');
  const watch = watchPosts(site);
  // JSON that breaks off in the middle. It keeps the first check from sending anything, so both
  // answers expected at the end must come from the round with the right handle.
  watch.answers.reply = '{"reply": "Good point, it to';
  await watch.check();
  const start = Date.now();
  const statuses: string[] = [];
  // Round 0 uses the wrong handle at 20 minutes after the start, round 1 the right one at 40
  // minutes. Both times count from the saved start, because Date.now itself is replaced in the
  // loop.
  for (const [round, twitterHandle] of ['adaa', 'ada'].entries()) {
    watch.change({ twitterHandle });
    watch.answers.reply = '{"kind": "none", "reply": "It took a year.", "reason": ""}';
    vi.spyOn(Date, 'now').mockReturnValue(start + (round + 1) * 20 * 60_000);
    await watch.check();
    // Pushing the status of every stored post means that the comparison below also proves that
    // there is one post in each round, and that the correction revives it instead of adding
    // another.
    statuses.push(...watch.posts().map(({ status }) => status));
  }
  expect(statuses).toEqual(['stopped', 'active']);
  expect(answered()).toHaveLength(2);
});

// A failed answer must not count as given. The reply stays open, the user is told why, and the
// check 16 minutes later asks the model again and sends both answers.
test('an unusable answer of the model is written again at the next check', async () => {
  const { site, answered } = begin('x');
  const watch = watchPosts(site);
  const { reply } = watch.answers;
  watch.answers.reply = '{"reply": "Good point, it to';
  await watch.check();
  expect(answered()).toEqual([]);
  expect(watch.lines()).toContain(
    "Left @otto's reply for later. The model writes nothing that can be sent. Check which model this agent uses.",
  );
  watch.answers.reply = reply;
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 16 * 60_000);
  await watch.check();
  expect(answered()).toHaveLength(2);
});

// The number of prompts shows when the agent gives up. Each entry in asked is the total after one
// hourly check: it still grows from the third to the fourth check, and no longer from the fifth to
// the sixth.
test('a reply for which the model writes nothing usable for hours does not block the others', async () => {
  // Cutting before otto leaves ada's post and pia's reply, so each prompt that is counted is about
  // pia.
  const { site } = begin('x', POST.slice(0, POST.indexOf('  - otto')));
  const watch = watchPosts(site);
  watch.answers.reply = '{"reply": "Good point, it to';
  const asked: number[] = [];
  for (let hour = 0; hour < 6; hour++) {
    await watch.check();
    asked.push(watch.prompts.length);
    await setTimeout(60 * 60_000);
  }
  expect(asked[3]).toBeGreaterThan(asked[2]);
  expect(asked[5]).toBe(asked[4]);
});

// Two prompts for two people show that the second agent does not even have an answer written.
// Looking at the feed alone would miss model calls whose result is thrown away.
test('two agents that watch the same posts give each person only one answer', async () => {
  const { site, answered } = begin('threads');
  const watch = watchPosts(site);
  watch.double();
  await watch.check();
  expect(answered().map(({ to }) => to)).toEqual(['otto', 'pia']);
  expect(watch.prompts).toHaveLength(2);
});

// After a normal first check, 40 empty compliments bury 14 complaints while the day has no room
// left. Showing a complaint to the user must depend neither on that room nor on whether its author
// was answered before.
test.each(['x', 'threads'] as const)(
  'on %s a complaint among many replies is shown to the user, whoever wrote it and however full the day is',
  async (name) => {
    const { site, feed, by } = begin(name);
    const watch = watchPosts(site);
    await watch.check();
    const post = by('ada').id;
    // The iterator from keys also visits the holes of an array that was made only with a length,
    // so this runs for 0 to 39.
    for (const place of Array(40).keys())
      feed.post(`fan${place}`, `Nice one, number ${place}, nice one.`, post);
    const complaint = 'Ihr habt zweimal abgebucht, ich will mein Geld zurück.';
    for (const author of [
      'otto',
      ...Array(12)
        .keys()
        .map((place) => `kai${place}`),
    ]) {
      feed.post(author, complaint, post);
    }
    // This second complaint from otto sits below the answer he got in the first check. Without
    // that answer there is no first element, and the line would throw.
    feed.post('otto', complaint, feed.answers(by('otto'))[0].id);
    feed.post('lea', 'And what if they never answer?', post);
    watch.user.left = 0;
    await setTimeout(20 * 60_000);
    await watch.check();
    // Filtering by the text leaves out rude and sam, who are still waiting since the first check.
    const waiting = watch.posts()[0].needsYou.filter(({ text }) => text === complaint);
    expect(waiting.map(({ author }) => author).filter((author) => author === 'otto')).toHaveLength(2);
    // Thirteen authors below the post, otto and kai0 to kai11, and otto's second complaint below
    // his answer make 14.
    expect(waiting).toHaveLength(14);
    // An ordinary question does need room, so lea gets nothing while the day is full. The answer
    // must follow in the next check, once the limit is lifted.
    expect(feed.answers(feed.by('lea')[0])).toEqual([]);
    watch.user.left = undefined;
    watch.answers.reply = '{"kind": "question", "reply": "Then I call them, on a Tuesday.", "reason": ""}';
    await setTimeout(20 * 60_000);
    await watch.check();
    expect(feed.answers(feed.by('lea')[0])).toHaveLength(1);
    // Her post, her own comment to mila, and the answers to otto, pia and lea make five. Any
    // further text would mean that a complaint or a compliment was answered.
    expect(feed.by('ada')).toHaveLength(5);
  },
);

// One answer for each person is a rule for one post, not for the account. Both of pia's questions
// are answered because they stand below different posts.
test('whoever asks below two posts gets an answer below each', async () => {
  const { site, answered } = begin(
    'x',
    `
- ada, 5h ago: Freelancers lose more money to politeness than to bad clients.
  - pia, 4h ago: What do you write when the second reminder stays without an answer?
- ada, 3h ago: A reminder is not rude.
  - pia, 2h ago: Then why does it still feel rude to me after all these years?
`,
  );
  await watchPosts(site).check();
  expect(answered().map(({ to }) => to)).toEqual(['pia', 'pia']);
});

// Five people have written back to an answer that the user gave by hand. They are no business of
// the automatic answers, and they must not use up the attention that otto needs, who wrote last.
test('people who write back to the user do not keep the others from an answer', async () => {
  // Each piece starts with a line break, so joining them without a separator puts them correctly
  // below the line of the post.
  const talks = [1, 2, 3, 4, 5].map(
    (number) => `
  - fan${number}, 4h ago: I had exactly this with client number ${number}, it was awful.
    - ada, 3h ago: That sounds familiar.
      - fan${number}, 2h ago: And would you work for client number ${number} again, after all that?`,
  );
  const { site, answered } = begin(
    'threads',
    `
- ada, 5h ago: Freelancers lose more money to politeness than to bad clients.${talks.join('')}
  - otto, 1h ago: What do you write then?
`,
  );
  const watch = watchPosts(site);
  await watch.check();
  await setTimeout(20 * 60_000);
  await watch.check();
  expect(answered().map(({ to }) => to)).toEqual(['otto']);
});

// The user's answer comes after 30 other replies below otto's, so it is easily missed if only the
// first few are read. Missing it would put a second answer from the same account there.
test('the agent does not answer where the user has, even among many answers', async () => {
  const { site, feed, by, answered } = begin('x');
  for (const place of Array(30).keys()) feed.post(`p${place}`, `Place ${place}, hello.`, by('otto').id);
  feed.post('ada', 'By hand.', by('otto').id);
  await watchPosts(site).check();
  // The text by hand appears in this list because it was not part of the opening conversation.
  // What counts is that otto has no second entry, while pia still gets her answer.
  expect(answered()).toEqual([
    { text: 'By hand.', to: 'otto' },
    { text: ANSWER, to: 'pia' },
  ]);
});

// The site takes the text and loses it, so the agent cannot know whether it arrived. Writing again
// could give the person two answers. The reply is therefore marked as unconfirmed, and even 45
// minutes later no new prompt may be made.
test('an unconfirmed answer is not written again', async () => {
  const { site, feed, answered } = begin('threads');
  const watch = watchPosts(site);
  feed.trouble = { loses: 'post' };
  await watch.check();
  const asked = watch.prompts.length;
  feed.trouble = {};
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 45 * 60_000);
  await watch.check();
  expect([watch.prompts.length, answered()]).toEqual([asked, []]);
  expect(Object.values(watch.posts()[0].seenReplyIds).map(({ d }) => d)).toContain('unconfirmed');
});

// In review mode the answers become drafts, and each is checked again when the user publishes it.
// The drafts are used by their position: 0 is for otto, 1 for sam and 2 for pia.
test('an agent in review mode stores its answers for the user, who can change the mode', async () => {
  const { site, by, answered, feed } = begin('threads');
  const watch = watchPosts(site, { approvalMode: 'manual' });
  await watch.check();
  expect(answered()).toEqual([]);
  // Review mode also writes a draft for sam, whom the automatic mode leaves to the user without
  // one. The flag tells the user why this draft needs a closer look.
  expect(watch.kept.map(({ context }) => [context.author, context.reviewFlag])).toEqual([
    ['otto', undefined],
    ['sam', 'asks_for_commitment'],
    ['pia', undefined],
  ]);
  const publish = (index: number) => watch.publish(watch.kept[index]);
  await watch.rewrite(watch.kept[0]);
  expect(watch.prompts.at(-1)).toContain(by('ada').text);

  // Ending the watch on the post must not make its drafts useless: the next line still publishes
  // the one for sam.
  expect(await watch.ask('stop-owned-post', { agentId: 'a', postId: by('ada').id })).toEqual({ ok: true });
  expect(await publish(1)).toMatchObject({ ok: true });
  // Now the user has answered otto personally, after the draft was written. Publishing has to look
  // at the site again, or he would get two answers.
  feed.post('ada', 'By hand.', by('otto').id);
  expect(await publish(0)).toMatchObject({
    reason: 'manual_owner_reply',
    error: 'You already replied to this person yourself.',
  });
  feed.delete(by('pia'));
  expect(await publish(2)).toMatchObject({ error: 'That reply is no longer visible on your post.' });
  // The first text is the published draft for sam, the second is the one by hand. The two refused
  // drafts have left nothing on the site.
  expect(answered().map(({ text }) => text)).toEqual([ANSWER, 'By hand.']);
});

test('an agent that is paused while it is writing stops', async () => {
  const { site } = begin('threads');
  const watch = watchPosts(site, { approvalMode: 'manual' });
  // Read before the getter is replaced. Reading the property inside the replacement would call the
  // replacement again without end.
  const { reply } = watch.answers;
  // The getter runs when the model's answer is fetched, so the pause falls into the middle of the
  // first answer. That draft is still kept, but nobody after otto gets one.
  vi.spyOn(watch.answers, 'reply', 'get').mockImplementation(() => {
    watch.change({ schedulerOn: false });
    return reply;
  });
  await watch.check();
  expect(watch.kept.map(({ context }) => context.author)).toEqual(['otto']);
});

test('people who get no draft because the queue is full get one after a later check', async () => {
  const { site } = begin('threads');
  const watch = watchPosts(site, { approvalMode: 'manual', reviewDraftCap: 1 });
  const { reply } = watch.answers;
  // The queue is filled only while an answer is being written. A look at the queue before writing
  // still finds room, so the lack of it has to be noticed again when the draft is stored.
  const writing = vi.spyOn(watch.answers, 'reply', 'get').mockImplementation(() => {
    watch.store.savePendingBacklog({ a: [{ id: '1' } as PendingDraft] });
    return reply;
  });
  await watch.check();
  expect(watch.kept).toEqual([]);
  // The missing room is temporary, so otto and pia are not handed to the user. They stay open, and
  // a later check with an empty queue writes for them.
  expect(waitingIn(watch)).toEqual(['rude', 'sam']);
  writing.mockRestore();
  watch.store.savePendingBacklog({});
  await setTimeout(20 * 60_000);
  await watch.check();
  expect(watch.kept.map(({ context }) => context.author)).toContain('otto');
});

test('an answer that promises something waits for the user, even without review mode', async () => {
  const { site, answered } = begin('threads');
  const watch = watchPosts(site);
  // The text claims a price and a duration that nobody has agreed to. Such an answer becomes a
  // draft marked as not automatic, whatever the mode of the agent.
  watch.answers.reply = '{"kind": "none", "reply": "Confirmed: free, for life.", "reason": ""}';
  await watch.check();
  expect(answered()).toEqual([]);
  expect(watch.kept).toMatchObject(
    ['otto', 'pia'].map((author) => ({
      context: { author, automatic: false, unreadBecause: 'promises something' },
    })),
  );
});

test('if there is no room for such a draft, the reply is left to the user', async () => {
  const { site } = begin('threads');
  const watch = watchPosts(site, { reviewDraftCap: 1 });
  // Here the queue is full before the check starts and the agent is not in review mode. Unlike the
  // previous case with a full queue, otto and pia go to the user at once, because their answer may
  // neither be sent nor stored.
  watch.store.savePendingBacklog({ a: [{ id: '1' } as PendingDraft] });
  watch.answers.reply = '{"kind": "none", "reply": "Confirmed: free, for life.", "reason": ""}';
  await watch.check();
  expect(waitingIn(watch)).toEqual(['otto', 'pia', 'rude', 'sam']);
});

test('an answer that the site refuses is tried three times, and then left to the user', async () => {
  const { site, feed } = begin('x', POST.slice(0, POST.indexOf('  - otto')));
  const watch = watchPosts(site);
  // The reply button has no effect, so each attempt ends with the same error.
  feed.trouble = { deafReply: true };
  // Iterating over the empty array still gives five rounds. Three prompts after five checks show
  // that the attempts are limited, and that the last two rounds leave pia alone.
  for (const _round of Array(5)) {
    await watch.check();
    await setTimeout(20 * 60_000);
  }
  expect(watch.prompts).toHaveLength(3);
  expect(watch.lines()).toContain(
    "Left @pia's reply unanswered: Reply composer did not open for the selected Twitter post",
  );
  expect(waitingIn(watch)).toEqual(['pia']);
});

test('while the account rests, its posts are not checked either', async () => {
  const { site, feed, answered } = begin('x');
  const watch = watchPosts(site);
  // Counts page loads from here on. Over the next three checks only the middle one may load a
  // page: the first is stopped by the rest that is set by hand, the third by the rest that the
  // refusal of the site has caused.
  const loads = vi.spyOn(site.page, 'goto');
  watch.change({ rateLimitedUntil: Date.now() + 60 * 60_000 });
  await watch.check();
  expect(watch.lines()).toEqual(['Not checking replies on your posts: the site asked this agent to rest.']);
  watch.change({ rateLimitedUntil: null });
  feed.trouble = { tooManyRequests: true };
  await watch.check();
  feed.trouble = {};
  await watch.check();
  // The whole account pauses for half an hour.
  expect(loads).toHaveBeenCalledTimes(1);
  await setTimeout(31 * 60_000);
  await watch.check();
  expect(answered()).toHaveLength(2);
});

test.each(['x', 'threads'] as const)(
  'on %s the model leaves replies to the user that need them personally',
  async (name) => {
    const { site, answered } = begin(name);
    const watch = watchPosts(site);
    // The rules alone would let otto and pia have an answer. The model's judgement can still move
    // them to the user, but this test shows it only in that direction.
    watch.answers.reply = '{"kind": "complaint", "reply": ""}';
    await watch.check();
    expect(answered()).toEqual([]);
    expect(waitingIn(watch)).toEqual(['otto', 'pia', 'rude', 'sam']);
  },
);

test("the user's latest settings apply to an automatic answer until it is sent", async () => {
  const { site, answered } = begin('x');
  const watch = watchPosts(site);
  // The change of mode comes in just before the automatic answer goes out. The settings from the
  // start of the check would still allow it, so they have to be read again at that point.
  watch.user.before = () => watch.change({ approvalMode: 'manual' });
  await watch.check();
  expect(answered()).toEqual([]);
  expect(watch.lines()).toContain(
    'Did not send the automatic reply to @pia: reply monitoring stopped (not_automatic).',
  );
  // The person is noted as being answered before the text is sent. When sending is called off,
  // both notes must be removed again, or pia would never get an answer.
  const [{ seenReplyIds, answeredAuthors }] = watch.posts();
  expect(Object.values(seenReplyIds).map(({ d }) => d)).not.toContain('publishing');
  expect(answeredAuthors).toEqual({});
});

test('a person whose answer was interrupted by the end of the application gets one later', async () => {
  const { site, answered } = begin(
    'threads',
    `
- ada, 5h ago: Freelancers lose more money to politeness than to bad clients.
  - pia, 4h ago: I am not sure that is true, my bad clients were very expensive.
`,
  );
  const watch = watchPosts(site);
  // Simulates the end of the application in the middle of sending, so the cleanup of the previous
  // test does not happen and pia stays noted as answered, with a time.
  watch.user.quits = true;
  await watch.check();
  expect(watch.posts()[0]).toMatchObject({ answeredAuthors: { pia: expect.any(Number) } });
  watch.user.quits = false;
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 45 * 60_000);
  // The leftover note must not block her for good. After 45 minutes the agent finds that no answer
  // arrived, and sends exactly one.
  await watch.check();
  expect(answered()).toEqual([{ text: ANSWER, to: 'pia' }]);
});

test('an agent that is off, paused or without an account watches nothing, and says so once', async () => {
  const { site } = begin('x');
  const watch = watchPosts(site);
  await watch.check();
  watch.change({ schedulerOn: false });
  await watch.check();
  await watch.check();
  const paused = 'Not checking replies on your posts: this agent is paused.';
  // Two checks run while the agent is paused, but the line may appear once, so that the log does
  // not fill up with each round.
  expect(watch.lines().filter((line) => line === paused)).toHaveLength(1);
  watch.change({ watchOwnPostReplies: false });
  await watch.check();
  expect(watch.lines()).toContain(
    'Stopped watching 1 post for replies: replies on your posts were turned off.',
  );
  // The agent is still paused here, yet the problem reported is the setting that was turned off.
  // The number of answers outlives the end of the watch.
  expect(await watch.ask('get-owned-post-nurture-status', { agentId: 'a' })).toMatchObject({
    ok: true,
    watching: false,
    problem: 'disabled',
    posts: [],
    active: 0,
    nextCheckAt: null,
    answered: 2,
    lastStopReason: 'replies on your posts were turned off',
  });
  watch.change({ watchOwnPostReplies: true, schedulerOn: true });
  await watch.check();
  // Turning it on again revives the same post with its old count, and the reason for stopping is
  // cleared.
  expect(watch.posts()).toMatchObject([{ status: 'active', stopReason: null, counts: { answered: 2 } }]);
});

test.each(['x', 'threads'] as const)(
  'on %s nothing is written while another account is logged in, and the user is told once',
  async (name) => {
    const { site, answered } = begin(name);
    await site.logIn('bob');
    const watch = watchPosts(site);
    await watch.check();
    await watch.check();
    // The account is compared before the model is asked, so the wrong login costs no prompts. Two
    // checks give one line in the log.
    expect(watch.prompts).toEqual([]);
    expect(watch.lines().filter((line) => line.includes('is logged in as "bob"'))).toHaveLength(1);
    // Without a name this logs the usual account in again. The rest of the test needs that, and so
    // do later tests, because begin does not touch the login.
    await site.logIn();
    await watch.check();
    expect(answered()).toHaveLength(2);
  },
);

test('the user marks a reply as done', async () => {
  const { site, by } = begin('threads');
  const watch = watchPosts(site);
  await watch.check();
  const done = { agentId: 'a', replyId: by('sam').id };
  expect(await watch.ask('dismiss-owned-post-needs-you', done)).toEqual({ ok: true });
  // The second attempt finds nothing to remove and says so, instead of reporting success again.
  expect(await watch.ask('dismiss-owned-post-needs-you', done)).toEqual({ ok: false });
  expect(waitingIn(watch)).toEqual(['rude']);
  expect(await watch.ask('stop-owned-post', { agentId: 'a', postId: 'x' })).toMatchObject({
    error: 'That post is not being watched.',
  });
});

test('an unreadable page changes nothing; a post that is missing twice is no longer watched', async () => {
  const { site, feed, by } = begin('threads');
  const watch = watchPosts(site);
  feed.trouble = { notice: 'Try again later' };
  await watch.check();
  expect(watch.posts()).toEqual([]);
  // A notice on the profile means that the list of posts is unknown, not empty. Nothing is stored,
  // and the check after the trouble is gone finds the post as usual.
  expect(watch.lines()).toContain(
    'Could not read your Threads profile to find your recent posts (rate_limited).',
  );
  feed.trouble = {};
  await watch.check();
  feed.delete(by('ada'));
  // Taken before the loop, because Date.now gives a fixed value once it is replaced. The two looks
  // happen 20 and 40 minutes later, and the second miss ends the watch.
  const now = Date.now();
  for (const round of [1, 2]) {
    vi.spyOn(Date, 'now').mockReturnValue(now + round * 20 * 60_000);
    await watch.check();
  }
  expect(watch.posts()).toMatchObject([{ status: 'stopped', stopReason: 'post_unavailable' }]);
  expect(watch.lines()).toContain('Stopped monitoring a post: the post is deleted or unavailable.');
});

test('the last look at a post waits for the network', async () => {
  const { site, feed, by } = begin('x', '- ada, 5h ago: Freelancers lose more money to politeness.');
  const watch = watchPosts(site);
  await watch.check();
  // The post is now past the age at which it stops being watched, and one last look is due. The
  // hostile reply comes in before that look.
  await setTimeout(72 * 60 * 60_000);
  feed.post('rude', 'You are an idiot and your advice is worth nothing.', by('ada').id);
  for (const isOnline of [false, true]) {
    vi.mocked(watch.host.hasNetwork).mockResolvedValue(isOnline);
    // The host's report and the browser have to agree, so both are switched. If the failed round
    // without a network counted as the last look, rude would be lost. The second round also leaves
    // the shared page online.
    await site.page.setOfflineMode(!isOnline);
    await watch.check();
  }
  expect(waitingIn(watch)).toEqual(['rude']);
});

test('posts are not given up while the site shows nothing at all, whatever it says about that', async () => {
  const { site, feed } = begin('x');
  const watch = watchPosts(site);
  await watch.check();
  site.speak('eo');
  // Takes all posts out of the feed without replacing the array, and keeps them for later. An
  // empty site is no proof that a single post was deleted, even if its message is in a language
  // the agent cannot read.
  const hidden = feed.posts.splice(0);
  const now = Date.now();
  for (const round of [1, 2]) {
    vi.spyOn(Date, 'now').mockReturnValue(now + round * 20 * 60_000);
    await watch.check();
  }
  site.speak('');
  feed.posts.push(...hidden);
  expect(watch.posts()).toMatchObject([{ status: 'active' }]);
});

// In each case the post cannot be found, but for a reason that lies with the site. Two such rounds
// are as many as would end the watch of a post that is really gone. The third entry is optional,
// and its default leaves the language alone.
test.each([
  ['the site wants a login first', { isClosed: true }],
  ['the site has trouble of its own', { notice: 'Something went wrong. Try reloading.' }],
  ['the site has trouble, and says so in another language', { losesPosts: true }, 'eo'],
])('a post is not taken for deleted while %s', async (_, trouble, language = '') => {
  const { site, feed } = begin('x');
  const watch = watchPosts(site);
  await watch.check();
  sites.x.x.logOut();
  feed.trouble = trouble;
  site.speak(language);
  // Switched off only for the case with another language, so that the browser asks the site again
  // instead of showing a page that it stored earlier.
  await site.page.setCacheEnabled(!language);
  const now = Date.now();
  for (const round of [1, 2]) {
    vi.spyOn(Date, 'now').mockReturnValue(now + round * 20 * 60_000);
    feed.posts.length = 0;
    await watch.check();
  }
  expect(watch.posts()).toMatchObject([{ status: 'active' }]);
  // Language, cache and login belong to the shared site, so all of them are restored for the tests
  // that follow.
  site.speak('');
  await site.page.setCacheEnabled(true);
  await site.logIn();
});

test('texts of people are not taken for notices of the site; when replies are limited, the checks end', async () => {
  const { site, by, feed } = begin(
    'x',
    `
- ada, 5h ago: Only nice people who pay in time can reply here, says the rate limit exceeded by me.
  - people, 4h ago: So only kind accounts can reply? This post is unavailable to rude ones.
`,
  );
  const watch = watchPosts(site);
  await watch.check();
  expect(watch.posts()).toMatchObject([{ status: 'active', counts: { answered: 1 } }]);
  // From now on the site limits who can reply to the post. The stop is expected one round late,
  // since the first round still finds a new reply from otto.
  by('ada').marks.push('limited');
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 16 * 60_000);
  // If others can still reply there, replies are not turned off for everybody.
  feed.post('otto', 'You are wrong about this, and you know it.', feed.by('ada').at(-1)?.id);
  await watch.check();
  expect(watch.posts()).toMatchObject([{ status: 'active' }]);
  // Both times count from the saved start, so this is 16 minutes after the previous round. No new
  // reply has come in by then, and the limit now ends the watch.
  vi.spyOn(Date, 'now').mockReturnValue(now + 32 * 60_000);
  await watch.check();
  expect(watch.posts()).toMatchObject([{ status: 'stopped', stopReason: 'replies_disabled' }]);
});
