/*
 * Drives the main page in a real browser through Puppeteer and checks what a user would see. A
 * test opens the page, sends `init` with its agents, and then plays both sides: `main.send`
 * delivers events to the page, while `main.answers` holds the replies to calls the page makes.
 * Answers can be exchanged between two clicks, which is how a failure followed by a success is
 * tested. `main.called` and `main.count` show what the page asked for. The variable `main` is
 * shared by the helpers, so `open` must run before any of them.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import type { LearnedRule, LiveAgent } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { launchPages, type OpenOptions, type OpenPage } from './harness.ts';

/**
 * The browser is started once for all tests here; only the page is new for each test.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
/**
 * Clock, stored values and answers are handed over as the page is opened. The agents follow in a
 * separate event, so the page already has them when it first draws a card.
 */
async function open(agents: LiveAgent[], options: OpenOptions = {}) {
  main = await pages.open('main', options);
  await main.send('init', initial(agents));
}
// Closing the page keeps timers, stored filters and recorded calls from reaching the next test.
afterEach(() => main.close());

const card = (id: string) => `#agent-card-${id}`;
/**
 * Gives the ids in document order and leaves out hidden elements, so one assertion covers both
 * which cards are visible and how they are sorted.
 */
const shown = (selector: string) =>
  main.page.$$eval(selector, (all) => all.filter((one) => one.checkVisibility()).map(({ id }) => id));
/**
 * The menu has to be opened first, since its items are looked up in the open menu. `::-p-text`
 * matches part of a text, so `item` must not also occur in an earlier entry.
 */
const choose = async (id: string, item: string) => {
  await main.click(`#overflow-menu-${id} button`);
  await main.click(`.menu [role=menuitem]::-p-text(${item})`);
};
const answer = (button: string) => main.click(`.question button::-p-text(${button})`);

const maya = agent('maya', { personaName: 'Maya', redditUsername: 'maya_builds' });
const scout = agent('scout', { personaName: 'Scout', platform: 'twitter-reply', approvalMode: 'manual' });
/**
 * The draft and the outreach profile are the two kinds that do not count as finished agents. A
 * draft still gets a card in its own section, a profile gets none.
 */
const half = agent('half', { personaName: '', platform: 'facebook', isDraft: true });
const profile = agent('mail', { platform: 'email-outreach', isOutreachProfile: true });

