// Actions for a whole campaign, used on its card and in its workspace.

import { answerTo, type CampaignOverview, several } from '../../../shared/shared.ts';
import { confirmDialog, icon, isDone, type MenuItem, menuButton, showSimpleToast } from '../../kit/kit.ts';
import { dayAndDot, emailActionError, emailBook, readCampaigns, refreshEmails } from '../emails/emails.ts';
import { openCampaignAiEditModal } from './ai-edit.ts';
import { storeCampaign } from './edits.ts';
import { openEmailCampaign, showEmailCampaignHome } from './place.ts';

/**
 * Carries out the actions for a whole campaign, and builds the menu that offers some of them. An
 * action asks first where e-mails would be lost or go out late, then calls the backend, and stops
 * if that fails. Afterwards the campaigns are read again, so the views show what is stored and not
 * a local guess. The agent's id is taken from emailBook at the moment of the call.
 */
const scope = (campaignId: string) => ({ agentId: emailBook.agentId ?? '', campaignId });

/** Returns false if nothing has changed. */
export async function setRunning(campaign: CampaignOverview, isRunning: boolean): Promise<boolean> {
  const { id, source, next_activity: next } = campaign;
  // Only resuming can be overdue: with the next activity at 9:00 and a resume at 10:00 the user is
  // asked, while pausing goes ahead without a question. A date that cannot be parsed gives NaN,
  // which is never smaller, so it does not ask either.
  const isOverdue = isRunning && next && Date.parse(next) < Date.now();
  if (isOverdue && !(await confirmDialog(OVERDUE, { yes: 'Resume' }))) return false;
  if (!(await storeCampaign({ id, status: isRunning ? 'active' : 'paused' }))) return false;
  tarvo.trackEvent({
    event: isRunning ? 'outreach_campaign_resumed' : 'outreach_campaign_paused',
    properties: { campaign_id: id, source_mode: source || 'organic' },
  });
  await readCampaigns();
  return true;
}

const OVERDUE =
  'Some emails were planned for the time of the pause. They go out on the next days. If they have waited for many days, you are asked first. Resume?';

/**
 * The verb follows the count: 1 gives “has”, while 0 and 3 give “have”.
 */
export const missedText = ({ missed = 0, missed_since: since }: CampaignOverview): string =>
  `${several(missed, 'email')} ${missed === 1 ? 'has' : 'have'} waited since ${dayAndDot(since ?? '')}`;

export async function settleMissed(campaign: CampaignOverview, how: 'plan' | 'skip'): Promise<void> {
  const { id, missed = 0 } = campaign;
  const question = `Skip ${several(missed, 'email')}? Nobody gets them.`;
  // Only skipping is confirmed, since those e-mails are never sent; planning goes ahead at once.
  if (how === 'skip' && !(await confirmDialog(question, { yes: 'Skip all', danger: true }))) return;
  const answer = await answerTo(tarvo.settleMissedEmails({ ...scope(id), how }));
  if (!answer.ok) return emailActionError(answer);
  // Uses the number from the answer, as `missed` dates from the last reading and may have changed
  // since.
  showSimpleToast(`${several(answer.settled, 'email')} ${how === 'plan' ? 'planned' : 'skipped'}.`);
  await Promise.all([readCampaigns(), refreshEmails()]);
}

export async function duplicateEmailCampaign({ id }: CampaignOverview): Promise<void> {
  const answer = await answerTo(tarvo.duplicateEmailCampaign(scope(id)));
  if (!answer.ok) return emailActionError(answer);
  showSimpleToast('Campaign duplicated and paused.');
  // Awaited first, so that the copy is in the list before its workspace opens.
  await readCampaigns();
  await openEmailCampaign(answer.id);
}

export async function deleteEmailCampaign({ id, name }: CampaignOverview): Promise<void> {
  const question = `Delete “${name}”? Automation stops immediately. Its emails are deleted here, too, but whoever got one is remembered.`;
  if (!(await confirmDialog(question, { yes: 'Delete', danger: true }))) return;
  if (!(await isDone(tarvo.deleteEmailCampaign(scope(id))))) return;
  showSimpleToast('Campaign deleted.');
  // Leaves the workspace only if it shows the deleted campaign; deleting another one from its card
  // does not move the user.
  if (emailBook.campaignId === id) showEmailCampaignHome();
  await readCampaigns();
}

/** The menu of a campaign. `more` is shown above the common items. */
export function campaignMenu(campaign: CampaignOverview, label: string, more: MenuItem[] = []) {
  return menuButton(`campaign-${campaign.id}`, {
    content: icon('more'),
    label,
    look: 'icon-button quiet small',
    // A function, so the entries are put together when the menu asks for them.
    items: () => [
      ...more,
      { label: 'Edit with AI', icon: 'sparkle', run: () => openCampaignAiEditModal(campaign.id) },
      {
        label: 'Edit manually',
        icon: 'sliders',
        run: () => openEmailCampaign(campaign.id, 'settings'),
      },
      { label: 'Duplicate', icon: 'copy', run: () => duplicateEmailCampaign(campaign) },
      { label: 'Delete', icon: 'trash', danger: true, run: () => deleteEmailCampaign(campaign) },
    ],
  });
}
