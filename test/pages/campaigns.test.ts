/*
 * Checks the campaign pages in two ways: the helpers for forms, wizard and wording are called
 * directly with plain values, and the rest is driven through a browser page that gets canned
 * answers in place of the main process. The page tests share the variable `main`, which `open`
 * fills and a hook closes after the test, so a page test has to call `open` before it uses any
 * other page helper. The array of campaigns given to `open` acts as the store behind the page: a
 * test changes it, sends an update event and reads what the page shows. In the other direction,
 * the recorded calls tell what the page wanted to save.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { CHANGES, sequenceSteps } from '../../src/pages/main/campaigns/changes.ts';
import { type CampaignForm, type Card, storedForm } from '../../src/pages/main/campaigns/form.ts';
import { valueText } from '../../src/pages/main/campaigns/patch-text.ts';
import { contactQuality, standing } from '../../src/pages/main/campaigns/standing.ts';
import { applyPlan } from '../../src/pages/main/campaigns/wizard/plan.ts';
import { missingIn, newWizard } from '../../src/pages/main/campaigns/wizard/state.ts';
import {
  agentContextSnapshot,
  type CampaignInput,
  type CampaignOutlook,
  type CampaignOverview,
  type CampaignProspect,
  type CampaignStep,
  type ResearchPlan,
} from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { campaign, email, mailbox, profile, queueAnswers } from './emails.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * Fills only three fields, and the cast hides the others from the type checker. A helper that
 * starts to read another field of a step would get undefined here.
 */
const step = (wait_days: number, prompt_hint: string | null = null) =>
  ({ wait_days, prompt_hint, enabled: 1 }) as CampaignStep;

describe('each card of a campaign sends its own fields', () => {
  const filled: Partial<CampaignForm> = {
    name: ' Dentists ',
    goal: 'A call',
    audience: 'Dentists with two chairs',
    sources: ['github', 'product-hunt'],
  };
  // Lays the changes over the form of a stored campaign and hands both to the function of the
  // card. The result is either a message for the user or the input to send, so refusals and
  // accepted forms fit in one table.
  const save = (
    card: Card,
    changes: Partial<CampaignForm>,
    source: CampaignOverview['source'] = 'organic',
  ) => {
    // The stored campaign is also passed on its own, because the form alone does not settle which
    // rules apply: a campaign from a list is checked differently from an organic one.
    const stored = campaign('c1', { source });
    return CHANGES[card]({ ...storedForm(stored), ...changes }, stored);
  };

  // The sending window must end after it starts, so 16:00 to 09:00 is refused, while the research
  // window may run overnight, as 22:00 to 06:00 does. Numbers are repaired rather than refused: a
  // quota of 900 becomes 100, and an empty interval and batch become 30 and 1. Sources are sent in
  // a fixed order, not in the order of choice: github, product-hunt goes out as product-hunt,
  // github. A search that consists of blanks counts as no search.
  test.each<[Card, Partial<CampaignForm>, string | CampaignInput]>([
    [
      'sending',
      { sendWindowStart: '16:00', sendWindowEnd: '09:00' },
      'Choose a send window whose end is after its start.',
    ],
    ['sending', { sendWindowStart: '' }, 'Choose a send window whose end is after its start.'],
    ['research', { researchEnd: '' }, 'Pick a start and end time for the window.'],
    ['strategy', { ...filled, name: ' ' }, 'Add a campaign name and goal.'],
    ['strategy', { ...filled, audience: 'Dentists' }, 'Describe the audience in a bit more detail.'],
    ['strategy', { ...filled, sources: [] }, 'Pick at least one place to look for prospects.'],
    [
      'strategy',
      { ...filled, sources: ['google-local'], searches: [' '] },
      'Add at least one Google business search.',
    ],
    ['account', {}, 'Pick a sending account first.'],
    [
      'research',
      { researchStart: '22:00', researchEnd: '06:00', quota: '900', interval: '', batch: '' },
      {
        settings: {
          dailyProspectQuota: 100,
          researchSchedule: {
            enabled: true,
            windowStart: '22:00',
            windowEnd: '06:00',
            timezone: 'local',
            intervalMinutes: 30,
            batchSize: 1,
          },
        },
      },
    ],
    [
      'strategy',
      filled,
      {
        name: 'Dentists',
        goal: 'A call',
        settings: {
          icpDescription: 'Dentists with two chairs',
          messageGoal: 'A call',
          offer: '',
          emailTone: 'warm and direct',
          allowRoleAddresses: false,
          discoverySources: ['product-hunt', 'github'],
          localSearchQueries: [],
        },
      },
    ],
  ])('%s with %o', (card, changes, sent) => {
    // toEqual compares the whole input, so a row also fails when a card sends a field that belongs
    // to another card, unless the value of that field is undefined.
    expect(save(card, changes)).toEqual(sent);
  });

  // The same empty audience and empty sources are refused for an organic campaign. With the source
  // csv they have to pass, because the people come from the list.
  test('a list defines its recipients itself', () => {
    expect(save('strategy', { ...filled, audience: '', sources: [] }, 'csv')).toMatchObject({
      listMeta: { contextBrief: null, personalize: true },
    });
  });
});

