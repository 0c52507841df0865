// Unsaved changes in the tabs of each campaign. They survive updates and switching tabs, since e-mails may be
// sent every minute.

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

/** The current version of the profile whose campaigns are shown. */
export const liveProfile = () => state.agentsMap.get(emailBook.agentId ?? '');

function stored(campaign: CampaignOverview): CampaignForm {
  const form = storedForm(campaign, liveProfile());
  // A deleted mailbox is shown as "none".
  return isMailboxGone(form.emailAccountId) ? { ...form, emailAccountId: '' } : form;
}

/** The campaign as shown on the page, including unsaved changes. */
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

/** Discards unsaved changes, so that these fields show the stored values. */
function forget(id: string, isMeant: (name: keyof CampaignForm) => boolean): void {
  const left = Object.entries(typed.get(id) ?? {}).filter(([name]) => !isMeant(name as keyof CampaignForm));
  typed.set(id, Object.fromEntries(left));
  for (const listener of listeners) listener();
}

/** False when the change was refused. The user has been told. */
export function storeCampaign(changes: CampaignInput & { id: string }): Promise<boolean> {
  return isDone(tarvo.saveEmailCampaign({ agentId: emailBook.agentId ?? '', campaign: changes }));
}

/** For a change that the user did not type. It replaces unsaved text in the fields that it changes. */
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
  // The user may have continued typing in the meantime.
  const now = typed.get(id) ?? {};
  const names: readonly string[] = CARDS[card];
  forget(id, (name) => names.includes(name) && now[name] === values[name]);
  showSimpleToast(DONE[card]);
}
