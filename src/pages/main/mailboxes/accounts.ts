// The page's copy of the mailboxes.

import { answerTo, type EmailAccount, type ListedEmailAccount } from '../../../shared/shared.ts';

/** A sync sends several events in a short time, which lead to a single update. */
const AFTER_BURST = 250;

const book = { all: [] as readonly ListedEmailAccount[], hasFailed: false, isRead: false };

/** The mailboxes in the order in which they were added. */
export function mailboxes(): readonly ListedEmailAccount[] {
  return book.all;
}

export function mailboxesKnown(): 'not yet' | 'failed' | 'known' {
  if (book.hasFailed) return 'failed';
  return book.isRead ? 'known' : 'not yet';
}

export function mailboxWith(id: unknown): ListedEmailAccount | undefined {
  return book.all.find((one) => one.id === id);
}

/** True for a mailbox that is selected somewhere but was deleted. */
export function isMailboxGone(id: string | null | undefined): boolean {
  return Boolean(id) && mailboxesKnown() === 'known' && !mailboxWith(id);
}

let reads = 0;

/** If several requests are running, only the result of the last one is used. */
export async function readMailboxes(): Promise<readonly ListedEmailAccount[]> {
  const read = ++reads;
  const answer = await answerTo(tarvo.listEmailAccounts());
  if (read !== reads) return book.all;
  Object.assign(book, { all: answer.ok ? answer.accounts : [], hasFailed: !answer.ok, isRead: true });
  for (const listener of readListeners) listener();
  return book.all;
}

const readListeners: (() => void)[] = [];

/** Called whenever the mailboxes were loaded. */
export function onMailboxes(listener: () => void): void {
  readListeners.push(listener);
}

const storedListeners: (() => void)[] = [];

/** Called after the user has changed, added or deleted a mailbox. */
export function onMailboxStored(listener: () => void): void {
  storedListeners.push(listener);
}

export async function mailboxStored(): Promise<void> {
  await readMailboxes();
  for (const listener of storedListeners) listener();
}

export function startMailboxes(): void {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  tarvo.onEmailInboxStatus(() => {
    clearTimeout(waiting);
    waiting = setTimeout(readMailboxes, AFTER_BURST);
  });
}

export function nameOf({ label, from_email: address }: Pick<EmailAccount, 'label' | 'from_email'>): string {
  return label || address || 'Sending account';
}

/** Whether replies to this mailbox would be noticed. Follow-ups need this. */
export function isProtected(account: Pick<EmailAccount, 'inbox_enabled' | 'inbox_status'>): boolean {
  return Boolean(account.inbox_enabled) && account.inbox_status === 'ready';
}

const STATUS: Partial<Record<EmailAccount['inbox_status'], string>> = {
  syncing: '↻ Checking missed replies',
  ready: '✓ Reply protection active',
  reconnect: '⚠ Reconnect Google',
};

export function inboxStatusLabel(account?: Pick<EmailAccount, 'inbox_enabled' | 'inbox_status'>): string {
  if (!account?.inbox_enabled) return '○ Inbox disconnected';
  return STATUS[account.inbox_status] ?? '⚠ Inbox needs attention';
}