test('a sequence keeps its texts, and has the default pauses', () => {
  const form = { hasSecond: false, secondWait: '', hasThird: true, thirdWait: '' };
  // A follow-up that is switched off is left out altogether, and an empty pause takes the default
  // of its own position. That is why the third e-mail waits 7 days here although it is the second
  // one in the result.
  expect(sequenceSteps(form).map(({ waitDays }) => waitDays)).toEqual([0, 7]);
  const both = { hasSecond: true, secondWait: '', hasThird: true, thirdWait: '90' };
  // Stored texts are matched by position. The first step has none and gets the default, the second
  // keeps its own, and the third holds the default text of a first e-mail, which does not suit a
  // last one and is replaced by the closing text. The pause of 90 days is cut to 30.
  const stored = [step(0), step(3, 'ask about the waiting list'), step(7, 'initial cold email')];
  expect(sequenceSteps(both, stored)).toEqual([
    { waitDays: 0, promptHint: 'initial cold email' },
    { waitDays: 3, promptHint: 'ask about the waiting list' },
    { waitDays: 30, promptHint: 'last check-in, offer to close the loop, no pressure' },
  ]);
  // Without the first follow-up, the second one becomes the first.
  expect(storedForm(campaign('c1', { steps: [step(0), step(7)] }))).toMatchObject({
    hasSecond: true,
    secondWait: '7',
    hasThird: false,
  });
});

// `touched` holds the sources that the user has switched by hand, in either direction. Here
// hacker-news was switched on, and product-hunt is touched but not selected, so it counts as
// switched off.
test('a recommendation does not change what the user has chosen', () => {
  const wizard = newWizard(profile);
  wizard.values.sources = ['hacker-news'];
  wizard.touched = new Set(['hacker-news', 'product-hunt']);
  const plan: ResearchPlan = {
    summary: 'Dentists',
    sources: [
      { id: 'google-local', reason: '' },
      { id: 'product-hunt', reason: 'They launch there' },
    ],
    localSearchQueries: [],
    contactStrategy: '',
  };
  applyPlan(wizard, plan);
  // Only google-local is new: hacker-news stays although the plan does not name it, and
  // product-hunt stays off although the plan recommends it. Its reason is still recorded, so that
  // it can be shown beside the source, whereas the empty reason of google-local leaves no entry.
  expect(wizard.values.sources).toEqual(['hacker-news', 'google-local']);
  expect(wizard.reasons).toEqual({ 'product-hunt': 'They launch there' });
  // Adding google-local without searches leaves the wizard incomplete, because that source needs
  // at least one search. The copy with another step keeps the wizard itself unchanged for the
  // lines below.
  expect(missingIn({ ...wizard, step: 2 })).toMatch(/^Add a Google business search/);

  // Searches that the user entered are kept, and those of an earlier recommendation are replaced.
  wizard.values.searches = ['dentists in Kiel '];
  // Two plans in a row are needed to tell the origins apart: Bonn came from the first plan and
  // gives way to Ulm from the second, while Kiel was typed and stays, including its trailing
  // blank. Tidying the text at this point would alter a field in which the user may still be
  // typing.
  applyPlan(wizard, { ...plan, localSearchQueries: ['dentists in Bonn'] });
  applyPlan(wizard, { ...plan, localSearchQueries: ['dentists in Ulm'] });
  expect(wizard.values.searches).toEqual(['dentists in Kiel ', 'dentists in Ulm']);
});

// With an address, the way it was found decides the label. The phone number counts only in the row
// without an address, and a contact with neither is good for research only.
test.each([
  ['pattern', 'a@b.example', null, 'Generic inbox'],
  ['pattern-name', 'a@b.example', null, 'Best-guess personal email'],
  ['scraped', 'a@b.example', null, 'Public email'],
  ['manual', 'a@b.example', null, 'Set by you'],
  [null, null, '+49 1', 'Phone found'],
  [null, null, null, 'Research only'],
])('a contact found by %s (%s, %s) is "%s"', (email_method, address, phone, text) => {
  expect(contactQuality({ email_method, email: address, phone })).toBe(text);
});

test('the reason why e-mails are stopped is shown in place of the progress with a person', () => {
  // Leaving out `kind` means that the person has no reply protection at all, which is null and not
  // an object with an empty kind. An empty `last_sent_at` stands for a person who has not been
  // written to.
  const of = (campaign_status: 'no_email' | 'drafted', kind?: 'manual' | 'held', last_sent_at = '') =>
    standing({
      campaign_status,
      last_sent_at,
      replyProtection: kind ? { kind, reason: '', updated_at: '' } : null,
    });
  expect(of('no_email')).toBe('No email');
  // The status is "drafted" in this line and the next two, so the different words come from the
  // protection and from the date of the last e-mail alone.
  expect(of('drafted', 'manual')).toBe('Suppressed');
  expect(of('drafted', 'held')).toBe('Follow-ups paused');
  expect(of('drafted', undefined, '2026-03-05T08:00:00.000Z')).toBe('Sent');
});

