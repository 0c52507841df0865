// The options for selecting a mailbox in a campaign or the business profile.

import { mailboxes, nameOf } from './accounts.ts';

type Choice = [value: string, text: string];

export function mailboxChoices(): Choice[] {
  const all = mailboxes();
  if (all.length === 0) return [['', 'No sending account connected yet']];
  return [
    ['', 'Choose a sending account'],
    ...all.map((account): Choice => {
      const isVerified = account.verified_at !== null;
      return [account.id, `${nameOf(account)}${isVerified ? '' : ' (needs verification)'}`];
    }),
  ];
}
