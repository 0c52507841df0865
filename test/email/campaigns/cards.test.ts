// What the card of a campaign says while something is in its way.

import { expect, test, vi } from 'vitest';
import { outlookText } from '../../../src/pages/main/campaigns/outlook.ts';
import type { Agent } from '../../../src/shared/shared.ts';
import { at } from '../store/temporary.ts';
import { campaignsAt } from './setup.ts';

// The rest of the workspace needs a window.
vi.mock('../../../src/pages/main/emails/emails.ts', () => import('../../../src/pages/main/emails/times.ts'));

type Desk = ReturnType<typeof campaignsAt>;

/**
 * Every agent gets the changes, so the one that owns the campaign is among them.
 */
const changeProfile = ({ store }: Desk, changes: Partial<Agent>) =>
  store.saveAgents(store.loadAgents().map((agent) => ({ ...agent, ...changes })));

const LOOKS = 'Looks for people tomorrow at 2:00 AM, or as soon as this computer is on after that.';

// Each row names an obstacle, brings it about on a fresh desk, and gives the full text expected on
// the card.
test.each<[string, (desk: Desk) => void, string]>([
  ['nothing', () => {}, `active: ${LOOKS}`],
  [
    'its model is away',
    (desk) => changeProfile(desk, { idleReason: 'Ollama does not answer. Start it.', wayOut: 'model' }),
    `Ollama does not answer. Start it. (model): ${LOOKS}`,
  ],
  [
    'the last search found nobody',
    ({ db, campaignId }) => db.recordSearch(campaignId, 'Nobody fits.'),
    `active: ${LOOKS} The last search brought nobody new.`,
  ],
  [
    'all its agents are paused',
    (desk) => changeProfile(desk, { pausedAt: 1 }),
    'active: Waits until you resume automation.',
  ],
  [
    'the user has paused it',
    ({ db, campaignId }) => db.updateCampaign(campaignId, { status: 'paused' }),
    'paused: ',
  ],
  [
    'its people of the day are found',
    ({ draft }) => {
      for (let person = 0; person < 10; person++) draft(`p${person}@pots.example`);
    },
    'active: Has its 10 people of today. Goes on tomorrow at 2:00 AM.',
  ],
  [
    'its review queue is full',
    ({ draft }) => {
      // Thirty drafts also exceed the ten people of the day, but the card speaks of the full
      // queue, since only the user can clear it.
      for (let person = 0; person < 30; person++) draft(`p${person}@pots.example`);
    },
    'active: Waits for you: 30 first emails to review. Then it looks for more people.',
  ],
  [
    'its mailbox cannot keep up with what is planned',
    ({ db, draft, mailbox }) => {
      mailbox('ada@pots.example');
      // The card has to name the later of these two days, 12 March.
      for (const day of ['03', '12']) {
        db.setSchedule(draft(`p${day}@pots.example`).id, `2026-03-${day}T10:00:00.000Z`, true);
      }
    },
    `active: ${LOOKS} ada@pots.example sends 50 a day at most, so the last planned email leaves Mar 12.`,
  ],
])('in the way: %s', async (_what, bring, card) => {
  // The sentences above depend on this time. It is 1 PM, so 2:00 AM has passed and the next search
  // is "tomorrow". The time has no zone and is therefore local.
  at(Date.parse('2026-03-02T13:00:00'));
  const desk = campaignsAt();
  bring(desk);
  const answer = await desk.campaigns('email-list-campaigns', { agentId: 'a' });
  // A failed answer leaves `campaign` undefined, and the next line then throws.
  const [campaign] = answer.ok ? answer.campaigns : [];
  const { need } = campaign.outlook ?? {};
  // What the user has to do replaces the status in front of the colon, as in "Ollama does not
  // answer. Start it. (model)". For a paused campaign nothing follows the colon.
  expect(`${need ? `${need.reason} (${need.wayOut})` : campaign.status}: ${outlookText(campaign)}`).toBe(
    card,
  );
});