// A proposal may contain just a part of a schedule. The missing ends of the window are filled in,
// so a start of 22:00 alone reads "22:00 to 07:00", and a change of interval and batch alone reads
// "02:00 to 07:00" first. Interval and batch are mentioned only if they are part of the proposal.
// A field without wording of its own falls back to its JSON, so that an unexpected change is still
// visible to the user before it is accepted.
test.each([
  ['discoverySources', ['google-local', 'github'], 'Google business search, GitHub'],
  ['allowRoleAddresses', false, 'off'],
  ['startDate', null, 'none'],
  ['researchSchedule', { enabled: true, windowStart: '22:00' }, '22:00 to 07:00'],
  [
    'researchSchedule',
    { intervalMinutes: 15, batchSize: 20 },
    '02:00 to 07:00, every 15 minutes, 20 people at once',
  ],
  [
    'steps',
    [
      { waitDays: 0, promptHint: 'hello' },
      { waitDays: 2, promptHint: 'again' },
    ],
    '1. at once: hello\n2. after 2 days: again',
  ],
  ['unheard', { of: 1 }, '{"of":1}'],
])('a proposed %s is described in words', (field, value, text) => {
  expect(valueText(field, value)).toBe(text);
});

/**
 * Launched once for the file, since starting it for each test would be slow. The tests are kept
 * apart by opening a new page each time.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// The hook also runs after the tests above, which open no page, so `main` can still be undefined
// here.
afterEach(() => main?.close());

/** Opens the workspace with these campaigns, which change as they would in the main process. */
async function open(campaigns: CampaignOverview[], answers: Answers = {}) {
  // The answers of the test are spread last and therefore replace the defaults of the same name.
  // An answer is either a fixed value or a function that is run for the call.
  main = await pages.open('main', {
    answers: {
      getAgents: [profile],
      listEmailAccounts: { ok: true, accounts: [mailbox('maya')] },
      // A function, so that each call sees the current state of the array. The clone freezes that
      // state: without it, a later change by the test could alter a result that was handed out
      // before.
      listEmailCampaigns: () => ({ ok: true, campaigns: structuredClone(campaigns) }),
      ...queueAnswers([email('a')]),
      // Saves like a partial update: fields that are undefined keep their stored value, and
      // settings are merged one level deep, so one card does not wipe the settings of another.
      // Without an id, the campaign is stored as "new".
      saveEmailCampaign({ campaign: { id = 'new', settings, steps, name, goal, status } }) {
        const stored = campaigns.find((one) => one.id === id);
        // A created campaign takes over just its id and name, the rest being defaults. Tests of a
        // new campaign must therefore look at the recorded call and not at the stored campaign to
        // see what was sent.
        if (!stored) campaigns.push(campaign(id, { name }));
        else {
          Object.assign(stored, {
            name: name ?? stored.name,
            goal: goal ?? stored.goal,
            status: status ?? stored.status,
            settings: { ...stored.settings, ...settings },
            steps: steps?.map(({ waitDays }) => step(waitDays)) ?? stored.steps,
          });
        }
        // The id has to be returned for new campaigns too, because the page needs it to find the
        // campaign it has just created.
        return { ok: true, id };
      },
      ...answers,
    },
  });
  // The page receives its profile with this event, so it comes before the first click. Afterwards
  // the page is left on the overview of the campaigns.
  await main.send('init', initial([profile]));
  await main.click('nav button::-p-text(Outreach)');
}

test('a planned e-mail in the calendar links to the queue of its campaign', async () => {
  // A minute ahead, so that the e-mail is still to come while the test runs.
  const at = Date.now() + 60_000;
  const planned = {
    id: 'sched-email-a',
    kind: 'scheduled-email',
    status: 'scheduled',
    agentId: 'profile',
    agentName: 'Northwind',
    platform: 'email-outreach',
    ts: at,
    title: 'Email to Bea',
    content: 'Text',
    context: {
      messageId: 'a',
      campaignId: 'c2',
      subject: 'Hi',
      toEmail: 'bea@example.org',
      toName: 'Bea',
      company: null,
      error: null,
    },
  } as const;
  // The e-mail belongs to the second campaign. With the first one, a link that simply opened the
  // first campaign in the list would pass as well.
  await open([campaign('c1', { name: 'First' }), campaign('c2', { name: 'Second' })], {
    getCalendarEvents: [planned],
  });
  // Users who have only e-mail campaigns have a calendar, too.
  await main.click('nav button::-p-text(Schedule)');
  await main.click('[data-event="sched-email-a"]');
  await main.click('#post-detail-modal button::-p-text(Open in Outreach)');
  await main.reads('.campaign-head h1', 'Second');
  await main.reads('.campaign-workspace [aria-selected=true]', /^Review queue/);
});

/**
 * Its callers show a single campaign, so the selector does not have to tell cards apart.
 */
const openCampaign = async (view: string) => {
  await main.click('.campaign-card .open');
  await main.click(`.campaign-workspace [role=tab]::-p-text(${view})`);
};
/**
 * The page does not notice a change of the array by itself. This event makes it read the campaigns
 * again, so it has to follow the change.
 */
