// The card at the top of a profile, with the controls for this person. Controls elsewhere on the page belong
// to other people, so a click there could write to the wrong person.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { Label } from '../labels.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { type ActionState, type ControlLabel, deriveActionState, isLinkedInNavTarget } from './controls.ts';
import { navigate, RestrictionError, readRestriction, visit } from './navigation.ts';

/**
 * How long to wait for the controls. They appear after the person, who may be late as well. Some people have
 * no controls.
 */
const CONTROLS_MS = 4000;
const PERSON_MS = 8000;

/** A part of the page in which to look for controls. */
export interface Region {
  /** Selectors for the part. The first one that matches is used, or all of them if `all` is set. */
  within: string[];
  all?: boolean;
  controls: string;
}

/** Class names change, but the end of this id has stayed the same. */
const CARD: Region = {
  within: ['main [id$="Topcard"]', '[id$="Topcard"]', 'main .pv-top-card', 'main section', 'main'],
  controls: 'button, a, [role="button"]',
};

/** In a menu, any element can be a control, and can contain the element that handles the click. */
const MENU: Region = {
  within: ['[role="menu"]', '.artdeco-dropdown__content', '[data-radix-menu-content]'],
  all: true,
  controls: '[role="menuitem"], [role="button"], button, a, .artdeco-dropdown__item, [tabindex], span, div',
};

export interface ProfileActionState extends ActionState {
  degree: '1st' | '2nd' | '3rd' | 'out';
  /** The menu did not open, so nobody knows whether "Connect" is in it. */
  hasUnreadMenu?: true;
}

export interface TopCard extends ProfileActionState {
  /** The name as the page shows it. Conversations and invitations use the same one. */
  name: string;
}

export async function openProfile(page: Page, url: string, { isAwaited = false } = {}): Promise<void> {
  await visit(page, url, { isAwaited });
  // When the user is waiting, we do not stay on the page as long as a reader would. So wait until the card is
  // shown.
  if (isAwaited) {
    await waitFor(async () => (await readTopCard(page))?.name, { ms: PERSON_MS });
    await waitForControls(page);
  }
  const phrase = await readRestriction(page, { everywhere: true });
  if (phrase) throw new RestrictionError(phrase);
}

/** The card; undefined when the page has none. */
export async function readTopCard(page: Page): Promise<TopCard | undefined> {
  const card = await readPage(page, region, CARD);
  if (!card) return undefined;
  const degree = /\b(1st|2nd|3rd)\b/.exec(card.text)?.[0] as TopCard['degree'] | undefined;
  return { ...deriveActionState(card.labels), degree: degree ?? 'out', name: card.name };
}

/** Whether the site shows another page in place of a profile that no longer exists. */
export async function isGone(page: Page): Promise<boolean> {
  const headings = await readPage(page, (dom) => dom.findAll('h1, h2').map(dom.textOf).join('\n'));
  return /page doesn.t exist|profile (is |was )?not (found|available)/i.test(headings);
}

async function waitForControls(page: Page): Promise<void> {
  const hasControls = async () => {
    const { connectAvailable, pendingInvitation, messageAvailable } = (await readTopCard(page)) ?? {};
    return connectAvailable || pendingInvitation || messageAvailable;
  };
  await waitFor(hasControls, { ms: CONTROLS_MS, everyMs: 500 });
}

/** For some people, "Connect" is in a menu. So this also opens the menu, and closes it again. */
export async function readProfileActionState(page: Page): Promise<ProfileActionState> {
  await waitForControls(page);
  const card = await readTopCard(page);
  if (!card) {
    return { connectAvailable: false, pendingInvitation: false, messageAvailable: false, degree: 'out' };
  }
  const { name: _, ...state } = card;
  if (state.connectAvailable || state.pendingInvitation || state.degree === '1st') return state;
  const more = await findOnCard(page, 'linkedin.more-actions');
  if (!more) return state;
  await click(more);
  const look = async () => {
    const menu = await readPage(page, region, MENU);
    return menu && menu.labels.length > 0 && menu;
  };
  const menu = await waitFor(look, { ms: 3000 }).catch(() => undefined);
  await page.keyboard.press('Escape').catch(() => {});
  if (!menu) return { ...state, hasUnreadMenu: true };
  const { connectAvailable, pendingInvitation } = deriveActionState(menu.labels);
  return { ...state, connectAvailable, pendingInvitation };
}

/** The first control with this name that can be clicked. */
export const findIn = (page: Page, region: Region, name: Label): Promise<ElementHandle<Element> | null> =>
  findElement(page, findControl, region, name);

export const findOnCard = (page: Page, name: Label) => findIn(page, CARD, name);

export const click = (control: ElementHandle<Element>): Promise<void> =>
  control.evaluate((element) => (element as HTMLElement).click());

/** Clicks "Connect" on the card or in its menu. Resolves to false when there is none. */
export async function clickLinkedInConnect(page: Page): Promise<boolean> {
  const connect =
    (await findOnCard(page, 'linkedin.connect')) ?? (await findInMenu(page, 'linkedin.connect'));
  if (!connect) return false;
  const link = await connect.evaluate((element) =>
    element.hasAttribute('href') ? (element as HTMLAnchorElement).href : '',
  );
  await click(connect);
  await pause(1500);
  const hasDialog = await readPage(page, (dom) => dom.findAll('[role="dialog"]').some(dom.isVisible)).catch(
    () => false, // the page is already following the link
  );
  if (!hasDialog && isLinkedInNavTarget(link)) await navigate(page, link);
  return true;
}

async function findInMenu(page: Page, name: Label): Promise<ElementHandle<Element> | undefined> {
  const more = await findOnCard(page, 'linkedin.more-actions');
  if (!more) return undefined;
  await click(more);
  // In some layouts, the menu is part of the card.
  const look = async () =>
    (await findIn(page, MENU, name)) ?? (await findIn(page, { ...CARD, controls: MENU.controls }, name));
  return waitFor(look, { ms: 6000 });
}

/** The text and the controls of a part of the page. */
function region(dom: Dom, { within, all, controls }: Region) {
  const shown = within
    .map((selector) => dom.findAll(selector).filter(dom.isVisible))
    .filter(({ length }) => length > 0);
  const roots = all ? shown.flat() : shown.slice(0, 1).map(([first]) => first);
  const labels: ControlLabel[] = roots
    .flatMap((root) => dom.findAll(controls, root))
    .filter(dom.isVisible)
    .map((control) => ({ text: dom.textOf(control), ariaLabel: control.ariaLabel ?? '' }));
  const [root] = roots;
  if (!root) return undefined;
  return { labels, text: dom.textOf(root), name: dom.textOf(dom.find('h1', root) ?? dom.find('main h1')) };
}

function findControl(dom: Dom, { within, all, controls }: Region, name: Label): HTMLElement | null {
  const shown = within
    .map((selector) => dom.findAll(selector).filter(dom.isVisible))
    .filter(({ length }) => length > 0);
  const roots = all ? shown.flat() : shown.slice(0, 1).map(([first]) => first);
  const found = roots
    .flatMap((root) => dom.findAll(controls, root))
    .filter((one) => dom.isVisible(one) && !one.matches(':disabled, [aria-disabled="true"]'))
    .filter((one) => dom.says(one, name) === 'yes');
  // The elements around a link have the same text, but a click on them may do nothing.
  return (
    found.find((one) => one.matches('button, a, [role="menuitem"], [role="button"]')) ?? found[0] ?? null
  );
}
