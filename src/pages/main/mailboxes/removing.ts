// Deletes a mailbox. Campaigns and drafts that use it can be moved to another one.

import { type AccountUsage, answerTo, type EmailAccount, several } from '../../../shared/shared.ts';
import { chooseDialog, confirmDialog, showSimpleToast } from '../../kit/kit.ts';
import { mailboxesKnown, mailboxStored, nameOf, readMailboxes } from './accounts.ts';

/** Returns an error message: empty when it worked, undefined when the user has cancelled. */
export async function removeMailbox({ id: accountId }: EmailAccount): Promise<string | undefined> {
  const usage = await answerTo(tarvo.emailAccountUsage({ accountId }));
  // If it cannot be determined what uses the mailbox, or which others exist, it is not deleted.
  if (!usage.ok) return usage.error || 'Could not tell what still sends from this mailbox.';
  const others = (await readMailboxes()).filter(({ id }) => id !== accountId);
  if (mailboxesKnown() === 'failed') return 'Your sending accounts could not be read.';
  const choice = await ask(usage, others[0]);
  if (!choice) return undefined;

  const answer = await answerTo(tarvo.deleteEmailAccount({ accountId, force: true, ...choice }));
  if (!answer.ok) return answer.error || 'Could not remove the account.';
  showSimpleToast(answer.reassigned ? 'Account removed and its emails moved.' : 'Account removed.');
  await mailboxStored();
  return '';
}

async function ask(
  usage: AccountUsage,
  target: EmailAccount | undefined,
): Promise<{ reassignTo?: string } | undefined> {
  const what = attached(usage);
  const mayGo = async (question: string) =>
    (await confirmDialog(question, { yes: 'Remove', danger: true })) ? {} : undefined;
  if (!what) return mayGo('Remove this email account? Queued drafts stay, but sending from it stops.');
  if (!target) {
    return mayGo(
      `${what} still send from this mailbox and you have no other one. Remove it anyway? Those emails cannot send until you add a new account and pick it in their campaigns.`,
    );
  }
  const way = await chooseDialog(`${what} still send from this mailbox. Move them to "${nameOf(target)}"?`, {
    leave: 'Remove only',
    move: 'Move and remove',
  });
  if (way === 'move') return { reassignTo: target.id };
  return way && mayGo('Remove it and leave those emails without a sender?');
}

/** Such as "2 campaigns and 1 unsent draft"; empty when nothing uses the mailbox. */
export function attached({ campaigns, draftCount }: AccountUsage): string {
  const { length } = campaigns;
  return [length > 0 && several(length, 'campaign'), draftCount > 0 && several(draftCount, 'unsent draft')]
    .filter(Boolean)
    .join(' and ');
}