const updated = () => main.send('outreach-email-updated', { agentId: 'profile' });

test('a user who works in a campaign is not disturbed while e-mails are being sent', async () => {
  const campaigns = [
    campaign('c1', {
      goal: 'A call',
      settings: {
        sourceMode: 'organic',
        icpDescription: 'Dentists with two chairs',
        discoverySources: ['github'],
      },
    }),
  ];
  await open(campaigns);
  await openCampaign('Settings');
  await main.page.type('#campaign-offer', 'A trial');
  // This event asks for a switch to another tab. The user is typing at this moment, so the page
  // must stay where it is.
  await main.send('show-agent-browser', { agentId: 'profile', label: null, switchTab: true });
  campaigns[0].sent = 5;
  campaigns[0].goal = 'A visit';
  await updated();
  // The goal was not edited, so it has to follow the stored campaign. Waiting for it also proves
  // that the refresh has arrived before the typing goes on.
  await main.page.waitForFunction(
    () => (document.querySelector('#campaign-goal') as HTMLInputElement).value === 'A visit',
  );
  // The keys go to whatever element has the focus. The offer can read "A trial month" only if the
  // refresh has kept the focus, the cursor and the unsaved text.
  await main.page.keyboard.type(' month');
  expect(await main.value('#campaign-offer')).toBe('A trial month');

  // Nothing is lost when saving is refused, or when the user looks at another view.
  const { saveEmailCampaign } = main.answers;
  // Answers can be exchanged while the page is open. The working one is set aside first and put
  // back below for the second attempt.
  main.answers.saveEmailCampaign = { ok: false, error: 'Campaign not found' };
  await main.click('button::-p-text(Save campaign)');
  await main.reads('.toast', 'Campaign not found');
  main.answers.saveEmailCampaign = saveEmailCampaign;
  // Changing the view and coming back has to bring up the unsaved text again, since the save that
  // follows must still contain it.
  await main.click('[role=tab]::-p-text(Sequence)');
  await main.click('[role=tab]::-p-text(Settings)');
  await main.click('button.primary::-p-text(Save campaign)');
  await main.reads('.toast', 'Campaign saved.');
  // The first call is the refused one and is skipped. The second must carry the offer, but no
  // research schedule, because that belongs to a card that was not edited.
  const [, { campaign: sent }] = await main.called('saveEmailCampaign', 2);
  expect(sent).toMatchObject({ id: 'c1', settings: { offer: 'A trial month' } });
  expect(sent.settings).not.toHaveProperty('researchSchedule');
  // The button loses its emphasis once there is nothing left to save, which shows that the form
  // has accepted the saved state as its new starting point.
  await main.page.waitForSelector('button:not(.primary)::-p-text(Save campaign)');
});

test('cards keep their positions as long as they are visible', async () => {
  const campaigns = [campaign('c1'), campaign('c2'), campaign('c3')];
  await open(campaigns);
  const cards = () => main.texts('.campaign-card h3');
  await main.page.waitForSelector('.campaign-card');
  const before = await cards();
  expect(before).toHaveLength(3);
  // The order is now c3, c2, c1, and the renamed campaign is c3. On the page it has to stay last
  // with its new name, so that a card does not move away under the pointer.
  campaigns.reverse();
  campaigns[0].name = 'Renamed';
  await updated();
  await main.reads('.campaign-card:last-child h3', 'Renamed');
  expect((await cards()).slice(0, 2)).toEqual(before.slice(0, 2));
  // Leaving the tab ends the fixed order. On return the cards follow the list again, and c3 comes
  // first.
  await main.click('nav button::-p-text(Agents)');
  await main.click('nav button::-p-text(Outreach)');
  await main.reads('.campaign-card:first-child h3', 'Renamed');
});

// The date is built from local parts, with months counted from 0, so "Mar 6 at 2" holds in any
// time zone. A search without a count reads as one that found nobody new.
test.each<[CampaignOutlook, RegExp]>([
  [{ kind: 'review', count: 30 }, /^Waits for you: 30 first emails to review/],
  [
    { kind: 'full', count: 10, at: new Date(2026, 2, 6, 2).getTime() },
    /^Has its 10 people of today\. Goes on Mar 6 at 2/,
  ],
  [
    { kind: 'searching', trouble: 'No language model answers.' },
    /^Looks for people now.* The last search brought nobody new\./,
  ],
  [{ kind: 'done', issues: 4 }, /^Its list is worked through\. 4 rows need you\./],
])('a card says what its campaign is doing: %j', async (outlook, text) => {
  await open([campaign('c1', { outlook })]);
  await main.reads('.campaign-card .outlook', text);
  await main.click('.campaign-card .open');
  await main.reads('.campaign-head .outlook', text);
  // The cause of the trouble is looked for in the open campaign only, where it ends the sentence.
  if (outlook.trouble) await main.reads('.campaign-head .outlook', /No language model answers\.$/);
});

