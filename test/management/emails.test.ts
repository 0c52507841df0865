/*
 * Runs the e-mail routes of the management API against the real e-mail outreach, with a test mail
 * server and a temporary store behind them. Each test builds its own desk: a host with saved
 * agents, the e-mail module and an HTTP API over the module's handlers. Requests go through `api`
 * as an outside program would send them, while `ask` calls a handler directly as the app does.
 * Results are checked in the answers and also in the database, the agent store, the recorded
 * events or the delivered letters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createEmail, type EmailServices } from '../../src/email/email.ts';
import type { Agent, AnswerOf, Channel, Handler, Handlers, PayloadOf } from '../../src/shared/shared.ts';
import type { MailServer } from '../doubles/mail/mail.ts';
import { box } from '../email/sending/box.ts';
import { mailServer } from '../email/sending/setup.ts';
import { campaignIn, MAILBOX } from '../email/store/temporary.ts';
import { testHost } from '../shell/host.ts';
import { serve } from './api.ts';

const mail = mailServer();

const PROFILE = { id: 'a', platform: 'email-outreach', personaName: 'Ada' } as Agent;
const BUSINESS = {
  businessName: 'Pots',
  businessDescription: 'We sell kilns to people who make pots.',
  productUrl: 'pots.example',
  audience: 'Potters with a shop of their own',
};
const CAMPAIGN = { name: 'Spring', goal: 'A call', audience: BUSINESS.audience };

/** The API with the real e-mail outreach. */
async function emails(agents: Agent[] = [PROFILE]) {
  // The agents are saved before the e-mail module is created, so it finds them from the start. An
  // empty list gives a user without a business profile.
  const { host, store, events } = testHost();
  store.saveAgents(agents);
  // Only the services that these tests reach are given, hence the cast. A test that touches
  // another one finds it undefined and has to add it here.
  const email = createEmail(host, {
    secrets: box,
    env: {},
    isPaused: () => false,
    isSignedOut: () => false,
    isTextOpen: () => false,
    stopAgentScheduler() {},
    company: { generateIcpProfile: async () => ({ ok: false }) },
  } as unknown as EmailServices);
  // The module is shut down before its database is closed, because sending continues in the
  // background and could still write to it.
  onTestFinished(async () => {
    await email.shutDown();
    email.emailOutreachDb.close();
  });
  // `email.handlers` holds several groups of handlers. They are merged into one object keyed by
  // channel, which serves both the API and `ask`.
  const handlers: Handlers = Object.assign({}, ...email.handlers);
  const api = await serve(host, handlers);
  const db = email.emailOutreachDb;
  return {
    ...campaignIn(db),
    store,
    events,
    db,
    handlers,
    api: api.ask,
    // The type parameter ties payload and answer to the channel name. `via: 'app'` marks the call
    // as coming from the app itself, which lets a test do what the API refuses, such as entering a
    // password.
    ask: async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
      (await (handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>,
  };
}

type Desk = Awaited<ReturnType<typeof emails>>;

/** Adds a mailbox like the user. */
async function addMailbox({ ask }: Desk, { host, ports, password }: MailServer): Promise<string> {
  // The account signs in with its sender address and uses the ports with TLS from the first byte,
  // so both `Secure` flags must be true.
  const account = {
    ...MAILBOX,
    username: MAILBOX.fromEmail,
    smtpHost: host,
    smtpPort: ports.smtps,
    smtpSecure: true,
    imapHost: host,
    imapPort: ports.imaps,
    imapSecure: true,
    inboxEnabled: true,
  };
  const saved = await ask('email-save-account', { account, password });
  // Throwing here shows the module's own message instead of a confusing failure later in the test,
  // and it narrows the type so that `id` can be read.
  if (!saved.ok) throw new Error(saved.error);
  return saved.id;
}

test('a mailbox can be managed without its password', async () => {
  const desk = await emails();
  const { api } = desk;
  const id = await addMailbox(desk, mail());
  const path = `/email/accounts/${id}`;
  const listed = await api('GET', '/email/accounts');
  expect(listed).toMatchObject({
    accounts: [{ id, smtp: { verified: true, hasStoredCredential: true } }],
    credentialPolicy: 'Passwords are entered locally in Tarvo and are never returned through MCP.',
  });
  // Besides the changed account, the answer to an edit holds a test result for both sending and
  // reading mail.
  expect(await api('PATCH', path, { dailyCap: 20 })).toMatchObject({
    ok: true,
    account: { dailyCap: 20 },
    tests: { smtp: true, imap: true },
  });
  // `toEqual` allows no extra member, so this also proves that IMAP is left out when only `smtp`
  // is asked for.
  expect(await api('POST', `${path}/test`, { services: ['smtp'] })).toEqual({
    status: 200,
    ok: true,
    accountId: id,
    smtp: { ok: true },
  });
  expect(await api('POST', `${path}/sync`)).toEqual({ status: 200, ok: true });
  // Server and password can only be changed in the app, and the cap has to stay within 1 to 250. A
  // cap of 1000 is refused, not lowered to 250.
  for (const [change, error] of [
    [{ smtpHost: 'mail.evil.example' }, 'Change the mail server in Tarvo locally.'],
    [{ password: 'x' }, 'Credentials cannot be passed through MCP (password). Enter them in Tarvo locally.'],
    [{ dailyCap: 1000 }, 'dailyCap must be between 1 and 250'],
  ] as const) {
    expect(await api('PATCH', path, change)).toEqual({ status: 400, ok: false, error });
  }
  expect(await api('POST', `${path}/disconnect-imap`)).toEqual({ status: 200, ok: true });
  // Without `services` both protocols are tested. One failure turns the whole answer into status
  // 400, but the SMTP result is still reported on its own.
  expect(await api('POST', `${path}/test`)).toMatchObject({
    status: 400,
    smtp: { ok: true },
    imap: { ok: false },
  });
  for (const what of ['test', 'sync', 'disconnect-imap']) {
    expect(await api('POST', `/email/accounts/none/${what}`)).toMatchObject({ status: 400, ok: false });
  }
  const { password } = mail();
  // Neither the plain password nor its sealed form may appear in an answer.
  const secrets = [password, box.seal(password)];
  for (const secret of secrets)
    expect(JSON.stringify([listed, await api('GET', '/email/accounts')])).not.toContain(secret);
});

test('the answer with the e-mail queue says how many there are, and how to get all of them', async () => {
  const { api, draft } = await emails();
  for (const name of ['bo', 'cy', 'di']) draft(`${name}@pots.example`);
  const some = await api('GET', '/outreach/email?limit=2');
  expect(some).toMatchObject({ total: 3, next: expect.stringContaining('the newest 2 of 3') });
  // `next` names a full route with its `/v1` prefix. The expression keeps what follows the prefix,
  // which is the form `api` takes, so the hint is followed literally and must really return all
  // three drafts.
  const [, rest = ''] = /GET \/v1(\S+)/.exec(some.next) ?? [];
  const all = await api('GET', rest);
  expect(all.messages).toHaveLength(3);
  expect(all).not.toHaveProperty('next');
});

test('a given draft is sent with its latest text, approved or not, and only once', async () => {
  const desk = await emails();
  const { api, draft, db } = desk;
  await addMailbox(desk, mail());
  const { id } = draft('bo@pots.example');
  // The first id has spaces around it and still finds its draft, and the answer repeats it exactly
  // as given. The null subject doesn't stop the new text from being saved. The number 7 fails
  // alone, without undoing the other edit.
  const edits = [
    { messageId: ` ${id} `, subject: null, bodyText: 'Better' },
    { messageId: 7, subject: 'X' },
  ];
  expect(await api('PATCH', '/outreach/email', { agentId: 'a', edits })).toMatchObject({
    updated: [` ${id} `],
    failed: [{ messageId: 7, error: 'Draft not found' }],
  });
  const send = (messageIds: unknown[]) => api('POST', '/outreach/email/send', { agentId: 'a', messageIds });
  expect(await send([])).toMatchObject({ error: 'messageIds[] required. Name the drafts to send.' });
  const empty = draft('cy@pots.example', { bodyText: ' ' }).id;
  expect(await send([empty])).toMatchObject({
    failed: [{ messageId: empty, error: 'This email has no text.' }],
  });
  // The same id twice is reported as queued twice, and the unknown id between them doesn't stop
  // the others. The check of the letters below proves that only one e-mail leaves.
  expect(await send([id, 'none', id])).toMatchObject({
    queued: [id, id],
    failed: [{ messageId: 'none', error: 'Draft not found' }],
  });
  // The answer comes once the drafts are queued, before they are delivered, so the test has to
  // wait for the status.
  await vi.waitFor(() => expect(db.getMessage(id)?.status).toBe('sent'));
  const letters = await mail().letters('bo@pots.example');
  // Comparing the whole list checks two things at once: the edited text was used, and exactly one
  // letter arrived.
  expect(letters.map(({ text }) => text)).toEqual([expect.stringContaining('Better')]);
  expect(await send([id])).toMatchObject({ status: 400, error: 'Nothing queued to send: Draft is sent' });
});

test('a single draft can be edited, get another address, be planned and be skipped', async () => {
  const { api, draft, db, events } = await emails();
  const { id } = draft('bo@pots.example');
  const path = `/outreach/email/${id}`;
  const ask = (method: string, what = '', body = {}) => api(method, path + what, { agentId: 'a', ...body });
  const nothing = 'Nothing to update: pass subject, bodyText and/or recipientEmail';
  // An empty address and a null subject count as not passed, just like an empty body.
  for (const body of [{}, { recipientEmail: '' }, { subject: null }]) {
    expect(await ask('PATCH', '', body)).toEqual({ status: 400, ok: false, error: nothing });
  }
  // A text of spaces is an error, whereas the empty string below means that the text stays as it
  // is.
  expect(await ask('PATCH', '', { bodyText: ' ' })).toMatchObject({ error: 'An empty text is not saved.' });
  const text = db.getMessage(id)?.body_text;
  expect(await ask('PATCH', '', { subject: 'Pans', bodyText: '' })).toMatchObject({ ok: true });
  expect(db.getMessage(id)).toMatchObject({ subject: 'Pans', body_text: text });
  // A misspelled field is refused by name instead of being ignored. The time 9e12 is a valid date,
  // so only `body` can be the reason for the second refusal.
  const unknown = { status: 400, error: expect.stringContaining('Unknown: body.') };
  expect(await ask('PATCH', '', { subject: 'Kilns', body: 'New' })).toMatchObject(unknown);
  expect(await ask('POST', '/schedule', { whenMs: 9e12, body: 'New' })).toMatchObject(unknown);
  expect(await ask('PATCH', '', { subject: 5 })).toMatchObject({ error: '"subject" must be a text.' });
  // The subject is changed, although the address is refused.
  expect(await ask('PATCH', '', { subject: 'Kilns', recipientEmail: 'no address' })).toMatchObject({
    status: 400,
  });
  expect(await ask('PATCH', '', { recipientEmail: 'cy@pots.example' })).toMatchObject({
    ok: true,
    email: 'cy@pots.example',
  });
  // 'Kilns' comes from the request that was answered with status 400, since the last edit passed
  // only an address.
  expect(db.getMessage(id)).toMatchObject({ subject: 'Kilns', email: 'cy@pots.example' });
  expect(events.at(-1)).toEqual(['outreach-email-updated', { agentId: 'a', messageId: id }]);

  const approved = { messageIds: [id] };
  expect(await api('POST', '/outreach/email/approve', { agentId: 'a', ...approved })).toMatchObject({
    approved: [id],
  });
  // Taking the approval back returns the draft to `pending_review`, the state that the failed
  // schedules below must leave untouched.
  expect(await api('POST', '/outreach/email/unapprove', { agentId: 'a', messageId: id })).toMatchObject({
    unapproved: [id],
  });

  // 1e18 is a number but lies beyond the largest time a `Date` can hold, about 8.64e15 ms. Each
  // request also brings a new text, to show that a refused plan doesn't save it either.
  for (const whenMs of [undefined, 'next Monday', 1e18]) {
    expect(await ask('POST', '/schedule', { whenMs, bodyText: 'Hi' })).toMatchObject({ status: 400 });
  }
  expect(db.getMessage(id)).toMatchObject({ status: 'pending_review', body_text: 'Hello' });
  const soon = await ask('POST', '/schedule', { whenMs: Date.now() + 60_000, bodyText: 'Hi' });
  // The request asks for 60 seconds from now, but the planned time is more than 110 seconds away:
  // a time that is too close is moved back.
  expect(Date.parse(soon.scheduledAt)).toBeGreaterThan(Date.now() + 110_000);
  // This desk has no mailbox. The plan is accepted all the same, and `next` tells the program what
  // is still needed.
  expect(soon.next).toMatch(/^No email account/);
  const whenMs = Date.UTC(2099, 0, 1);
  // The time may also arrive as a string of digits.
  expect(await ask('POST', '/reschedule', { whenMs: String(whenMs) })).toMatchObject({
    scheduledAt: '2099-01-01T00:00:00.000Z',
  });
  // The e-mail keeps its planned time after an edit.
  await ask('PATCH', '', { bodyText: 'Hi Bo' });
  expect(db.getMessage(id)).toMatchObject({
    status: 'approved',
    body_text: 'Hi Bo',
    scheduled_at: '2099-01-01T00:00:00.000Z',
  });
  // Removing the plan makes the next call fail, because `reschedule` only moves a plan that
  // exists.
  expect(await ask('DELETE', '/schedule')).toEqual({ status: 200, ok: true });
  expect(await ask('POST', '/reschedule', { whenMs })).toMatchObject({
    error: 'This email is no longer scheduled',
  });
  expect(await api('POST', `${path}/skip`, { agentId: 'b' })).toMatchObject({
    error: 'Draft does not belong to this agent',
  });
  expect(await ask('POST', '/skip')).toEqual({ status: 200, ok: true });
  expect(await api('GET', '/outreach/email?agentId=a')).toMatchObject({
    messages: [{ id, status: 'skipped' }],
  });
});

test('the first campaign also creates its business profile, and a failed one creates nothing', async () => {
  // Starting without agents matters here: the first campaign has to create the profile itself.
  const { api, store, events } = await emails([]);
  const create = (body: object) => api('POST', '/email/campaigns', body);
  // A campaign given as plain text counts as one without a name. An id wins over a profile passed
  // with it, so the unknown 'a' is an error and not a reason to create one. The last case has a
  // valid profile but fails on the account, and must not leave that profile behind.
  for (const [body, error] of [
    [{}, 'campaign.name is required'],
    [{ campaign: 'Spring' }, 'campaign.name is required'],
    [{ campaign: CAMPAIGN }, 'businessProfile.businessName is required'],
    [
      { campaign: CAMPAIGN, businessProfileId: 'a', businessProfile: BUSINESS },
      'Business Profile not found.',
    ],
    [
      { campaign: { ...CAMPAIGN, emailAccountId: 'none' }, businessProfile: BUSINESS },
      'That sending account no longer exists. Pick another one.',
    ],
  ] as const) {
    expect(await create(body)).toEqual({ status: 400, ok: false, error });
    expect(store.loadAgents()).toEqual([]);
  }
  // The key is stored before the campaign is created, so that the check below can show it doesn't
  // reach the answer along with the new profile.
  store.saveDefaults({ ai: { aiProvider: 'openai', apiKey: 'sk-secret' } });
  const created = await create({ campaign: CAMPAIGN, businessProfile: BUSINESS });
  // A new campaign starts paused and with its research schedule off, so nothing runs until it is
  // started.
  expect(created).toMatchObject({
    ok: true,
    businessProfile: { personaName: 'Pots', isOutreachProfile: true },
    campaign: {
      id: created.campaignId,
      status: 'paused',
      settings: { researchSchedule: { enabled: false } },
    },
  });
  expect(created.nextSteps).toHaveLength(3);
  expect(JSON.stringify(created)).not.toContain('sk-secret');
  expect(events).toContainEqual(['calendar-updated', { agentsChanged: true }]);

  expect(await create({ campaign: CAMPAIGN, businessProfile: BUSINESS })).toMatchObject({
    error: 'A Business Profile already exists. Edit it separately or omit businessProfile.',
  });
  // With exactly one profile the id may be left out. Once PROFILE is added the choice is
  // ambiguous, and the id becomes required.
  expect(await create({ campaign: CAMPAIGN })).toMatchObject({ ok: true });
  store.saveAgents([...store.loadAgents(), PROFILE]);
  expect(await create({ campaign: CAMPAIGN })).toMatchObject({
    error: 'More than one Business Profile exists. Pass businessProfileId.',
  });
  expect(await create({ campaign: CAMPAIGN, businessProfileId: 'a' })).toMatchObject({
    businessProfile: { id: 'a' },
  });
});

test('people that another program added can be read page by page', async () => {
  const { api } = await emails();
  const people = ['Bo', 'Cy', 'Di'].map((name) => ({ name, email: `${name.toLowerCase()}@pots.example` }));
  const push = { businessProfileId: 'a', people, campaign: CAMPAIGN };
  // One push creates the campaign and adds its people. The id differs per run, so it is taken out
  // and used to read the list.
  const { campaignId, ...pushed } = await api('POST', '/email/lists/push', push);
  expect(pushed).toMatchObject({ received: 3, acceptedCount: 3 });
  expect(await api('GET', '/email/lists?businessProfileId=a')).toMatchObject({
    lists: [{ campaignId, total: 3 }],
  });
  // Reduces a page to its names in order and the cursor of the next page, where null means that
  // there is none.
  const read = async (query: string) => {
    const { rows, nextCursor } = await api('GET', `/email/lists/${campaignId}?${query}`);
    return [rows.map(({ contactName }: { contactName: string }) => contactName).join(' '), nextCursor];
  };
  // An unusable limit or cursor falls back to the default instead of failing. The cursor counts
  // rows: after two of three people it is 2, and reading from 2 gives the last one. A cursor far
  // past the end gives an empty page.
  expect(await read('limit=0&cursor=x')).toEqual(['Bo Cy Di', null]);
  expect(await read('limit=2')).toEqual(['Bo Cy', 2]);
  expect(await read('limit=2&cursor=2')).toEqual(['Di', null]);
  expect(await read('cursor=1e300')).toEqual(['', null]);
  // The empty entry between the commas does no harm. The three people are still pending, so
  // `drafted` alone finds nobody.
  expect(await read('statuses=drafted,,pending')).toEqual(['Bo Cy Di', null]);
  expect(await read('statuses=drafted')).toEqual(['', null]);
  for (const path of ['/email/lists', '/email/lists/none']) {
    expect(await api('GET', path)).toMatchObject({ status: 400, ok: false });
  }
  expect(await api('POST', '/email/lists/push', {})).toMatchObject({
    status: 400,
    error: 'Business Profile not found',
  });
});
