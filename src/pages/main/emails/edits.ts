// What the user is doing with each e-mail: unsaved text, open panels, requests under way. It survives every
// drawing, and stays when the user moves to another row.

import type { EmailQueueItem } from '../../../shared/shared.ts';
import { isDone } from '../../kit/kit.ts';
import { keepOpenText } from '../open-text.ts';
import { book, changeEmail, emailChanged } from './known-emails.ts';

export interface Typed {
  subject: string;
  bodyText: string;
}

export type EmailWork = 'saving' | 'polishing' | 'deciding' | 'scheduling' | 'readdressing';

export interface UnderWay {
  /** Unsaved text; absent when there is none. */
  typed?: Partial<Typed>;
  /** Whether the next edit teaches; absent: as the agent's learning mode says. */
  teach?: boolean;
  work?: EmailWork;
  /** The text before the model polished it. */
  beforePolish?: string;
  /** Later drafts imitate this e-mail. */
  isReference?: boolean;
  /** A finished e-mail is shown in full. */
  isExpanded?: boolean;
  showsReasons?: boolean;
  showsEarlier?: boolean;
  /** The time in the schedule field, and a remark about it. */
  schedule?: { at: string; hint: string };
  /** The recipient's address while it is typed. */
  recipient?: string;
}

const all = new Map<string, UnderWay>();

export function underWayWith(id: string): UnderWay {
  return all.get(id) ?? {};
}

export function nowWith(id: string, changes: UnderWay): void {
  all.set(id, { ...all.get(id), ...changes });
  if ('typed' in changes) keepUntilStored(id);
  emailChanged(id);
}

const letGo = new Map<string, () => void>();

/** While an e-mail has unsaved text, it is not sent: the old words would go out. */
function keepUntilStored(id: string): void {
  const email = book.emails.get(id);
  if (email && isEdited(email)) {
    if (!letGo.has(id)) letGo.set(id, keepOpenText(email.agentId, id));
  } else {
    letGo.get(id)?.();
    letGo.delete(id);
  }
}

/** The text as it shows on the page. */
export function textOf({ id, subject, bodyText }: EmailQueueItem): Typed {
  return { subject, bodyText, ...underWayWith(id).typed };
}

export function isEdited(email: EmailQueueItem): boolean {
  const { subject, bodyText } = textOf(email);
  return subject.trim() !== email.subject.trim() || bodyText !== email.bodyText;
}

export function typeInto(id: string, changes: Partial<Typed>): void {
  nowWith(id, { typed: { ...underWayWith(id).typed, ...changes } });
}

/**
 * Stores unsaved text. Called before every decision, so that what goes out is what the user sees. False when
 * it was refused; the user was told.
 */
export async function storeEdit(id: string): Promise<boolean> {
  const email = book.emails.get(id);
  if (!email || !isEdited(email)) return true;
  const { typed } = underWayWith(id);
  const text = textOf(email);
  const [subject, bodyText] = [text.subject.trim(), text.bodyText];
  const request = tarvo.updateEmailDraft({ agentId: email.agentId, messageId: id, subject, bodyText });
  if (!(await isDone(request))) return false;
  changeEmail(id, { subject, bodyText });
  // The user may have gone on typing meanwhile.
  if (underWayWith(id).typed === typed) nowWith(id, { typed: undefined });
  return true;
}

/** Runs one request at a time for each e-mail, so that a second click does nothing. */
export async function working(id: string, work: EmailWork, run: () => Promise<unknown>): Promise<void> {
  if (underWayWith(id).work) return;
  nowWith(id, { work });
  try {
    await run();
  } finally {
    nowWith(id, { work: undefined });
  }
}