test('a campaign names what only the user can end, and leads there', async () => {
  // `wayOut` names the place where the user can solve the problem. For "mailbox" the banner offers
  // a button that opens the dialog of the sending accounts.
  const need = { reason: 'Login failed.', wayOut: 'mailbox' } as const;
  await open([campaign('c1', { outlook: { kind: 'searching', need } })]);
  await main.reads('.campaign-card .badge', 'Needs attention');
  await main.reads('.campaign-card footer .failed', 'Login failed.');
  await main.click('.campaign-card .open');
  await main.reads('.campaign-head .banner p', 'Login failed.');
  await main.click('.campaign-head .banner button::-p-text(Sending accounts)');
  await main.reads('.modal h2', /account/i);
});

test('a refused password is told once, also where the campaign uses the only mailbox', async () => {
  const reason = 'The password was refused.';
  // The mailbox reports the same reason as the campaign. One notice must cover both, so the banner
  // of the campaign gives way to that of the mailbox.
  const refused = mailbox('maya', { inbox_status: 'error', inbox_error: reason });
  await open([campaign('c1', { outlook: { kind: 'searching', need: { reason, wayOut: 'mailbox' } } })], {
    listEmailAccounts: { ok: true, accounts: [refused] },
  });
  await main.click('.campaign-card .open');
  await main.reads('.inbox-notice', /The password was refused\./);
  // This looks at the page as it is now, without waiting for anything. The notice is awaited
  // first, because before it appears a missing banner would prove nothing.
  expect(await main.has('.campaign-head .banner')).toBe(false);
});

test('the tab starts with its overview, and pressing a button on a card does not open the card', async () => {
  await open([campaign('c1', { failed: 1 }), campaign('c2', { source: 'csv' })]);
  await main.reads('.campaign-card .badge', 'Needs attention');
  // The keyboard is used on purpose: Enter on the focused button could also reach a key handler of
  // the card around it and open the campaign.
  await main.page.focus('.campaign-card footer button');
  await main.page.keyboard.press('Enter');
  // The saved status comes back through the list, so the label changes to "Resume" only after the
  // page has stored the pause and read the campaigns again.
  await main.reads('.campaign-card footer button', 'Resume');
  expect(await main.called('saveEmailCampaign')).toMatchObject([
    { campaign: { id: 'c1', status: 'paused' } },
  ]);
  await main.page.waitForSelector('.campaign-home');

  // A click on a part of the card that is no button opens the campaign. This one comes from a
  // list, so there is no search for prospects to offer, and the notice speaks of the list instead.
  await main.page.click('.campaign-card:nth-child(2) dl');
  await main.reads('.campaign-head h1', 'Campaign c2');
  expect(await main.has('.email-tools button::-p-text(Find prospects)')).toBe(false);
  await main.click('[role=tab]::-p-text(Review queue)');
  await main.reads('#tab-outreach .notice p', /works through your list/);
  // The campaign does not stay open across a change of the tab; the user comes back to the
  // overview.
  await main.click('nav button::-p-text(Agents)');
  await main.click('nav button::-p-text(Outreach)');
  await main.page.waitForSelector('.campaign-home');
});

test('a card names the next planned e-mail, or since when it waits', async () => {
  // One day ahead. The date of the second campaign has passed long ago, so its card must say that
  // e-mails wait, and not announce a next one.
  const next = new Date(Date.now() + 86_400_000).toISOString();
  await open([
    campaign('c1', { next_activity: next }),
    campaign('c2', { next_activity: '2020-08-05T09:00:00.000Z' }),
  ]);
  await main.reads('.campaign-card:nth-child(1) footer span', /^Next send /);
  await main.reads('.campaign-card:nth-child(2) footer span', /^Planned emails wait since .*Aug 5/);
});

test('one question settles all e-mails of a campaign that could not leave for days', async () => {
  await open(
    [campaign('c1', { awaiting_review: 12, missed: 12, missed_since: '2025-08-05T09:00:00.000Z' })],
    {
      settleMissedEmails: { ok: true, settled: 12 },
    },
  );
  // The card and the open campaign use the same sentence, and only the latter adds the question.
  const text = '12 emails have waited since Aug 5.';
  await main.reads('.campaign-card footer .failed', text);
  await main.click('.campaign-card .open');
  await main.reads('.to-review span', `${text} Do you still want to send them?`);
  await main.click('.to-review button::-p-text(Skip all)');
  // Skipping needs a second confirmation, while planning the e-mails anew below goes through with
  // one click. The canned answer leaves the campaign as it was, so the question is still there for
  // the second choice.
  await main.click('.question button::-p-text(Skip all)');
  await main.reads('.toast', '12 emails skipped.');
  await main.click('.to-review button::-p-text(Send at a good hour)');
  const whose = { agentId: 'profile', campaignId: 'c1' };
  expect(await main.called('settleMissedEmails', 2)).toEqual([
    { ...whose, how: 'skip' },
    { ...whose, how: 'plan' },
  ]);
});

/**
 * A person who has already received an e-mail. `last_message_id` links an answer to that e-mail,
 * and it is the id that is sent when the reply is marked or corrected.
 */
const WRITTEN_TO = {
  id: 'p1',
  name: 'Bo',
  email: 'bo@pots.example',
  campaign_status: 'drafted',
  last_sent_at: '2026-03-05T08:00:00.000Z',
  last_message_id: 'm1',
};