describe('a card', () => {
  test("compares today's count with the agent's limit", async () => {
    // The platform doubles as the id, which is enough because each occurs once. `as never` admits
    // states that carry only the counters a case needs.
    const today = (platform: string, counts: object, limits: object = {}) =>
      agent(platform, { platform, ...limits, state: { date: '2026-03-05', log: [], ...counts } } as never);
    // The date is built in local time, and month 2 is March. The page formats it in local time
    // too, so the expected texts hold in any time zone.
    const at = (day: number) => ({ lastActionAt: new Date(2026, 2, day, 9, 30, 5).toISOString() });
    const agents = [
      today('reddit-post', { redditPostCount: 2 }, { postLimitPerDay: 5 }),
      today('reddit-reply', { redditReplyCount: 7, ...at(5) }, { commentLimitPerDay: 5 }),
      today('twitter-reply', { twitterReplyCount: 10, ...at(4) }),
      today('twitter', { tweetCount: 30, twitterReplyCount: 5 }),
      today('twitter-dm', {}, { dailyProspectGoal: 40 }),
    ];
    // The clock stands on the same day as the agents' state. Otherwise the counters would belong
    // to another day.
    await open(agents, { clock: new Date(2026, 2, 5, 12).getTime() });
    // A missing element yields undefined, which arrives from the browser as null inside an array.
    // Null below therefore means that there is no bar or no note.
    const cards = await main.page.$$eval('.agent-card', (all) =>
      all.map((one) => [
        one.querySelector('.today > p')?.textContent?.replace(/\s+/g, ' ').trim(),
        one.querySelector('progress')?.value,
        one.querySelector('.limit-note')?.textContent,
      ]),
    );
    const reached = 'Daily limit reached · resets tomorrow';
    // Cards are sorted by platform, not in the order given. The bar stops at 100 for 7 of 5, and
    // 10 of 30 is rounded to 33. Limits set too high are lowered: 5 posts become 2, and 40
    // messages become 25. An agent that both posts and replies shows two counts and no bar.
    expect(cards).toEqual([
      ['7 / 5 replies Last action 9:30:05 AM', 100, reached],
      ['10 / 30 replies Last action Mar 4, 2026', 33, null],
      ['30+5 / 6+30 posts+replies Last action —', null, null],
      ['2 / 2 posts Last action —', 100, reached],
      ['0 / 25 DMs sent Last action —', 0, null],
    ]);
  });

  test('says why the last run did nothing, until one does something', async () => {
    const idle = agent('idle', { schedulerOn: true, idleReason: '10 drafts wait for review.' });
    await open([idle]);
    // Undefined means that the note is absent, which is different from an empty note.
    const note = () =>
      main.page.$eval(`${card('idle')} .today`, (today) => today.querySelector('.count-note')?.textContent);
    expect(await note()).toBe('Last run: 10 drafts wait for review.');
    const tell = (status: object) => main.send('agent-status', { agentId: 'idle', ...status });
    await tell({ running: true });
    expect(await note()).toBeUndefined();
    await tell({ running: false, idleReason: 'Nothing new.' });
    expect(await note()).toBe('Last run: Nothing new.');
    await tell({ running: true });
    // This run ends without a reason, so it did something. The note of the earlier run must not
    // come back.
    await tell({ running: false });
    expect(await note()).toBeUndefined();
  });

  test('shows who the agent is, with names as plain text', async () => {
    // Tags, quotes and an ampersand would each show up differently if the name were inserted as
    // markup or escaped twice.
    const name = `"<b>Ada's</b>" & co`;
    const fields = { personaName: name, linkedinHandle: '@<i>ada', webResearchEnabled: true } as const;
    await open([agent('a', { ...fields, platform: 'linkedin-post' }), maya, half, profile]);
    // The badge is part of the heading's text, which is why 'Research' follows the name without a
    // space.
    await main.reads(`${card('a')} h3`, `${name}Research`);
    expect(await main.page.$eval(`${card('a')} h3 bdi`, (it) => (it as HTMLElement).dataset.tip)).toBe(name);
    // The handle already starts with '@', and the card does not add a second one.
    await main.reads(`${card('a')} .meta`, 'LinkedIn Post · @<i>ada · auto-posts');
    await main.reads(`${card('maya')} .meta`, 'Reddit Reply · u/maya_builds · auto-posts');
    await main.reads(`#drafts-grid ${card('half')} h3`, 'Unnamed AgentDraft');
    // Four agents were sent, but the outreach profile has no card.
    expect(await main.texts('.agent-card h3')).toHaveLength(3);
    await main.click(`${card('half')} button::-p-text(Finish setup)`);
    expect(await main.called('openOnboarding')).toEqual(['half']);
  });

  test("shows the agent's state in one word, like the sidebar", async () => {
    const now = 1_000_000;
    await open([maya], { clock: now });
    const tell = (status: object) => main.send('agent-status', { agentId: 'maya', ...status });
    const told = (status: 'running' | 'idle' | 'needs-login') =>
      main.send('status', { agentId: 'maya', status });
    // Checks the card's word and outlook together with the two dots, one on the card and one in
    // the sidebar, so the two places cannot drift apart unnoticed.
    const reads = async (word: string, outlook: string | RegExp) => {
      await main.reads('#auto-state-maya', word);
      await main.reads(`${card('maya')} .outlook`, outlook);
      const dots = '#status-dot-maya, .agent-row .dot';
      expect(await main.page.$$eval(dots, (all) => all.map((one) => one.ariaLabel))).toEqual([word, word]);
    };
    await reads('Off', 'Every 4 hours once started');
    // That is 1 h 1 min and 5.9 s ahead. Times are rounded down, so the card says '1 h 1 min', and
    // after 3,660 s have passed it says '5 s'.
    await tell({ schedulerOn: true, nextRunAt: now + 3_665_900 });
    await reads('Scheduled', 'Every 4 hours · next run in 1 h 1 min');
    await main.pass(3_660_000);
    await reads('Scheduled', 'Every 4 hours · next run in 5 s');

    await tell({ queued: true, waitingForUser: true });
    await reads('Waiting', "Runs when you're done with the browser");
    // The user is done, but the agent is still queued. The word stays 'Waiting' and only the
    // explanation changes.
    await main.send('user-browser-session', { active: false, waiting: 0 });
    await reads('Waiting', 'Runs as soon as the browser is free');
    await tell({ queued: false });
    await tell({ running: true });
    await told('running');
    await reads('Working…', /^Every 4 hours/);
    await tell({ running: false });
    await told('idle');

    // The clock was moved by 3,660 s above, so the pause has to be counted from there to leave 59
    // s.
    const until = now + 3_660_000 + 59_000;
    await main.send('rate-limited', { agentId: 'maya', until, newFreqHrs: 0, restoresToFreqHrs: 0 });
    await reads('Resting', 'Reddit asked for a pause · 59 s left');
    await main.send('rate-limit-cleared', { agentId: 'maya', restoredFreqHrs: 4 });
    await tell({ schedulerOn: false });
    // Switching the schedule off brings back the first outlook, although a next run had been
    // announced before.
    await reads('Off', 'Every 4 hours once started');
  });

  test('shows a missing login until the user has logged in', async () => {
    // All agents on a site share its login, but an agent that is off does not need one.
    const agents = [maya, agent('leo', { schedulerOn: true }), agent('off')];
    await open(agents, { answers: { getAgents: agents } });
    await main.send('agent-status', { agentId: 'maya', running: true });
    await main.send('status', { agentId: 'maya', status: 'needs-login' });
    await main.reads('#auto-state-maya', 'Needs you');
    await main.reads('.banner p', 'You are logged out of Reddit.');
    // The agent is already waiting on the login page.
    await main.click('.banner button');
    expect(await shown('#tab-browser')).toEqual(['tab-browser']);
    // No login call is made while the run itself is holding the login page open; showing the
    // browser tab is enough.
    expect(main.count('openBrowserForRedditLogin')).toBe(0);

    await main.send('status', { agentId: 'maya', status: 'idle' });
    await main.send('agent-status', { agentId: 'maya', running: false });
    // The end of the run does not settle the missing login, so the marks stay until a login
    // succeeds.
    expect(await main.texts('.needs-you')).toEqual(['Needs you', 'Needs you']);
    // The earlier click led to the browser tab, so the test has to return before it can use the
    // banner again.
    await main.click('nav button::-p-text(Agents)');
    // With no run waiting on the login page any more, the same button now has to ask for one.
    main.answers.openBrowserForRedditLogin = { ok: false, error: 'Nobody logged in.' };
    await main.click('.banner button');
    await main.reads('.toast', 'Nobody logged in.');
    // Users who have left the login page can open it again. The result of the first attempt is then ignored.
    const first = Promise.withResolvers<{ ok: false; error: string }>();
    main.answers.openBrowserForRedditLogin = () => first.promise;
    await main.click('.banner button');
    // The number is the total of calls so far, and the failed attempt above was the first.
    await main.called('openBrowserForRedditLogin', 2);
    const second = Promise.withResolvers<{ ok: true; error: null }>();
    main.answers.openBrowserForRedditLogin = () => second.promise;
    // `:enabled` waits until the button can be used again, which must happen although the first
    // attempt is still open.
    await main.click('.banner button:enabled');
    await main.called('openBrowserForRedditLogin', 3);
    first.resolve({ ok: false, error: 'Superseded.' });
    second.resolve({ ok: true, error: null });
    await main.page.waitForFunction(() => !document.querySelector('.banner, .needs-you'));
    // Checked only after the banner has gone. By then both results have arrived, so a message from
    // the older attempt would already be there.
    expect(await main.texts('.toast')).not.toContain('Superseded.');
  });

  test('leads to where the user ends what keeps the agent from its work', async () => {
    const gpt = { aiProvider: 'openai', openaiModel: 'gpt-9', apiKey: 'sk-1' } as const;
    const terms = { idleReason: 'Reddit wants new terms accepted.', wayOut: 'site' } as const;
    const eva = { name: 'Eva', id: '7' };
    // Each agent is held up in another way, and the banner's button depends on it: open the site,
    // change the model, confirm an account, or look at one particular page.
    const agents = [
      agent('maya', terms),
      agent('leo', { ...gpt, idleReason: 'GPT-9 is gone.', wayOut: 'model' }),
      agent('eva', { idleReason: 'Facebook is logged in as "Eva".', wayOut: { writeAs: eva } }),
      agent('ida', { idleReason: 'Reddit did not take it.', lookAt: 'https://www.reddit.com/r/a/' }),
    ];
    await open(agents, { answers: { getAgents: agents, testOpenAI: { ok: true, joke: 'Ha.' } } });
    await main.reads('#auto-state-maya', 'Needs you');
    expect(await main.texts('.banner p')).toEqual([
      'Reddit wants new terms accepted.',
      'GPT-9 is gone.',
      'Facebook is logged in as "Eva".',
      'Reddit did not take it.',
    ]);
    main.answers.confirmAccount = { ok: true };
    await main.click('.banner button::-p-text(Write as Eva)');
    // The whole account is sent back, not only the name on the button, because a name alone may
    // not be unique.
    expect(await main.called('confirmAccount')).toEqual([{ agentId: 'eva', account: eva }]);
    await main.click('.banner button::-p-text(Open Reddit)');
    // 'site' carries no address, so the page opens the start page of the agent's platform.
    // `lookAt` below is opened exactly as given.
    expect(await main.called('openInAppBrowser')).toEqual([{ url: 'https://www.reddit.com/' }]);
    await main.click('nav button::-p-text(Agents)');
    await main.click('.banner button::-p-text(Look there)');
    expect((await main.called('openInAppBrowser', 2))[1]).toEqual({ url: 'https://www.reddit.com/r/a/' });
    await main.click('nav button::-p-text(Agents)');
    await main.click('.banner button::-p-text(Change model or key)');
    // The reply names two agents although only leo was edited. The toast counts the ids in the
    // reply, not the agent whose banner was used.
    main.answers.replaceAi = { ok: true, agentIds: ['leo', 'ada'] };
    await main.click('.modal button::-p-text(Save)');
    await main.reads('.toast:last-of-type', /^2 agents now use/);
    expect(await main.called('replaceAi')).toMatchObject([
      { agentId: 'leo', ai: { aiProvider: 'openai', apiKey: 'sk-1' } },
    ]);
  });

  test('is the only one that changes after an event about its agent', async () => {
    await open([maya, scout]);
    await main.page.evaluate(() => {
      // Collects the places that change. The set is put on `window` because a later `evaluate`
      // call has to read it and cannot see this function's variables.
      const touched = new Set<string | undefined>();
      Object.assign(window, { touched });
      new MutationObserver((changes) => {
        for (const { target } of changes) {
          // A change of text reports the text node itself, which has no `closest`, so the search
          // starts from its parent element.
          const element = target instanceof Element ? target : target.parentElement;
          // Changes outside the known regions are recorded under their region's id or, failing
          // that, their tag name. An unexpected redraw therefore appears in the result instead of
          // being lost.
          touched.add(element?.closest('.agent-card, .sidebar, .tab-header')?.id || element?.tagName);
        }
      }).observe(document.getElementById('tab-dashboard') as HTMLElement, {
        subtree: true,
        childList: true,
        attributes: true,
        characterData: true,
      });
    });
    await main.send('agent-status', { agentId: 'maya', running: true });
    // Waits until the event has been drawn. Reading the set earlier could miss changes and let the
    // test pass too soon.
    await main.reads('.agent-card [role=status]', 'Working… Maya');
    // A Set does not survive the way out of the browser, so it is spread into an array first.
    expect(
      await main.page.evaluate(() => [...(window as unknown as { touched: Set<string> }).touched]),
    ).toEqual(['agent-card-maya']);
  });
});

