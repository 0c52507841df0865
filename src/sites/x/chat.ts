// The conversation with one person. The site shows it inside an open shadow root. Some accounts still get an
// older version without one.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import type { Conversation } from '../messages.ts';
import { personGone, SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { profileUrl } from './addresses.ts';
import { postText } from './cards.ts';
import { navigate } from './navigation.ts';
import { profileFollowAction } from './people.ts';
import { readNotice } from './site-words.ts';

const COMPOSER =
  '[data-testid="dm-composer-textarea"], [data-testid="dm-composer-form"] [contenteditable="true"]';
const HEADERS =
  '[data-testid="dm-conversation-header"], [data-testid="DMConversationHeader"], [data-testid="DmActivityHeader"]';

const THREADS =
  '[data-testid="dm-message-list"], [data-testid="DmActivityViewport"], [data-testid="DmScrollerContainer"], section[role="region"]';

export interface Chat {
  /** The page shows a usable editor. */
  hasComposer: boolean;
  written: string;
  /** Oldest first. */
  messages: string[];
  thread: string;
  /** The people to whom the header of the conversation links, in lower case. */
  people: string[];
  /** Instead of an editor, the site shows a request, such as to enter a code. */
  isClosed: boolean;
}

const WALL =
  'X asks for something before this account may write messages. Open the conversation to see what it is.';

export const readChat = (page: Page): Promise<Chat> =>
  readPage(page, chat, COMPOSER, HEADERS, THREADS, postText);

/** Opens the person's profile, from which every conversation is started. */
export async function openPerson(page: Page, handle: string): Promise<void> {
  await navigate(page, profileUrl(normHandle(handle)));
  await pause(2500 + Math.random() * 1500);
  // The person may appear late.
  await waitFor(async () => !(await readNotice(page)).empty, { ms: 8000 });
}

/** Starts at the profile or in the conversation. Throws when no editor for this person appears. */
export async function openConversation(page: Page, handle: string): Promise<Conversation> {
  const person = normHandle(handle);
  const isTheirs = ({ hasComposer, people }: Chat) => hasComposer && people.includes(person);
  const look = async () => {
    const now = await readChat(page).catch(() => undefined);
    return now && (isTheirs(now) || (now.isClosed && !now.hasComposer)) ? now : undefined;
  };
  let chat = await look();
  // The site sometimes ignores the first click.
  for (let tries = 0; !chat && tries < 2; tries++) {
    const isClicked = await waitFor(() => clickMessage(page), { ms: tries ? 0 : 10_000, everyMs: 1000 });
    if (!isClicked && tries === 0) throw await withoutButton(page, person);
    chat = await waitFor(look, { ms: 12_000, everyMs: 1000 });
  }
  if (!chat) {
    await conversationWith(page, person).read(); // throws when it is the conversation with somebody else
    // The page may only be slow, so the next attempt may find an editor.
    throw new SendError('DM composer did not open', 'no-composer');
  }
  // The person accepts messages, so it is our account that may not write any.
  if (!chat.hasComposer) throw new SendError(WALL, 'wall');
  return conversationWith(page, person);
}

export function conversationWith(page: Page, handle: string): Conversation {
  const person = normHandle(handle);
  return {
    person: `@${person}`,
    async read() {
      const { hasComposer, people, ...view } = await readChat(page);
      if (!hasComposer) return undefined;
      if (people.length === 0 || people.some((other) => other !== person)) {
        throw new SendError('The open conversation belongs to someone else. Draft kept.', 'other-person');
      }
      return view;
    },
    findEditor: () => findElement(page, (dom, composer) => dom.find(composer), COMPOSER),
    ways: [(page) => page.keyboard.press('Enter')],
    reload: () => navigate(page, page.url()),
  };
}

/** Sends a real mouse click, so that the editor which opens gets the focus. */
async function clickMessage(page: Page): Promise<boolean> {
  const button = await findElement(page, (dom) => dom.find('[data-testid="sendDMFromProfile"]'));
  await button?.click();
  return button !== null;
}

/**
 * Why there is no button for messages. Only if the profile is shown can we say that the person accepts none.
 */
async function withoutButton(page: Page, person: string): Promise<SendError> {
  if ((await readNotice(page)).missing) return personGone(`@${person}`, 'X');
  const follow = await profileFollowAction(page, person).catch(() => 'unavailable');
  return follow === 'unavailable' || follow === 'wrong_profile'
    ? new SendError(`The profile of @${person} could not be read. Draft kept.`, 'no-profile')
    : unavailable('Messaging access is unavailable. Draft kept for review.');
}

const unavailable = (message: string) => new SendError(message, 'waiting_for_follow_back');

function chat(dom: Dom, composers: string, headers: string, threads: string, texts: string): Chat {
  const isShown = (element: Element) => element.getClientRects().length > 0;
  const composer = dom.find(composers);
  const thread = dom.find(threads);
  const isOff = ':disabled, [aria-disabled="true"], [contenteditable="false"]';

  const bubbles = [
    () => dom.findAll('[data-testid^="message-"]:not([data-testid^="message-text-"])'),
    () => dom.findAll('[data-testid="messageEntry"]'),
    () => dom.findAll(texts).map((text) => dom.enclosing('[role="row"]', text) ?? text),
  ];
  const found = composer
    ? bubbles.reduce<HTMLElement[]>((some, find) => (some.length > 0 ? some : find()), [])
    : [];
  const messages = found.map((bubble) =>
    dom.linesOf(dom.find('[data-testid^="message-text-"]', bubble) ?? bubble).slice(0, 1200),
  );

  const links = dom.findAll(headers).flatMap((header) => dom.findAll('a[href]', header));
  const paths = links
    .filter(isShown)
    .map((link) => URL.parse(link.getAttribute('href') ?? '', location.origin)?.pathname ?? '');
  return {
    hasComposer: composer !== null && isShown(composer) && !composer.matches(isOff),
    written: (composer instanceof HTMLTextAreaElement ? composer.value : dom.linesOf(composer)).trim(),
    // Messages without text, such as pictures, are included.
    messages,
    thread: thread ? dom.allText(thread, composers).slice(0, 20_000) : '',
    people: paths.flatMap((path) => /^\/(\w+)\/*$/.exec(path)?.[1].toLowerCase() ?? []),
    isClosed:
      location.pathname.startsWith('/i/chat/') &&
      dom
        .findAll('button, [role="button"]')
        .some((button) => dom.says(dom.textOf(button), 'x.use-number') === 'yes' && isShown(button)),
  };
}
