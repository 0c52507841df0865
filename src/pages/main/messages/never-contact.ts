// Adds a person to the do-not-contact list. Asks first, so that this does not happen by mistake.

import { answerTo, type OutreachMessage } from '../../../shared/shared.ts';
import { confirmDialog, showSimpleToast } from '../../kit/kit.ts';
import { decided } from '../queue/queue.ts';
import { teach } from './decisions.ts';
import { findMessage, keyOf } from './known-messages.ts';
import { refreshMessages } from './refresh.ts';

interface List {
  who: string;
  consequence: string;
  add(): Promise<{ ok: true } | { ok: false; error?: string }>;
}

/** Undefined for a site without such a list. */
function listFor({ platform, handle, displayName, profileUrl }: OutreachMessage): List | undefined {
  if (platform === 'twitter-dm') {
    return {
      who: `@${handle}`,
      consequence:
        'They go on your X do-not-contact list. Every X DM agent skips them from now on, and any queued draft for them is dropped.',
      add: () => answerTo(tarvo.addXSuppression({ input: handle })),
    };
  }
  if (platform !== 'linkedin-outreach') return undefined;
  // Several people can have the same name, so the whole address is used.
  const input = profileUrl || `https://www.linkedin.com/in/${encodeURIComponent(handle)}/`;
  return {
    who: displayName || handle,
    consequence:
      'They go on your LinkedIn do-not-contact list. Every LinkedIn agent skips them from now on, and this draft is dropped.',
    add: () => answerTo(tarvo.addLinkedinSuppression({ input })),
  };
}

export function canBeListed(message: OutreachMessage): boolean {
  return listFor(message) !== undefined;
}

export async function neverContact(id: number): Promise<void> {
  const message = findMessage(id);
  const list = message && listFor(message);
  if (!list) return;
  const { who, consequence, add } = list;
  const question = `Never contact ${who}?\n\n${consequence}`;
  if (!(await confirmDialog(question, { yes: 'Never contact', danger: true }))) return;
  const answer = await add();
  if (!answer.ok) return showSimpleToast(answer.error || 'Could not add them to the list.');
  decided(keyOf(id));
  // The person did not fit; nothing was wrong with the text.
  teach(message, { action: 'deleted', original: message.draft, teach: false });
  showSimpleToast(`${who} added to your do-not-contact list.`);
  await refreshMessages();
}