describe('the groups', () => {
  test('are limited by a filter that is remembered, while the counts include all agents', async () => {
    await open([maya, half]);
    // Maya publishes by herself and the other agent is a draft, so nothing matches this filter.
    await main.click('[role=tab]::-p-text(Human in loop)');
    await main.reads('#agents-filter-empty', 'No agents in this view.');
    await main.reload();
    // Reloading loses the agents but not the filter, so they have to be sent again.
    await main.send('init', initial([maya, half, scout]));
    // Maya is hidden by the remembered filter. The draft stays visible, because the filter does
    // not apply to drafts.
    expect(await shown('.agent-card')).toEqual(['agent-card-scout', 'agent-card-half']);
    // The counts are for all, automatic and reviewed agents. The draft is in none of them, which
    // makes it 2 = 1 + 1.
    expect(await main.texts('[role=tab] .count')).toEqual(['2', '1', '1']);
  });

  test('show an agent that was chosen in the sidebar despite the filter', async () => {
    // The filter is stored before the page loads, and a fixed clock lets the test skip the time of
    // the highlight.
    await open([maya, scout], { storage: { session: { 'tarvo-agent-view-filter': 'human' } }, clock: 0 });
    expect(await shown('.agent-card')).toEqual(['agent-card-scout']);
    await main.click('.agent-row::-p-text(Maya)');
    // Maya is shown in addition to the filtered cards; otherwise a click in the sidebar would seem
    // to do nothing.
    expect(await shown('.agent-card')).toEqual(['agent-card-maya', 'agent-card-scout']);
    expect(await shown('.agent-card-highlight')).toEqual(['agent-card-maya']);
    await main.pass(2500);
    expect(await shown('.agent-card-highlight')).toEqual([]);
  });

  test('are replaced by an invitation while there is no finished agent', async () => {
    // Neither a draft nor an outreach profile can run as an agent card, so the page treats this as
    // having no agents, yet keeps the draft in reach.
    await open([half, profile]);
    expect(await shown('#empty-agents, #agents-sections, #drafts-section')).toEqual([
      'empty-agents',
      'drafts-section',
    ]);
    await main.click('#btn-add-agent-empty');
    await main.called('addAgent');
  });
});