test('people who got an e-mail are listed with its text, and can be marked as having answered', async () => {
  const person = {
    ...WRITTEN_TO,
    replyProtection: null,
  } as CampaignProspect;
  // The id equals `last_message_id` of the person, so text and person refer to the same e-mail.
  const letter = { id: 'm1', subject: 'Pots', bodyText: 'Hi Bo', sentAt: '2026-03-05T08:00:00.000Z' };
  await open([campaign('c1')], {
    listEmailCampaignProspects: { ok: true, prospects: [person] },
    getEmailsSentTo: { ok: true, emails: [letter] },
    markEmailReplied: { ok: true, skippedDrafts: 1 },
  });
  await openCampaign('Prospects');
  await main.click('.people button.link');
  await main.reads('.people .letters p', 'Hi Bo');
  await main.click('.people button::-p-text(Mark as replied)');
  expect(await main.called('markEmailReplied')).toEqual([
    { agentId: 'profile', messageId: 'm1', prospectId: 'p1' },
  ]);
  // The number comes from `skippedDrafts` in the answer, so the user learns that a planned
  // follow-up has gone, too.
  await main.reads('.toast', 'Sequence ended for bo@pots.example — 1 pending follow-up skipped');
});

test('a long list of people can be read to its end', async () => {
  // One person more than the 500 that are read at first, which is the smallest list that needs a
  // second step.
  const people = Array.from({ length: 501 }, (_, index) => ({ id: `p${index}`, name: `Person ${index}` }));
  await open([campaign('c1', { researched: 501 })], {
    // Honours the limit like a real query. The page gets the last person only if it asks again
    // with a higher limit.
    listEmailCampaignProspects: ({ limit }) => ({
      ok: true,
      prospects: people.slice(0, limit) as CampaignProspect[],
    }),
  });
  await openCampaign('Prospects');
  await main.click('.people button::-p-text(Show more people (500 of 501))');
  // The names count from 0, so "Person 500" is the 501st. With all people shown, the button for
  // more has to disappear.
  await main.reads('.people tr:last-child .cut', 'Person 500');
  expect(await main.has('.people > button')).toBe(false);
});

test('follow-ups can be released in the list of people, even if their e-mail has left the queue', async () => {
  // The protection carries the id of the message itself, and the person has no `last_message_id`.
  // The release must therefore take m9 from here and cannot depend on an e-mail in the queue.
  const replyProtection = { kind: 'held', reason: 'Automatic reply.', updated_at: '', message_id: 'm9' };
  const held = { id: 'p', name: 'Bob', campaign_status: 'drafted', replyProtection };
  await open([campaign('c1')], {
    listEmailCampaignProspects: { ok: true, prospects: [held] },
    releaseEmailReplyHold: { ok: true },
  } as unknown as Answers);
  await openCampaign('Prospects');
  await main.click('.people button::-p-text(Reviewed: resume)');
  await main.click('.question button::-p-text(Resume)');
  expect(await main.called('releaseEmailReplyHold')).toEqual([{ messageId: 'm9' }]);
});

test('the interpretation of an answer can be corrected in the list of people', async () => {
  const reason = 'Recipient replied, and may want no more email. Follow-ups stopped.';
  const answered = {
    ...WRITTEN_TO,
    replyProtection: { kind: 'replied', reason, updated_at: '' },
  } as CampaignProspect;
  await open([campaign('c1')], {
    listEmailCampaignProspects: { ok: true, prospects: [answered] },
    markEmailReplied: { ok: true, skippedDrafts: 0 },
    releaseEmailReplyHold: { ok: true },
  });
  await openCampaign('Prospects');
  await main.click('.people button::-p-text(Wants no more email)');
  await main.click('.question button::-p-text(No more email)');
  // `wantsNoMore` sets this apart from an ordinary reply: the person is not only marked as having
  // answered but does not want to be written to again.
  expect(await main.called('markEmailReplied')).toEqual([
    { agentId: 'profile', messageId: 'm1', prospectId: 'p1', wantsNoMore: true },
  ]);
  // The canned list still shows the same answer, so the opposite correction can be tried on the
  // same row. The protection has no message id here, so m1 comes from the person, and `isNoReply`
  // tells this release from that of a held e-mail.
  await main.click('.people button::-p-text(Not a reply)');
  await main.click('.question button::-p-text(Resume)');
  expect(await main.called('releaseEmailReplyHold')).toEqual([{ messageId: 'm1', isNoReply: true }]);
});

test('the workspace of a campaign closes when it is deleted elsewhere', async () => {
  const campaigns = [campaign('c1')];
  await open(campaigns);
  await openCampaign('Schedule');
  // The campaign disappears from the list while its workspace is open. The page must return to the
  // overview instead of showing a campaign that no longer exists.
  campaigns.pop();
  await updated();
  await main.reads('.campaign-home .notice h2', 'No campaigns yet.');
});

