// Invites a person to connect, with a note. The site shows the result only for a few seconds, and closes the
// dialog in any case. So several pieces of evidence are checked before an invitation counts as sent.

import type { ElementHandle, Page } from 'puppeteer-core';
import { emptyEditor, fillEditor } from '../editor.ts';
import type { SentMessage } from '../messages.ts';
import { type Outgoing, personGone, SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { plainSlug } from './account.ts';
import { classifyInviteConfirmation, type InviteSignals, isInviteShellUrl } from './controls.ts';
import { forgetNotices, waitForInviteResult, watchNotices } from './invitation-signs.ts';
import { assertPlace, navigate } from './navigation.ts';
import {
  click,
  clickLinkedInConnect,
  findIn,
  isGone,
  openProfile,
  readProfileActionState,
  readTopCard,
} from './top-card.ts';

export const MAX_IN_NOTE = 200;
const DIALOG = { within: ['[role="dialog"]'], all: true, controls: 'button' };
/** The dialog with the note. The page also contains other dialogs that are not visible. */
const NOTE_DIALOG = { ...DIALOG, within: ['[role="dialog"]:has(textarea)'] };
const NOTE_FIELD = 'textarea#custom-message, textarea[name="message"], [role="dialog"] textarea';

/** Throws when no invitation was sent. A `RestrictionError` means that the site restricts the account. */
export async function sendInvitation(
  page: Page,
  profileUrl: string,
  outgoing: Outgoing,
): Promise<SentMessage> {
  const text = outgoing.text.trim();
  if (!text || text.length > MAX_IN_NOTE) {
    throw new SendError(`LinkedIn connection notes must be 1 to ${MAX_IN_NOTE} characters`, 'length');
  }
  const sent = { finalText: text, conversationUrl: profileUrl };
  await openProfile(page, profileUrl);
  const profile = page.url();
  const card = await readTopCard(page);
  if (card?.pendingInvitation && !card.connectAvailable) return { ...sent, alreadySent: true };
  const field = await openNote(page);
  if (!(await fillEditor(page, field, text, ['type', 'type']))) {
    throw new SendError('Could not place the LinkedIn connection note', 'not-inserted');
  }
  const button = await waitFor(() => findIn(page, NOTE_DIALOG, 'linkedin.send-invitation'), { ms: 5000 });
  if (!button) throw new SendError('LinkedIn invitation Send button was unavailable', 'not-submitted');
  await watchNotices(page);
  try {
    assertPlace(page, placeOf(page, profile));
    await outgoing.release();
  } catch (error) {
    await emptyEditor(page, field).catch(() => {});
    throw error;
  }
  try {
    await click(button);
    const signals = await waitForInviteResult(page, button, NOTE_FIELD);
    const { verdict } = classifyInviteConfirmation(signals);
    if (verdict === 'confirmed') return sent;
    return await lookAgain(page, signals, sent, card?.name);
  } finally {
    await forgetNotices(page);
    await leaveInviteShell(page, profileUrl);
  }
}

/** Opens the empty field for a note from the person's profile. */
export async function openNote(page: Page): Promise<ElementHandle<Element>> {
  const card = await readTopCard(page);
  if (card?.degree === '1st' && !card.connectAvailable) {
    throw new SendError('Prospect is now connected. Regenerate this draft as a direct message', 'connected');
  }
  if (!(await clickLinkedInConnect(page))) {
    if (await isGone(page)) throw personGone(plainSlug(page.url()), 'LinkedIn');
    throw new SendError('Connect action is unavailable or an invitation is already pending', 'no-connect');
  }
  const addNote = await waitFor(() => findIn(page, DIALOG, 'linkedin.add-note'), { ms: 8000 });
  if (!addNote) {
    const dialog = await readPage(page, (dom) =>
      dom.findAll('[role="dialog"]').filter(dom.isVisible).map(dom.textOf).join(' '),
    );
    const error = /how do you know/i.test(dialog)
      ? 'LinkedIn asked how you know this person. Complete that prompt manually'
      : 'Add a note is unavailable. Confirm the account has Premium personalized invitations';
    throw new SendError(error, 'no-note');
  }
  await click(addNote);
  const findField = (dom: Dom, fields: string) => dom.findAll(fields).find(dom.isVisible);
  const field = await waitFor(() => findElement(page, findField, NOTE_FIELD), { ms: 8000 });
  if (!field) throw new SendError('Could not place the LinkedIn connection note', 'no-composer');
  return field;
}

/**
 * Checks the profile again. If the page shows no person, it is still possible that the invitation was sent.
 */
async function lookAgain(
  page: Page,
  signals: InviteSignals,
  sent: SentMessage,
  name: string | undefined,
): Promise<SentMessage> {
  const readAgain = async () => {
    await navigate(page, sent.conversationUrl, { settleMs: 5000 });
    if ((await readTopCard(page))?.name !== name) return null;
    const state = await readProfileActionState(page);
    return state.hasUnreadMenu ? null : state;
  };
  const reloadedState = await readAgain().catch(() => null);
  const { verdict } = classifyInviteConfirmation({ ...signals, reloadedState });
  if (verdict === 'confirmed') return sent;
  if (verdict === 'unsent' && reloadedState) {
    throw new SendError('The LinkedIn Send button did not respond. Nothing was sent', 'not-sent', {
      isRefused: true,
    });
  }
  return { ...sent, unconfirmed: true };
}

/**
 * The page on which to send the invitation: the profile, or a special page. That page may name another
 * person, and then the profile is used.
 */
function placeOf(page: Page, profile: string): string {
  if (!isInviteShellUrl(page.url())) return profile;
  const slug = new URL(page.url()).searchParams.get('vanityName');
  return slug && plainSlug(slug) !== plainSlug(profile) ? profile : page.url();
}

/**
 * Leaves the empty page. The invitation has already been handled, so an error here must not look like a
 * failed invitation.
 */
async function leaveInviteShell(page: Page, profileUrl: string): Promise<void> {
  if (!isInviteShellUrl(page.url())) return;
  await navigate(page, profileUrl).catch((error) =>
    console.warn(`[linkedin-outreach] could not leave the invite shell: ${error}`),
  );
}
