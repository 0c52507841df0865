// Deletes the business profile if no campaign needs it.

import { answerTo } from '../../../shared/shared.ts';
import { confirmDialog, showSimpleToast } from '../../kit/kit.ts';
import { emailBook, readCampaigns, showEmailAgent } from '../emails/emails.ts';
import { readAgents } from '../state.ts';
import { outreachProfileDisplayName } from './name.ts';
import { outreachProfile } from './profile.ts';

/**
 * Deletes the profile after two checks: mayDelete looks at the campaigns loaded in emailBook, and
 * the backend can still refuse. The text is also the tip of the disabled delete buttons on the
 * card and in the modal.
 */
export const NEEDED = 'Delete all campaigns before deleting this profile.';

export function mayDelete(): boolean {
  return emailBook.campaigns.length === 0;
}

/** True when the profile was deleted. */
export async function deleteOutreachProfile(): Promise<boolean> {
  const profile = outreachProfile();
  if (!profile) return false;
  // Reads the campaigns again, since a refusal can mean that the loaded list is out of date and
  // mayDelete with it. The result is false, so callers can return it directly.
  const refused = async (why: string) => {
    showSimpleToast(why);
    await readCampaigns();
    return false;
  };
  if (!mayDelete()) return refused(NEEDED);
  const name = outreachProfileDisplayName(profile.personaName);
  const question = `Delete “${name}”? You can create a new Business Profile anytime.`;
  if (!(await confirmDialog(question, { yes: 'Delete', danger: true }))) return false;
  const answer = await answerTo(tarvo.deleteOutreachProfile(profile.id));
  if (!answer.ok) return refused(answer.error || 'Could not delete the Business Profile.');
  await readAgents();
  await showEmailAgent();
  showSimpleToast('Business Profile deleted.');
  return true;
}
