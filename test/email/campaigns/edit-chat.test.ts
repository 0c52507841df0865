/*
 * Checks how a campaign is changed in a conversation with a model. `editor` prepares a campaign
 * and passes the handlers an `llm` that records what it is asked and gives a fixed answer. `talk`
 * returns the visible reply and a proposed patch without storing anything; `apply` stores a patch
 * that the user has accepted. The two are separate requests, so `apply` checks its patch anew and
 * works without a conversation before it.
 */
import { expect, test } from 'vitest';
import { campaignEditing } from '../../../src/email/campaigns/edit-chat.ts';
import type { ChatMessage } from '../../../src/generation/generation.ts';
import type { CampaignPatch } from '../../../src/shared/shared.ts';
import { campaignsAt } from './setup.ts';

/**
 * A text is what the model answers to each request, while an Error is thrown in its place.
 */
function editor(answer: string | Error = '') {
  const desk = campaignsAt();
  const { host, db, campaignId } = desk;
  Object.assign(host.session, { withTarvoAi: (config: object) => config });
  // The schedule has several fields, so that a test can see whether a change to one of them loses
  // the others.
  db.updateCampaign(campaignId, {
    settings: {
      offer: 'A kiln',
      researchSchedule: {
        enabled: true,
        windowStart: '22:00',
        windowEnd: '06:00',
        timezone: 'local',
        intervalMinutes: 60,
      },
    },
  });
  // One entry for each call of the model, holding all messages of that call.
  const asked: ChatMessage[][] = [];
  const handlers = campaignEditing(host, {
    db,
    async llm(messages) {
      asked.push(messages);
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const of = { agentId: 'a', campaignId };
  return {
    ...desk,
    asked,
    // The history is `unknown` so that tests can pass messages that the types forbid, such as one
    // without content.
    talk: (history: unknown = []) =>
      handlers['email-campaign-edit-chat']?.({ ...of, history: history as [] }, { via: 'app' }),
    // `more` follows `of` and can replace its ids, for example to ask in the name of another
    // agent.
    apply: (patch: unknown, more = {}) =>
      handlers['email-apply-campaign-patch']?.(
        { ...of, ...more, patch: patch as CampaignPatch },
        { via: 'app' },
      ),
  };
}

test('the model gets the campaign and the conversation, and its proposal is removed from the visible answer', async () => {
  const { talk, asked, db, campaignId } = editor(
    'Warmer, then.\n<CAMPAIGN_PATCH>{"tone": "warm"}</CAMPAIGN_PATCH><QUICK_REPLIES>["Yes"]</QUICK_REPLIES>',
  );
  const before = db.getCampaign(campaignId);
  // Three things happen to this history on its way to the model: the role "system" becomes
  // "assistant", the quick replies are written back into the text as a tag, and the message
  // without content is dropped.
  const history = [
    { role: 'user', content: 'Warmer' },
    { role: 'system', content: 'A little, or a lot?', quickReplies: ['A little', 'A lot'] },
    { role: 'user' },
    { role: 'user', content: 'Yes' },
  ];
  expect(await talk(history)).toEqual({
    ok: true,
    reply: 'Warmer, then.',
    patch: { tone: 'warm' },
    quickReplies: [],
  });
  // The first message is left out here, since it holds the description of the campaign, which is
  // checked below.
  expect(asked[0].slice(1)).toEqual([
    { role: 'user', content: 'Warmer' },
    {
      role: 'assistant',
      content: 'A little, or a lot?\n<QUICK_REPLIES>["A little","A lot"]</QUICK_REPLIES>',
    },
    { role: 'user', content: 'Yes' },
  ]);
  expect(asked[0][0].content).toContain('"offer": "A kiln"');
  // In the form in which the model can propose them.
  expect(asked[0][0].content).toMatch(/"steps": \[\s*\{\s*"waitDays": 0,\s*"promptHint": "[^"]+"\s*\}/);
  // A proposal alone must not change the campaign.
  expect(db.getCampaign(campaignId)).toEqual(before);
});

// Broken JSON gives no patch, and the reply says that nothing is changed. A fenced JSON block
// counts as a proposal even without the tag. Fields that cannot be stored are named in the reply,
// so the user does not take the model's "Done." for the truth; the usable ones beside them are
// still offered, like `goal` next to `budget`.
test.each([
  [
    '<CAMPAIGN_PATCH>{"tone": </CAMPAIGN_PATCH>Done.',
    expect.stringMatching(/^Done\.\n\nNothing is changed/),
    null,
  ],
  ['Warmer:\n```json\n{"tone": "warm"}\n```', 'Warmer:', { tone: 'warm' }],
  [
    'Done.<CAMPAIGN_PATCH>{"tone": {"a": 1}, "discoverySources": ["x"], "sendWindowStart": "ten"}</CAMPAIGN_PATCH>',
    'Done.\n\nNot changed, since it cannot be stored: tone, discoverySources, sendWindowStart.',
    null,
  ],
  [
    '<CAMPAIGN_PATCH>{"goal": "Sell", "budget": 5}</CAMPAIGN_PATCH>',
    expect.stringContaining('budget'),
    { goal: 'Sell' },
  ],
])('from the proposal in %s only what can be stored is offered', async (answer, reply, patch) => {
  expect(await editor(answer).talk()).toEqual({ ok: true, reply, patch, quickReplies: [] });
});

test('a proposed schedule changes only what it names, and is shown completely', async () => {
  // The model names only `batchSize`. The patch that the user sees contains the five stored fields
  // as well, and accepting it stores exactly these six.
  const proposed = '<CAMPAIGN_PATCH>{"researchSchedule": {"batchSize": 20}}</CAMPAIGN_PATCH>';
  const { talk, apply } = editor(proposed);
  const researchSchedule = {
    enabled: true,
    windowStart: '22:00',
    windowEnd: '06:00',
    timezone: 'local',
    intervalMinutes: 60,
    batchSize: 20,
  };
  expect(await talk()).toMatchObject({ patch: { researchSchedule } });
  expect(apply({ researchSchedule })).toMatchObject({ campaign: { settings: { researchSchedule } } });
});

test('if the model fails, the answer is the reason', async () => {
  // The error of the model becomes an ordinary answer; the promise is not rejected.
  expect(await editor(new Error('Sign in to use Tarvo AI.')).talk()).toEqual({
    ok: false,
    error: 'Sign in to use Tarvo AI.',
  });
});

test('what the user accepts is stored within its limits, and nothing else changes', () => {
  const { apply, db, campaignId, events } = editor();
  // The first two are blank, which leaves 11 of 13 searches. The limit then cuts them to the 10
  // expected below.
  const searches = Array.from({ length: 13 }, (_, index) => (index < 2 ? ' ' : `potters in ${index}`));
  const patch = {
    name: 'x'.repeat(120),
    goal: ' Sell kilns ',
    audience: 'Potters',
    localSearchQueries: searches,
    dailyProspectQuota: 250,
    researchSchedule: { enabled: false },
    startDate: 'soon',
    allowRoleAddresses: 'yes',
    steps: [{ waitDays: 5 }, { waitDays: 0, promptHint: 'y'.repeat(300) }, { waitDays: 45 }, {}],
  };
  // `audience` is stored as `icpDescription`, and `goal` also as `messageGoal`. The quota of 250
  // becomes 100. Of four steps three remain: the first always waits 0 days whatever was asked, the
  // second is raised from 0 to 1, and the third is lowered from 45 to 30. Missing hints are filled
  // in, and the one with 300 characters is cut to 240.
  expect(apply(patch)).toMatchObject({
    ok: true,
    campaign: {
      name: 'x'.repeat(80),
      goal: 'Sell kilns',
      settings: {
        offer: 'A kiln',
        icpDescription: 'Potters',
        messageGoal: 'Sell kilns',
        dailyProspectQuota: 100,
      },
      steps: [
        { wait_days: 0, prompt_hint: 'initial cold email' },
        { wait_days: 1, prompt_hint: 'y'.repeat(240) },
        { wait_days: 30, prompt_hint: 'follow-up' },
      ],
    },
  });
  // Read from the database again, since the answer alone would not prove that it was stored.
  const { settings } = db.getCampaign(campaignId) ?? {};
  expect(settings?.localSearchQueries).toHaveLength(10);
  expect(settings?.researchSchedule).toEqual({
    enabled: false,
    windowStart: '22:00',
    windowEnd: '06:00',
    timezone: 'local',
    intervalMinutes: 60,
  });
  // Values of the wrong kind are left out, without stopping the rest of the patch.
  expect(settings).not.toHaveProperty('startDate');
  expect(settings).not.toHaveProperty('allowRoleAddresses');
  // There is one event for the whole patch, not one for each field.
  expect(events).toEqual([['outreach-email-updated', { agentId: 'a', campaignId }]]);
});

test('existing settings are not shortened when something is added to them', () => {
  const { apply, db, campaignId } = editor();
  // Twelve searches, and below a hint of 519 characters, are more than the limits of 10 and 240
  // that apply to new values. A patch repeats the whole list to add one entry, so cutting it would
  // lose what the user already had.
  const localSearchQueries = Array.from({ length: 12 }, (_, index) => `potters in ${index}`);
  const hint = 'Speak of their last fair. '.repeat(20).trim();
  db.updateCampaign(campaignId, {
    settings: { ...db.getCampaign(campaignId)?.settings, localSearchQueries },
  });
  db.replaceSteps(campaignId, [{ promptHint: hint }]);
  const more = [...localSearchQueries, 'potters in Bonn'];
  const steps = [{ promptHint: hint }, { waitDays: 4, promptHint: 'One line.' }];
  expect(apply({ localSearchQueries: more, steps })).toMatchObject({
    campaign: {
      settings: { localSearchQueries: more },
      steps: [{ prompt_hint: hint }, { wait_days: 4, prompt_hint: 'One line.' }],
    },
  });
});

test.each([
  [[], 'Invalid campaign change'],
  [
    { discoverySources: ['x'] },
    'Research sources must be one or more of: google-local, product-hunt, hacker-news, github.',
  ],
  [{ localSearchQueries: 'potters' }, 'Google business searches must be a list.'],
  [{ emailAccountId: 'gone' }, 'That sending account no longer exists.'],
  [{ steps: [] }, 'A campaign needs at least one email.'],
])('%j is refused, together with all other changes', (patch, error) => {
  const { apply, db, campaignId } = editor();
  const before = db.getCampaign(campaignId);
  // The list is sent as it is, because spreading an empty list into an object would leave the
  // valid change `{ name: 'New' }`. The other rows carry the new name along, and the last line
  // shows that it was not stored either.
  expect(apply(Array.isArray(patch) ? patch : { name: 'New', ...patch })).toEqual({ ok: false, error });
  // This change is valid in itself; the agent does not own the campaign, and the answer is the
  // same as if there were none.
  expect(apply({ name: 'New' }, { agentId: 'other' })).toEqual({ ok: false, error: 'Campaign not found' });
  expect(db.getCampaign(campaignId)).toEqual(before);
});
