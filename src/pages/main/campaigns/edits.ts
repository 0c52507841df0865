// What the user has typed into the tabs of each campaign and not saved yet. It survives new readings and a
// change of tab: e-mails may go out every minute.

import type { CampaignInput, CampaignOverview } from '../../../shared/shared.ts';
import { type Form, isDone, showSimpleToast } from '../../kit/kit.ts';
import { emailBook, readCampaigns, selectedEmailCampaign } from '../emails/emails.ts';
import { isMailboxGone } from '../mailboxes/mailboxes.ts';
import { state } from '../state.ts';
import { CHANGES } from './changes.ts';
import { CARDS, type CampaignForm, type Card, storedForm } from './form.ts';

const typed = new Map<string, Partial<CampaignForm>>();

const listeners: (() => void)[] = [];

export function onCampaignEdit(listener: () => void): void {
  listeners.push(listener);
}

/** The profile whose campaigns are shown, as it is now. */
export const liveProfile = () => state.agentsMap.get(emailBook.agentId ?? '');

function stored(campaign: CampaignOverview): CampaignForm {
  const form = storedForm(campaign, liveProfile());
  // A mailbox that was removed shows as none.
  return isMailboxGone(form.emailAccountId) ? { ...form, emailAccountId: '' } : form;
}

/** The campaign as it shows on the page, with unsaved changes. */
export function campaignForm(campaign: CampaignOverview): Form<CampaignForm> {
  const { id } = campaign;
  return {
    name: 'campaign',
    values: { ...stored(campaign), ...typed.get(id) },
    change(changes) {
      typed.set(id, { ...typed.get(id), ...changes });
      for (const listener of listeners) listener();
    },
  };
}

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export function isEdited(campaign: CampaignOverview, card: Card): boolean {
  const changes = typed.get(campaign.id) ?? {};
  const now = stored(campaign);
  return CARDS[card].some((name) => name in changes && !same(changes[name], now[name]));
}

/** Drops unsaved changes, so that these fields show what is stored. */
function forget(id: string, isMeant: (name: keyof CampaignForm) => boolean): void {
  const left = Object.entries(typed.get(id) ?? {}).filter(([name]) => !isMeant(name as keyof CampaignForm));
  typed.set(id, Object.fromEntries(left));
  for (const listener of listeners) listener();
}

/** False when the change was refused; the user was told. */
export function storeCampaign(changes: CampaignInput & { id: string }): Promise<boolean> {
  return isDone(tarvo.saveEmailCampaign({ agentId: emailBook.agentId ?? '', campaign: changes }));
}

/** Runs a change that was not typed: in the fields that it changes, it replaces unsaved text. */
export async function changedElsewhere(id: string, change: () => Promise<boolean>): Promise<boolean> {
  const find = () => emailBook.campaigns.find((one) => one.id === id);
  const before = find();
  if (!(await change())) return false;
  await readCampaigns();
  const after = find();
  if (before && after) {
    const [was, is] = [stored(before), stored(after)];
    forget(id, (name) => !same(was[name], is[name]));
  }
  return true;
}

const DONE: Record<Card, string> = {
  sequence: 'Sequence saved.',
  sending: 'Schedule saved.',
  research: 'Research schedule saved.',
  strategy: 'Campaign saved.',
  account: 'Sending account saved. Emails that have not left yet send from it as well.',
};

export async function saveCard(card: Card): Promise<void> {
  const campaign = selectedEmailCampaign();
  if (!campaign) return;
  const { id } = campaign;
  const { values } = campaignForm(campaign);
  const changes = CHANGES[card](values, campaign);
  if (typeof changes === 'string') return showSimpleToast(changes);
  if (!(await storeCampaign({ id, ...changes }))) return;
  if (card === 'research') {
    const { researchSchedule, dailyProspectQuota } = changes.settings ?? {};
    tarvo.trackEvent({
      event: 'outreach_campaign_research_schedule_saved',
      properties: { campaign_id: id, enabled: researchSchedule?.enabled, quota: dailyProspectQuota },
    });
  }
  await readCampaigns();
  // The user may have gone on typing meanwhile.
  const now = typed.get(id) ?? {};
  const names: readonly string[] = CARDS[card];
  forget(id, (name) => names.includes(name) && now[name] === values[name]);
  showSimpleToast(DONE[card]);
}
