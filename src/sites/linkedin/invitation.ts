// Inviting a person to connect, with a note. The site tells only for a few seconds what became of an invitation, and
// takes the dialog away in any case, so several signs are looked for before anybody believes that it is out.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { emptyEditor, fillEditor } from '../editor.ts';
import type { SentMessage } from '../messages.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import {
  ADD_NOTE,
  type ControlName,
  classifyInviteConfirmation,
  type InviteSignals,
  isInviteSentNotice,
  isInviteShellUrl,
  SEND_INVITE,
} from './controls.ts';
import { navigate, RestrictionError, restrictionIn } from './navigation.ts';
import { click, clickLinkedInConnect, openProfile, readProfileActionState, readTopCard } from './top-card.ts';

export const MOST_IN_NOTE = 200;
const NOTE_FIELD = 'textarea#custom-message, textarea[name="message"], [role="dialog"] textarea';
const NOTICES = '.artdeco-toast-item, [role="alert"], [aria-live]';

const ROUNDS_MS = 24_000;
const EVERY_MS = 800;
/** Dialogs are drawn anew between two steps. */
const GONE_MS = 2000;

/** Throws when nothing is on its way, and a `RestrictionError` when the site answers with one. */
export async function sendInvitation(
  page: Page,
  profileUrl: string,
  outgoing: Outgoing,
): Promise<SentMessage> {
  const text = outgoing.text.trim();
  if (!text || text.length > MOST_IN_NOTE) {
    throw new SendError(`LinkedIn connection notes must be 1 to ${MOST_IN_NOTE} characters`, 'length');
  }
  const sent = { finalText: text, conversationUrl: profileUrl };
  await openProfile(page, profileUrl);
  const card = await readTopCard(page);
  if (card?.pendingInvitation && !card.connectAvailable) return { ...sent, alreadySent: true };
  const field = await openNote(page);
  if (!(await fillEditor(page, field, text, ['type', 'type']))) {
    throw new SendError('Could not place the LinkedIn connection note', 'not-inserted');
  }
  const { pathname } = new URL(page.url());
  const button = await waitFor(() => findElement(page, findInDialog, SEND_INVITE, true), { ms: 5000 });
  if (!button) throw new SendError('LinkedIn invitation Send button was unavailable', 'not-submitted');
  await actOnPage(page, watchNotices, NOTICES);
  try {
    // Whoever watches may have gone elsewhere meanwhile.
    if (new URL(page.url()).pathname !== pathname) {
      throw new SendError('The page shows somebody else by now. Draft kept.', 'other-person');
    }
    await outgoing.release();
  } catch (error) {
    await emptyEditor(page, field).catch(() => {});
    throw error;
  }
  try {
    await click(button);
    const signals = await look(page, button);
    const { verdict } = classifyInviteConfirmation(signals);
    if (verdict === 'confirmed') return sent;
    return await lookAgain(page, profileUrl, signals, sent);
  } finally {
    await actOnPage(page, forgetNotices).catch(() => {});
    await leaveInviteShell(page, profileUrl);
  }
}

