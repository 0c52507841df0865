// What tells that an invitation is out. The site says it for a few seconds only, and takes the dialog away in any case.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { type InviteSignals, isInviteSentNotice } from './controls.ts';
import { RestrictionError, restrictionIn } from './navigation.ts';
import { readTopCard } from './top-card.ts';

const NOTICES = '.artdeco-toast-item, [role="alert"], [aria-live]';
const ROUNDS_MS = 24_000;
const EVERY_MS = 800;
/** Dialogs are drawn anew between two steps. */
const GONE_MS = 2000;

/** To be called before the click; `forgetNotices` ends it. */
export const watchNotices = (page: Page): Promise<void> => actOnPage(page, watch, NOTICES);
export const forgetNotices = (page: Page): Promise<void> => actOnPage(page, forget).catch(() => {});

/** What the page shows after the click on `button`, until something is certain. `field`: where the note stood. */
export async function seeWhatBecomes(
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

/** A button that went on as before has swallowed the click. */
const isUsedUp = (button: ElementHandle<Element>): Promise<boolean> =>
  button
    .evaluate(
      (element) => !element.isConnected || element.matches(':disabled') || !element.getClientRects().length,
    )
    .catch(() => true);

interface Watched {
  __tarvoInvite?: { toasts: string[]; dialogs: Map<Element, string>; observer: MutationObserver };
}

/** Notices are gone before a slow look comes round, so they are caught as they appear. */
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

/** What the site has said since then. */
function readSigns(dom: Dom, fields: string) {
  const { toasts = [], dialogs: before } = (window as Window & Watched).__tarvoInvite ?? {};
  const dialogs = dom
    .findAll('[role="dialog"]')
    .filter((dialog) => dom.isVisible(dialog) && !dom.find('textarea', dialog))
    .map((dialog) => (before?.get(dialog) === dom.textOf(dialog) ? '' : dom.textOf(dialog)));
  return { toasts, dialogs: dialogs.filter(Boolean), hasField: dom.findAll(fields).some(dom.isVisible) };
}