describe('the menu of a card', () => {
  test('switches between posting and review, and can be used with the keyboard', async () => {
    await open([maya, scout], {
      answers: {
        applyAgentPatch: { ok: false, error: 'Agent not found' },
        getAgents: [{ ...maya, approvalMode: 'manual' }, scout],
      },
    });
    await choose('maya', 'Switch to review');
    await main.reads('.question p', 'Agent not found');
    await answer('OK');
    main.answers.applyAgentPatch = { ok: true, agent: maya, warning: null };
    await choose('maya', 'Switch to review');
    await main.reads('.toast', /^Now saving drafts for review/);
    // The card moves to another grid, which would normally drop the focus. Keyboard users must
    // find it on the same card afterwards.
    await main.page.waitForSelector(`#agents-human-grid ${card('maya')}:focus`);
    expect(await main.called('applyAgentPatch')).toContainEqual({
      agentId: 'maya',
      patch: { approvalMode: 'manual' },
    });

    await choose('maya', 'Switch to auto-publish');
    await main.reads('.question p', /^Let Maya publish by itself\?/);
    await answer('Cancel');
    await choose('maya', 'Switch to auto-publish');
    await answer('Publish automatically');
    await main.reads('.toast', /^Now posting automatically/);
    const patches = await main.called('applyAgentPatch');
    // The first two patches are the refused and the accepted switch to review. Exactly one
    // follows, so cancelling the question sent nothing.
    expect(patches.slice(2)).toEqual([{ agentId: 'maya', patch: { approvalMode: 'auto' } }]);
  });

  test('does not offer this choice for agents that always need review', async () => {
    await open([agent('dm', { platform: 'twitter-dm' })]);
    await main.click('#overflow-menu-dm button');
    // The complete list is compared, so an entry for switching the mode would make this fail.
    expect(await main.texts('.menu [role=menuitem]')).toEqual([
      'Edit with AI',
      'Edit manually',
      'Learnings',
      'Duplicate',
      'Delete',
    ]);
    await main.click('.menu [role=menuitem]::-p-text(Edit manually)');
    expect(await main.called('openOnboarding')).toEqual(['dm']);
  });

  test("says so when the agent's lessons cannot be read", async () => {
    await open([maya], {
      answers: {
        getLearningMode: { ok: true, mode: 'adaptive' },
        getLearnings: { ok: false, error: 'Damaged.', agents: [] },
      },
    });
    await choose('maya', 'Learnings');
    await main.reads('#learnings-list p', 'What was learned could not be read.');
    // The button in the list tries again, and the same empty list now counts as a real result.
    main.answers.getLearnings = { ok: true, agents: [] };
    await main.click('#learnings-list button');
    await main.reads('#learnings-list h2', 'Nothing learned yet.');
  });

  test('does not show a rule as applied if that could not be stored', async () => {
    const own = { id: 'r', platform: 'twitter', text: 'No emoji', muted: false, evidence: [] };
    // The rule is merely observed so far, and that is the state in which 'Apply now' is offered.
    const rule: LearnedRule = { ...own, scope: 'style', status: 'observed', source: 'edit' };
    const learned = { agentId: 'maya', agentName: 'Maya', platform: 'twitter', feedbackCount: 1 } as const;
    await open([maya], {
      answers: {
        getLearningMode: { ok: true, mode: 'adaptive' },
        getLearnings: { ok: true, agents: [{ ...learned, rules: [rule] }] },
        updateLearning: { ok: false, error: 'The disk is full.', rule: null },
      },
    });
    await choose('maya', 'Learnings');
    await main.click('.learned-rule button::-p-text(Apply now)');
    await main.reads('.toast', 'The disk is full.');
  });

  test('creates a copy and highlights it', async () => {
    const copy = agent('copy', { personaName: 'Maya (copy)', approvalMode: 'manual' });
    // This refusal brings no error text, so the page falls back on its own sentence.
    await open([maya], { answers: { duplicateAgent: { ok: false }, getAgents: [maya, copy] } });
    await choose('maya', 'Duplicate');
    await main.reads('.question p', 'Could not duplicate agent.');
    await answer('OK');
    main.answers.duplicateAgent = { ok: true, agentId: 'copy', agent: copy };
    await choose('maya', 'Duplicate');
    // The highlight needs the new card, which comes from `getAgents`, and the id from the reply to
    // find it.
    await main.reads('.agent-card-highlight h3', 'Maya (copy)');
    await main.reads('.toast', /^Duplicated — set to manual approval/);
  });

  test('deletes an agent only after a confirmation', async () => {
    await open([maya, scout], {
      answers: { deleteAgent: () => Promise.reject(new Error('The disk is full.')) },
    });
    await choose('maya', 'Delete');
    await main.reads('.question p', 'Delete Maya? This cannot be undone.');
    await answer('Cancel');
    await choose('maya', 'Delete');
    await answer('Delete');
    await main.reads('.question p', /The disk is full\.$/);
    await answer('OK');
    expect(await shown('.agent-card')).toHaveLength(2);
    main.answers.deleteAgent = { ok: true };
    await choose('maya', 'Delete');
    await answer('Delete');
    await main.reads('#agents-summary', '1 agent · 0 scheduled');
    // Two calls for three visits to the menu: the failed one and the successful one. The cancelled
    // question made none.
    expect(await main.called('deleteAgent')).toEqual(['maya', 'maya']);
    expect(await shown('.agent-card')).toEqual(['agent-card-scout']);
  });
});

