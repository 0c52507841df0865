// The conversation with one person. It is a panel in the current page, or a page of its own.

import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import { type Conversation, type ConversationView, settledView } from '../messages.ts';
import { personGone, SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled, waitForElement } from '../settled.ts';
import { personAt, profileUrl } from './addresses.ts';
import { type Bubble, type ConversationFacts, classifyConversationSnapshot } from './conversation.ts';
import { isLoginPage, open } from './navigation.ts';

/** Editors for messages, not for comments or searches. The one in the panel has no label at all. */
const COMPOSERS = [
  'textarea[aria-label*="Message" i]',
  'textarea[placeholder*="Message" i]',
  '[contenteditable="true"][role="textbox"][aria-label*="Message" i]',
  '[contenteditable="true"][role="textbox"][data-lexical-editor="true"]',
].join(', ');

const DRAW_MS = 2500;
const BUTTON_MS = 4000;
const PANEL_MS = 9000;

export interface InstagramChat extends ConversationView, ConversationFacts {
  bubbles: Bubble[];
  url: string;
}

export interface InstagramConversation extends Conversation {
  read(): Promise<InstagramChat | undefined>;
}

/** Opens the person's profile, from which every conversation is started. */
export async function openPerson(page: Page, handle: string): Promise<void> {
  await open(page, profileUrl(normHandle(handle)), DRAW_MS + Math.random() * 1500);
  if (isLoginPage(page)) throw new SendError('Instagram asks for a login. Draft kept.', 'login_required');
  await waitForElement(page, 'main :is(h1, h2)');
}

/**
 * Opens the conversation from the person's profile. `closed`: the person accepts no messages; `unread`: the
 * page shows too little to decide. Throws when the account no longer exists, and when the site opens a
 * conversation with somebody else.
 */
export async function openConversation(
  page: Page,
  handle: string,
): Promise<{ conversation: InstagramConversation; chat: InstagramChat } | 'closed' | 'unread'> {
  if (!(await waitFor(() => clickMessage(page), { ms: BUTTON_MS, everyMs: 1000 }))) {
    const { shown, isGone } = await readPage(page, (dom) => {
      const shown = dom.textOf(dom.find('main')).toLowerCase();
      return { shown, isGone: dom.says(shown, 'instagram.gone') === 'yes' };
    });
    if (shown.includes(normHandle(handle))) return 'closed';
    if (isGone) throw personGone(`@${normHandle(handle)}`, 'Instagram');
    return 'unread';
  }
  const conversation = conversationWith(page, handle);
  // The panel may appear late. If we did not wait, it would seem that the person accepts no messages.
  const isOpen = await waitFor(() => conversation.read(), { ms: PANEL_MS, everyMs: 750 });
  return isOpen ? { conversation, chat: await settledView(page, conversation) } : 'unread';
}

export function conversationWith(page: Page, handle: string): InstagramConversation {
  const person = normHandle(handle);
  return {
    person: `@${person}`,
    async read() {
      const panel = await readSettled(page, readPanel, COMPOSERS);
      const { hasComposer, written, bubbles, links, url, notices } = panel;
      if (!hasComposer) return undefined;
      const named = links.map(personAt).filter(Boolean);
      // If the panel does not show a name, it belongs to the profile on the page below it.
      const people = named.length > 0 ? named : [personAt(url)];
      if (people.some((other) => other !== person)) {
        throw new SendError('The open conversation belongs to someone else. Draft kept.', 'other-person');
      }
      return {
        messages: bubbles.map(({ text }) => text),
        written,
        bubbles,
        url,
        notices,
        ...classifyConversationSnapshot({ hasComposer, bubbles }),
      };
    },
    findEditor: () => findElement(page, findComposer, COMPOSERS),
    ways: [(_page, editor) => editor.press('Enter')],
    errors: { notInserted: 'Could not place the Instagram draft in the composer' },
    tooMuch: {
      words: /try again later|action blocked/,
      error: 'Instagram wants this account to write less for now',
    },
    async reload() {
      await openPerson(page, person);
      await openConversation(page, person);
    },
  };
}