/** Opens the empty field for a note, from the person's profile. */
export async function openNote(page: Page): Promise<ElementHandle<Element>> {
  const card = await readTopCard(page);
  if (card?.degree === '1st' && !card.connectAvailable) {
    throw new SendError('Prospect is now connected. Regenerate this draft as a direct message', 'connected');
  }
  if (!(await clickLinkedInConnect(page))) {
    throw new SendError('Connect action is unavailable or an invitation is already pending', 'no-connect');
  }
  const addNote = await waitFor(() => findElement(page, findInDialog, ADD_NOTE, false), { ms: 8000 });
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

/** What the page shows after the click, until something is certain. */
async function look(page: Page, button: ElementHandle<Element>): Promise<InviteSignals> {
  const signals: InviteSignals = {};
  let goneSince: number | undefined;
  async function isSettled(): Promise<boolean> {
    signals.clickTookEffect ||= await isUsedUp(button);
    const { toasts, dialogs, hasField } = await readPage(page, readSigns, NOTE_FIELD);
    const restriction = restrictionIn([...toasts, ...dialogs].join('\n'));
    if (restriction) throw new RestrictionError(restriction);
    signals.toastSeen = toasts.some(isInviteSentNotice);
    signals.pendingSeen = (await readTopCard(page))?.pendingInvitation;
    if (signals.toastSeen || signals.pendingSeen) return true;
    goneSince = hasField ? undefined : (goneSince ?? Date.now());
    if (goneSince === undefined || Date.now() - goneSince < GONE_MS) return false;
    // Whatever else the site says then is no good news.
    signals.dialogGone = toasts.length === 0 && dialogs.length === 0;
    return true;
  }
  const end = Date.now() + ROUNDS_MS;
  while (Date.now() < end) {
    await pause(EVERY_MS);
    try {
      if (await isSettled()) break;
    } catch (error) {
      // Any other failure is a page that is being replaced.
      if (error instanceof RestrictionError) throw error;
    }
  }
  return signals;
}

/** The profile itself knows best. A page that does not load proves nothing, and so the invitation may be out. */
async function lookAgain(
  page: Page,
  profileUrl: string,
  signals: InviteSignals,
  sent: SentMessage,
): Promise<SentMessage> {
  const reloadedState = await navigate(page, profileUrl, { settleMs: 5000 })
    .then(() => readProfileActionState(page))
    .catch(() => null);
  const { verdict } = classifyInviteConfirmation({ ...signals, reloadedState });
  if (verdict === 'confirmed') return sent;
  if (verdict === 'unsent' && reloadedState) {
    throw new SendError('The LinkedIn Send button did not respond. Nothing was sent', 'not-sent', {
      isRefused: true,
    });
  }
  return { ...sent, unconfirmed: true };
}

/** A button that went on as before has swallowed the click. */
const isUsedUp = (button: ElementHandle<Element>): Promise<boolean> =>
  button
    .evaluate(
      (element) => !element.isConnected || element.matches(':disabled') || !element.getClientRects().length,
    )
    .catch(() => true);

/** What became of the invitation is settled: a failure here must not look like one of the invitation. */
async function leaveInviteShell(page: Page, profileUrl: string): Promise<void> {
  if (!isInviteShellUrl(page.url())) return;
  await navigate(page, profileUrl).catch((error) =>
    console.warn(`[linkedin-outreach] could not leave the invite shell: ${error}`),
  );
}

/** The site keeps hidden dialogs ready. */
function findInDialog(dom: Dom, name: ControlName, hasField: boolean): HTMLElement | null {
  const fits = (pattern: string, text: string | null) =>
    new RegExp(pattern, 'i').test((text ?? '').replace(/\s+/g, ' ').trim());
  return (
    dom
      .findAll('[role="dialog"]')
      .filter((dialog) => dom.isVisible(dialog) && (!hasField || dom.find('textarea', dialog)))
      .flatMap((dialog) => dom.findAll('button', dialog))
      .filter((button) => dom.isVisible(button) && !button.matches(':disabled, [aria-disabled="true"]'))
      .find((button) => fits(name.text, dom.textOf(button)) || fits(name.ariaLabel, button.ariaLabel)) ?? null
  );
}

interface Watched {
  __tarvoInvite?: { toasts: string[]; dialogs: Map<Element, string>; observer: MutationObserver };
}

/** Notices are gone before a slow look comes round, so they are caught as they appear. */
const watchNotices: Action<[notices: string], void> = {
  run(dom, notices) {
    const toasts: string[] = [];
    const observer = new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        const element = node instanceof Element ? node : node.parentElement;
        const said = [element?.closest(notices), ...(element?.querySelectorAll(notices) ?? [])];
        toasts.push(...said.map((notice) => dom.textOf(notice)).filter(Boolean));
      }
    });
    const watched = window as Window & Watched;
    watched.__tarvoInvite?.observer.disconnect();
    const dialogs = new Map(dom.findAll('[role="dialog"]').map((dialog) => [dialog, dom.textOf(dialog)]));
    watched.__tarvoInvite = { toasts, dialogs, observer };
    observer.observe(document.body, { childList: true, subtree: true });
  },
};

const forgetNotices: Action<[], void> = {
  run() {
    const watched = window as Window & Watched;
    watched.__tarvoInvite?.observer.disconnect();
    delete watched.__tarvoInvite;
  },
};

/** What the site has said since then. */
function readSigns(dom: Dom, fields: string) {
  const { toasts = [], dialogs: before } = (window as Window & Watched).__tarvoInvite ?? {};
  const dialogs = dom
    .findAll('[role="dialog"]')
    .filter((dialog) => dom.isVisible(dialog) && !dom.find('textarea', dialog))
    .map((dialog) => (before?.get(dialog) === dom.textOf(dialog) ? '' : dom.textOf(dialog)));
  return { toasts, dialogs: dialogs.filter(Boolean), hasField: dom.findAll(fields).some(dom.isVisible) };
}