test('a run that writes to people can be stopped once', async () => {
  await open([agent('dm', { platform: 'linkedin-outreach' })]);
  const button = `${card('dm')} .actions .button`;
  await main.send('agent-status', { agentId: 'dm', running: true });
  await main.reads(button, 'Stop');
  main.answers.stopAgentRun = { ok: false, error: 'Not now.' };
  await main.click(button);
  await main.reads('.toast', 'Not now.');
  // After a refusal the button must be usable again, since the run is still going on.
  await main.reads(`${button}:enabled`, 'Stop');
  main.answers.stopAgentRun = { ok: true, wasRunning: true };
  await main.click(button);
  // Accepting the request does not end the run. The button stays disabled until the event below
  // reports the end, so a second request cannot be sent.
  await main.reads(`${button}:disabled`, 'Stopping…');
  await main.reads('.toast', 'Stopping after the current person…');
  expect(await main.called('stopAgentRun')).toEqual([{ agentId: 'dm' }, { agentId: 'dm' }]);
  await main.send('agent-status', { agentId: 'dm', running: false });
  await main.reads(button, 'Find prospects');
});

test('an agent that found nothing says so and can be started again', async () => {
  const paused = { ...maya, healthPausedAt: 5, healthReason: 'Reddit could not read any posts.' };
  // The second agent has the same pause but is scheduled, and it gets no banner; only one is
  // expected below.
  await open([paused, { ...paused, id: 'on', schedulerOn: true }], {
    answers: { runNow: { ok: false, error: 'Runs are paused.' }, getAgents: [paused] },
  });
  expect(await main.texts('.banner p')).toEqual([
    'Paused — not finding posts Reddit could not read any posts.',
  ]);
  await main.click('.banner button');
  await main.reads('.toast', 'Runs are paused.');
  // The run is tried first, and the schedule is started only if that works. A refused run
  // therefore leaves the agent paused and the banner in place.
  expect(main.count('startScheduler')).toBe(0);
  await main.reads('.banner p', /^Paused/);
  main.answers.startScheduler = { ok: true };
  main.answers.runNow = { ok: true };
  // The new answer lacks the pause fields, and that is what finally removes the banner.
  main.answers.getAgents = [{ ...maya, schedulerOn: true }];
  await main.click('.banner button:enabled');
  await main.reads('.toast', 'Resumed. We will pause it again if discovery keeps coming back empty.');
  await main.gone('.banner');
});