/** Sends a real mouse click, so that the editor which opens gets the focus. */
async function clickMessage(page: Page): Promise<boolean> {
  const control = await findElement(page, messageControl);
  await control?.click();
  return control !== null;
}

function messageControl(dom: Dom): HTMLElement | undefined {
  return dom
    .findAll('button, a, [role="button"]', dom.find('main') ?? document.body)
    .find((control) => dom.isVisible(control) && dom.says(control, 'instagram.message') === 'yes');
}

const findComposer = (dom: Dom, composers: string) => dom.findAll(composers).find(dom.isVisible);

interface Panel {
  hasComposer: boolean;
  written: string;
  /** Oldest first. */
  bubbles: Bubble[];
  /** The links in the header of the conversation. */
  links: string[];
  url: string;
  /** Notices that the site shows above the page. */
  notices: string;
}

/** The user's messages are on the right, and those of others on the left. Nothing else distinguishes them. */
function readPanel(dom: Dom, composers: string): Panel {
  const url = location.href;
  const main = dom.find('main');
  const composer = dom.findAll(composers).find(dom.isVisible);
  const around: HTMLElement[] = [];
  for (let one = composer?.parentElement; one && one !== document.body; one = one.parentElement) {
    around.push(one);
  }
  const areaOf = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    return width * height;
  };
  const docked = around.filter((one) => !main || !(main.contains(one) || one.contains(main)));
  const largest = Math.max(0, ...docked.map(areaOf));
  const isPage = /^\/direct(\/|$)/.test(location.pathname);
  const panel = isPage ? main : docked.find((one) => largest > 0 && areaOf(one) === largest);
  if (!composer || !panel)
    return { hasComposer: false, written: '', bubbles: [], links: [], url, notices: '' };

  const { left, width } = panel.getBoundingClientRect();
  const sideOf = (element: Element): Bubble['direction'] => {
    const box = element.getBoundingClientRect();
    const place = width > 0 ? (box.left + box.width / 2 - left) / width : 0.5;
    if (place >= 0.58) return 'outbound';
    return place <= 0.42 ? 'inbound' : 'unknown';
  };
  const EDITOR = 'textarea, [contenteditable="true"]';
  const BUBBLE = '[role="row"], li, div[dir="auto"]';
  const isBeside = (text: string) => dom.says(text, 'instagram.beside-messages') === 'yes';
  const found = dom
    .findAll(BUBBLE, panel)
    .filter((one) => dom.isVisible(one) && !one.closest(EDITOR) && !dom.find(EDITOR, one))
    .map((one) => ({ text: dom.textOf(one), direction: sideOf(one), area: areaOf(one) }))
    .filter(({ text, area }) => text && text.length <= 1600 && area > 20 && !isBeside(text));
  // Leave out elements that contain only part of the text of a smaller element.
  const whole = found.filter(
    ({ text, area }) =>
      !found.some((other) => other.area < area && other.text !== text && other.text.includes(text)),
  );
  const bubbles = whole
    // Leave out elements that repeat the same message.
    .filter(({ text, direction }, index) => {
      const before = whole[index - 1];
      return before?.text !== text || before.direction !== direction;
    })
    .map(({ text, direction }) => ({ text, direction }));

  const linksIn = (element: Element) =>
    (dom.findAll('a[href]', element) as HTMLAnchorElement[])
      .filter((link) => !link.closest(BUBBLE) && /^\/[\w.]+\/?$/.test(link.pathname))
      .map(({ pathname }) => pathname);
  return {
    hasComposer: true,
    written: (composer instanceof HTMLTextAreaElement ? composer.value : dom.linesOf(composer)).trim(),
    bubbles,
    links:
      around
        .filter((one) => panel.contains(one))
        .map(linksIn)
        .find((links) => links.length > 0) ?? [],
    url,
    notices: dom
      .findAll('[role="dialog"], [role="alert"], [role="status"]')
      .filter((one) => dom.isVisible(one) && !panel.contains(one) && !one.contains(panel))
      .map(dom.textOf)
      .join('\n'),
  };
}
