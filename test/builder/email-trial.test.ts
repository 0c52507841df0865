/*
 * Checks the two requests of an email trial: finding a first person to write to, and rewriting the
 * draft for that person. The campaigns and messages are kept in a temporary store, while the
 * search and the rewriting are mocks that can change this store in the middle of a request. That
 * shows which records exist at which moment, and that a draft's state is looked at again after the
 * model has answered.
 */
import { expect, it, vi } from 'vitest';
import { createTrials } from '../../src/builder/builder.ts';
import type { Work } from '../../src/engine/engine.ts';
import type { OnboardingConfig } from '../../src/shared/shared.ts';
import { temporaryEmails } from '../email/store/temporary.ts';
import { testHost } from '../shell/host.ts';

const OB: OnboardingConfig = { agentId: 'a', personaName: 'Nora', messageGoal: 'A reply' };

function setup() {
  const { host } = testHost();
  const emails = temporaryEmails();
  // Every draft goes to the same person. Only the campaign and the agent differ, and these decide
  // who may rewrite it.
  const draftIn = (campaignId: string, agentId = 'a') =>
    emails.insertDraft({
      campaignId,
      agentId,
      prospectId: emails.upsertProspect({ email: 'mila@bakery.org' }),
      subject: 'Bread',
      bodyText: 'Hi',
    });
  // The search fails unless a test prepares one call, so later calls fall back to finding nobody.
  const findOne = vi.fn(async (_work: Work): Promise<object> => ({ ok: false, error: 'Nobody.' }));
  const rewrite = vi.fn(async () => ({ subject: 'Rye', text: 'Hello' }));
  const wishes: { options: { campaignId?: string } }[] = [];
  const handlers = createTrials(host, {
    modules: { 'email-outreach': { outreach: { findOne, rewrite } } },
    browser: { duringTrial: (work: (isLeft: () => boolean) => unknown) => work(() => false) },
    desk: {
      workFor: () => ({}),
      // Runs the task at once and records the options it was queued with, which is how a test sees
      // the campaign that was passed on.
      withPage(_agent: object, task: (work: object) => unknown, wish: (typeof wishes)[0]) {
        wishes.push(wish);
        return task({});
      },
    },
    emails,
  } as never);
  return {
    emails,
    draftIn,
    findOne,
    rewrite,
    wishes,
    find: (ob = OB) => handlers['find-trial-email-prospect']?.(ob, { via: 'app' }),
    again: (messageId: string) => handlers['regen-trial-email']?.({ ob: OB, messageId }, { via: 'app' }),
  };
}

it('creates a campaign for the first person, and none if nobody was found', async () => {
  const { emails, draftIn, findOne, wishes, find } = setup();
  expect(await find()).toEqual({ ok: false, error: 'Nobody.' });
  findOne.mockRejectedValueOnce(new Error('No browser.'));
  expect(await find()).toEqual({ ok: false, error: 'No browser.' });
  // Covers both failures above, the reported one and the thrown one: neither may leave an empty
  // campaign behind.
  expect(emails.listCampaigns('a')).toEqual([]);

  // The campaign is read from the store during the search, so it must be created before the search
  // starts. Otherwise the draft would have nothing to belong to.
  findOne.mockImplementationOnce(async () => {
    const [campaign] = emails.listCampaigns('a');
    return { ok: true, messageId: draftIn(campaign.id) };
  });
  const found = await find();
  const [{ id: campaignId, name, goal }] = emails.listCampaigns('a');
  expect(found).toMatchObject({ ok: true, campaignId, message: { subject: 'Bread', campaignId } });
  expect([name, goal]).toEqual(['Nora campaign', 'A reply']);
  // The next person is searched for in the same campaign, which is kept.
  await find({ ...OB, campaignId });
  expect(wishes.at(-1)?.options.campaignId).toBe(campaignId);
  // This second search fails too, but a campaign that was passed in is not removed with it.
  expect(emails.listCampaigns('a')).toHaveLength(1);
});

it('rewrites only its own drafts, and none that was sent meanwhile', async () => {
  const { emails, draftIn, rewrite, again } = setup();
  const campaignId = emails.createCampaign({ agentId: 'a', name: 'All' });
  const others = draftIn(emails.createCampaign({ agentId: 'b', name: 'All' }), 'b');
  expect(await again(others)).toEqual({ ok: false, error: 'Draft does not belong to this agent.' });

  const id = draftIn(campaignId);
  // Approval applies to the text that was read. Once the text is rewritten, the draft has to go
  // back to 'pending_review'.
  emails.setStatus(id, 'approved');
  expect(await again(id)).toEqual({ ok: true, subject: 'Rye', body: 'Hello' });
  expect(emails.getMessage(id)).toMatchObject({ subject: 'Rye', status: 'pending_review' });

  // The message is sent while the model is still writing. A check made only at the start would
  // overwrite the text of a sent message, so 'Rye' has to remain.
  rewrite.mockImplementationOnce(async () => {
    emails.setStatus(id, 'sent');
    return { subject: 'Oats', text: 'Hey' };
  });
  expect(await again(id)).toEqual({ ok: false, error: 'Draft is already sent' });
  expect(emails.getMessage(id)).toMatchObject({ subject: 'Rye' });
});