test('campaigns that cannot be read are not shown as "none"', async () => {
  // The failed answer also contains an empty list. The page has to look at `ok` first, or it would
  // tell the user that there are no campaigns.
  await open([], { listEmailCampaigns: { ok: false, error: 'Locked', campaigns: [] } });
  await main.reads('.campaign-home .notice p', 'The campaigns could not be read.');
  main.answers.listEmailCampaigns = { ok: true, campaigns: [campaign('c1')] };
  // The button of the notice reads the campaigns again, without an event from outside.
  await main.click('.campaign-home .notice button');
  await main.page.waitForSelector('.campaign-card');
});

test('the model chooses new sources, and this can be undone', async () => {
  const settings = {
    sourceMode: 'organic' as const,
    icpDescription: 'Dentists with two chairs',
    discoverySources: ['github' as const],
  };
  const campaigns = [campaign('c1', { goal: 'A call', settings })];
  await open(campaigns, { recommendEmailResearchPlan: { ok: false, error: 'No answer' } });
  await openCampaign('Settings');
  // Typed but not saved. The offer is no part of a plan, so it has to survive each of the attempts
  // below, the undo included.
  await main.page.type('#campaign-offer', 'A trial');
  await main.click('button::-p-text(Ask AI to rethink)');
  await main.reads('.toast', 'No answer');
  const plan: ResearchPlan = {
    summary: 'Dental practices in Kiel',
    sources: [{ id: 'google-local', reason: '' }],
    localSearchQueries: ['dentists in Kiel'],
    contactStrategy: 'Read the imprint.',
  };
  // A plan whose only source is the Google search but which has no searches cannot be used. It is
  // turned down as a whole, so nothing may have been saved up to here.
  main.answers.recommendEmailResearchPlan = { ok: true, plan: { ...plan, localSearchQueries: [] } };
  await main.click('button::-p-text(Ask AI to rethink)');
  await main.reads('.toast', /^No new plan could be worked out/);
  expect(main.count('saveEmailCampaign')).toBe(0);
  main.answers.recommendEmailResearchPlan = { ok: true, plan };
  await main.click('button::-p-text(Ask AI to rethink)');
  await main.page.waitForSelector('#campaign-searches input');
  // The summary of the plan takes the place of the audience.
  expect(await main.value('#campaign-audience')).toBe('Dental practices in Kiel');
  expect(await main.value('#campaign-offer')).toBe('A trial');
  // After saving by hand, the change can no longer be undone.
  const undo = '.campaign-form button::-p-text(Undo)';
  await main.page.type('#campaign-searches input', ' am Main');
  await main.click('button::-p-text(Save campaign)');
  await main.reads('.toast', 'Campaign saved.');
  expect(await main.has(undo)).toBe(false);
  // The same plan comes again and overwrites the edited search. Undo has to lead back to the state
  // just before it, "dentists in Kiel am Main", and not to that before the first plan.
  await main.click('button::-p-text(Ask AI to rethink)');
  await main.click(undo);
  await main.page.waitForFunction(
    () =>
      (document.querySelector('#campaign-searches input') as HTMLInputElement).value ===
      'dentists in Kiel am Main',
  );
  expect(await main.value('#campaign-offer')).toBe('A trial');
});

test.each([
  ['keeps its settings after a rename', {}, undefined],
  [
    'loses what was meant for another business',
    { productUrl: 'https://gym.example' },
    { icpDescription: '', localSearchQueries: [], offer: '' },
  ],
])('a campaign that takes over the profile %s', async (_what, former, settings) => {
  // The snapshot differs from the profile by its name only, unless the row adds another product
  // address. A changed name alone is taken as a rename, a changed address as another business.
  const contextSnapshot = { ...agentContextSnapshot(profile), businessName: 'Gym', ...former };
  const stored = { sourceMode: 'organic' as const, icpDescription: 'Schools', offer: 'A free class' };
  await open([campaign('c1', { settings: stored, contextSnapshot })]);
  await openCampaign('Settings');
  await main.click('button::-p-text(Review & update snapshot)');
  await main.click('.question button::-p-text(Update)');
  await main.reads('.toast', /^Campaign context snapshot updated\./);
  const [{ campaign: sent }] = await main.called('saveEmailCampaign');
  expect(sent.contextSnapshot?.businessName).toBe('Northwind');
  // For a rename no settings are sent at all, so the stored ones stay. For another business,
  // audience, searches and offer are sent empty, because those texts described the former one.
  expect(sent.settings).toEqual(settings);
});

