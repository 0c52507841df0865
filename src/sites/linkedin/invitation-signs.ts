// Evidence that an invitation was sent. The site says so only for a few seconds, and closes the dialog in any
// case.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { type InviteSignals, isInviteSentNotice } from './controls.ts';
import { RestrictionError, restrictionIn } from './navigation.ts';
import { readTopCard } from './top-card.ts';

const NOTICES = '.artdeco-toast-item, [role="alert"], [aria-live]';
const ROUNDS_MS = 24_000;
const EVERY_MS = 800;
/** How long the dialog must be gone. It also disappears for a moment between two steps. */
const GONE_MS = 2000;

/** Call this before the click. `forgetNotices` ends it. */
export const watchNotices = (page: Page): Promise<void> => actOnPage(page, watch, NOTICES);
export const forgetNotices = (page: Page): Promise<void> => actOnPage(page, forget).catch(() => {});

/**
 * What the page shows after the click on `button`. Waits until the result is clear. `field` contained the
 * note.
 */
export async function waitForInviteResult(
  page: Page,
  button: ElementHandle<Element>,
  field: string,
): Promise<InviteSignals> {
  const signals: InviteSignals = {};
  let goneSince: number | undefined;
  async function isSettled(): Promise<boolean> {
    signals.clickTookEffect ||= await isUsedUp(button);
    const { toasts, dialogs, hasField } = await readPage(page, readSigns, field);
    const restriction = restrictionIn([...toasts, ...dialogs].join('\n'));
    if (restriction) throw new RestrictionError(restriction);
    signals.toastSeen = toasts.some(isInviteSentNotice);
    signals.pendingSeen = (await readTopCard(page))?.pendingInvitation;
    if (signals.toastSeen || signals.pendingSeen) return true;
    goneSince = hasField ? undefined : (goneSince ?? Date.now());
    if (goneSince === undefined || Date.now() - goneSince < GONE_MS) return false;
    // Any other notice of the site means that something went wrong.
    signals.dialogGone = toasts.length === 0 && dialogs.length === 0;
    return true;
  }
  const end = Date.now() + ROUNDS_MS;
  while (Date.now() < end) {
    await pause(EVERY_MS);
    try {
      if (await isSettled()) break;
    } catch (error) {
      // Any other error means that the page is being replaced.
      if (error instanceof RestrictionError) throw error;
    }
  }
  return signals;
}

/** Whether the button is gone or disabled. If it is not, the click had no effect. */
const isUsedUp = (button: ElementHandle<Element>): Promise<boolean> =>
  button
    .evaluate(
      (element) => !element.isConnected || element.matches(':disabled') || !element.getClientRects().length,
    )
    .catch(() => true);

interface Watched {
  __tarvoInvite?: { toasts: string[]; dialogs: Map<Element, string>; observer: MutationObserver };
}

/** Records notices when they appear, since they are gone again before the next check. */
const watch: Action<[notices: string], void> = {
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

const forget: Action<[], void> = {
  run() {
    const watched = window as Window & Watched;
    watched.__tarvoInvite?.observer.disconnect();
    delete watched.__tarvoInvite;
  },
};

/** The site's notices since `watchNotices` was called. */
function readSigns(dom: Dom, fields: string) {
  const { toasts = [], dialogs: before } = (window as Window & Watched).__tarvoInvite ?? {};
  const dialogs = dom
    .findAll('[role="dialog"]')
    .filter((dialog) => dom.isVisible(dialog) && !dom.find('textarea', dialog))
    .map((dialog) => (before?.get(dialog) === dom.textOf(dialog) ? '' : dom.textOf(dialog)));
  return { toasts, dialogs: dialogs.filter(Boolean), hasField: dom.findAll(fields).some(dom.isVisible) };
}
