// What the user is doing with each e-mail: unsaved text, open panels, running requests. Not affected by
// drawing the page again or by moving to another row.

import type { EmailQueueItem } from '../../../shared/shared.ts';
import { isDone } from '../../kit/kit.ts';
import { keepOpenText } from '../open-text.ts';
import { book, changeEmail, emailsChanged } from './known-emails.ts';

export interface Typed {
  subject: string;
  bodyText: string;
}

export type EmailWork = 'saving' | 'polishing' | 'deciding' | 'scheduling' | 'readdressing';

export interface UiState {
  /** Unsaved text; absent when there is none. */
  typed?: Partial<Typed>;
  /** Whether the agent learns from the next edit. Absent: depends on its learning mode. */
  teach?: boolean;
  work?: EmailWork;
  /** The text from before the model has polished it. */
  beforePolish?: string;
  /** The agent uses this e-mail as an example for later drafts. */
  isReference?: boolean;
  /** Whether a finished e-mail is shown in full. */
  isExpanded?: boolean;
  showsReasons?: boolean;
  showsEarlier?: boolean;
  /** The time in the field, and a remark about it. */
  schedule?: { at: string; hint: string };
  /** The recipient's address while the user is typing it. */
  recipient?: string;
}

const all = new Map<string, UiState>();

export function uiStateOf(id: string): UiState {
  return all.get(id) ?? {};
}

export function setUiState(id: string, changes: UiState): void {
  all.set(id, { ...all.get(id), ...changes });
  if ('typed' in changes) keepUntilStored(id);
  emailsChanged([id]);
}

const letGo = new Map<string, () => void>();

/** While an e-mail has unsaved text, it must not be sent, since the old text would be used. */
function keepUntilStored(id: string): void {
  const email = book.emails.get(id);
  if (email && isEdited(email)) {
    if (!letGo.has(id)) letGo.set(id, keepOpenText(email.agentId, id));
  } else {
    letGo.get(id)?.();
    letGo.delete(id);
  }
}

/** The text as shown on the page. */
export function textOf({ id, subject, bodyText }: EmailQueueItem): Typed {
  return { subject, bodyText, ...uiStateOf(id).typed };
}

export function isEdited(email: EmailQueueItem): boolean {
  const { subject, bodyText } = textOf(email);
  return subject.trim() !== email.subject.trim() || bodyText !== email.bodyText;
}

export function typeInto(id: string, changes: Partial<Typed>): void {
  setUiState(id, { typed: { ...uiStateOf(id).typed, ...changes } });
}

/**
 * Saves unsaved text. Called before every decision, so that what is sent is what the user sees. False when it
 * was refused; the user has been told.
 */
export async function storeEdit(id: string): Promise<boolean> {
  const email = book.emails.get(id);
  if (!email || !isEdited(email)) return true;
  const { typed } = uiStateOf(id);
  const text = textOf(email);
  const [subject, bodyText] = [text.subject.trim(), text.bodyText];
  const request = tarvo.updateEmailDraft({ agentId: email.agentId, messageId: id, subject, bodyText });
  if (!(await isDone(request))) return false;
  changeEmail(id, { subject, bodyText });
  // The user may have continued typing in the meantime.
  if (uiStateOf(id).typed === typed) setUiState(id, { typed: undefined });
  return true;
}

/** Runs one request at a time for each e-mail, so that a second click does nothing. */
export async function working(id: string, work: EmailWork, run: () => Promise<unknown>): Promise<void> {
  if (uiStateOf(id).work) return;
  setUiState(id, { work });
  try {
    await run();
  } finally {
    setUiState(id, { work: undefined });
  }
}