test('the reason why a run ended early is shown on the card until the next run', async () => {
  await open([maya], { answers: { runNow: { ok: true } } });
  // Without a second argument `breakReason` is undefined, which stands for a run that ended
  // normally.
  const tell = (running: boolean, breakReason?: string) =>
    main.send('agent-status', { agentId: 'maya', running, breakReason });
  await tell(true);
  expect(await main.texts('.banner')).toEqual([]);
  await tell(false, 'Ollama does not answer.');
  await main.reads('.banner p', 'The last run broke off Ollama does not answer.');
  await main.click('.banner button');
  expect(await main.called('runNow')).toEqual(['maya']);
  await tell(true);
  // This run ends without a reason, so the old one must not reappear.
  await tell(false);
  expect(await main.texts('.banner')).toEqual([]);
});

test('counters are reset at midnight', async () => {
  // Midnight in local time, as the constructor takes its parts in the time zone of the machine.
  const midnight = new Date(2026, 2, 6).getTime();
  await open([maya], { clock: midnight - 30_000, answers: { getAgents: [scout] } });
  // One second before midnight nothing may have been fetched yet. The next step ends ten seconds
  // after it.
  await main.pass(29_000);
  expect(main.count('getAgents')).toBe(0);
  await main.pass(11_000);
  // Another agent in the answer proves that the page fetched the agents anew instead of only
  // setting its own counters to zero.
  await main.reads('.agent-card h3', 'Scout');
});