test('a change from the chat replaces what was typed before, but only in its own fields', async () => {
  const campaigns = [campaign('c1', { goal: 'A call', settings: { sourceMode: 'organic' } })];
  await open(campaigns, {
    emailCampaignEditChat: { ok: true, reply: 'Like this?', patch: { goal: 'A visit' }, quickReplies: [] },
    applyEmailCampaignPatch: { ok: false, error: 'Invalid campaign change' },
  });
  await openCampaign('Settings');
  // Both fields now hold unsaved text. The change from the chat concerns the goal only, so ",
  // soon" is going to be lost and the offer is not.
  await main.page.type('#campaign-goal', ', soon');
  await main.page.type('#campaign-offer', 'A trial');
  const propose = async () => {
    // The field is disabled while an answer is pending, so a second proposal has to wait for it.
    await main.page.waitForSelector('#campaign-ai-edit-modal textarea:enabled');
    await main.page.type('#campaign-ai-edit-modal textarea', 'A visit');
    await main.page.keyboard.press('Enter');
    await main.click('.chat-card button::-p-text(Apply change)');
  };
  await main.click('[aria-label="Manage campaign"]');
  await main.click('[role=menuitem]::-p-text(Edit with AI)');
  await propose();
  await main.reads('.chat-card .outcome', 'Invalid campaign change');
  // The stored goal changes only when the proposal is applied. Had it been changed earlier, the
  // form could show the new goal without the chat having any part in it.
  main.answers.applyEmailCampaignPatch = () => {
    campaigns[0].goal = 'A visit';
    return { ok: true, campaign: campaigns[0] };
  };
  await propose();
  await main.reads('.chat-card:last-of-type .outcome.good', '✓ Applied');
  // However long the conversation is, its end and the input field stay visible.
  await main.page.setViewport({ width: 1500, height: 420 });
  // Measures the lower edge of the field against the window height of 420 set above; a
  // conversation that pushed the field down would exceed it.
  const bottom = await main.page.$eval(
    '#campaign-ai-edit-modal textarea',
    (field) => field.getBoundingClientRect().bottom,
  );
  expect(bottom).toBeLessThan(420);
  expect(await main.value('#campaign-goal')).toBe('A visit');
  expect(await main.value('#campaign-offer')).toBe('A trial');
});

describe('a new campaign', () => {
  const next = () => main.page.click('#campaign-wizard footer .primary');
  const at = (text: string) => main.reads('#campaign-wizard h2', new RegExp(text));
  const error = '#campaign-wizard footer .error';

  // Checks on the way that an empty first step is refused, and ends on that step with valid
  // values. The caller still has to go on to the next one.
  async function begin(): Promise<void> {
    await main.click('button::-p-text(Create campaign)');
    await main.click('.campaign-paths button');
    await at('Campaign goal');
    await next();
    await main.reads(error, 'Add a campaign name and goal.');
    await main.page.type('#wizard-name', 'Dentists');
    await main.page.type('#wizard-goal', 'A call');
  }

  test('waits for the plan, and is created only once', async () => {
    // The test keeps the plan open until it calls `resolve`, so the time in which the wizard waits
    // can be looked at.
    const { promise, resolve } =
      Promise.withResolvers<Awaited<ReturnType<typeof tarvo.recommendEmailResearchPlan>>>();
    const campaigns: CampaignOverview[] = [];
    await open(campaigns, { recommendEmailResearchPlan: () => promise });
    await begin();
    await next();
    await at('Audience and angle');
    // Chosen while the plan is still being worked out. The source must therefore be found beside
    // the recommended one in the end.
    await main.click('#wizard-github');
    await next();
    await main.page.waitForSelector('#campaign-wizard footer .primary:disabled');
    // No further click follows: the wizard remembers that the user wanted to go on, and does so
    // when the plan is there.
    resolve({
      ok: true,
      plan: {
        summary: 'Dentists in Kiel',
        sources: [{ id: 'product-hunt', reason: 'They launch there' }],
        localSearchQueries: [],
        contactStrategy: '',
      },
    });
    await at('Email sequence');
    await main.click('#wizard-hasThird');
    await next();
    await at('Sending schedule');
    // With a double click, the user has not read the last step yet.
    await main.page.click('#campaign-wizard footer .primary', { count: 2 });
    await at('Review and launch');
    await main.reads('.summary dl', /Product Hunt, GitHub.*2 emails.*maya@northwind\.example/);
    expect(main.count('saveEmailCampaign')).toBe(0);

    await next();
    await main.reads('.campaign-head h1', 'Dentists');
    const [{ agentId, campaign: sent }] = await main.called('saveEmailCampaign');
    expect(agentId).toBe('profile');
    // The third e-mail was switched off, so two steps with pauses of 0 and 3 days remain. The
    // audience was never typed and comes from the summary of the plan.
    expect(sent).toMatchObject({
      name: 'Dentists',
      source: 'organic',
      steps: [{ waitDays: 0 }, { waitDays: 3 }],
      settings: {
        icpDescription: 'Dentists in Kiel',
        discoverySources: ['product-hunt', 'github'],
        emailAccountId: 'maya',
        sequenceLength: 2,
      },
    });
  });

  test('can be created without the model, but not without a mailbox', async () => {
    // Both answers fail in different ways: without a plan the user can go on by hand, but without
    // a mailbox nothing could be sent, so the wizard stops at the sending schedule.
    await open([], {
      recommendEmailResearchPlan: { ok: false, error: 'No answer' },
      listEmailAccounts: { ok: true, accounts: [] },
    });
    await begin();
    await next();
    await main.reads('.plan-status', /^Could not reach the model/);
    await next();
    await at('Email sequence');
    await next();
    await at('Sending schedule');
    await next();
    await main.reads(error, 'Connect and select a sending account before launching.');
  });
});
