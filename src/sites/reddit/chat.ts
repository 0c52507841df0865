// The conversation with one person, on the site's chat host. Its parts are in open shadow roots and are
// replaced soon after they appear, so they are searched again each time.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { pressShortcut } from '../keyboard.ts';
import type { Conversation } from '../messages.ts';
import { SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { homeUrl, userName } from './addresses.ts';
import { isBlockText, SoftLimitError } from './blocks.ts';
import { LOAD_MS, navigate, visit } from './navigation.ts';

const CHAT = 'https://chat.reddit.com/';
const COMPOSER = 'textarea[name="message"]';
const MESSAGES = 'rs-timeline-event';

/** What a person's profile says about where to write to them. */
export interface ChatAddress {
  chatUrl?: unknown;
  /** The site's own id of the account. */
  t2_id?: unknown;
}

export const profileUrl = (name: string) => `${homeUrl}user/${encodeURIComponent(userName(name))}/`;

/** The address of the chat; undefined when the profile has none, or one outside of the site. */
export function chatUrlOf({ chatUrl, t2_id: id }: ChatAddress): string | undefined {
  const url = typeof chatUrl === 'string' ? URL.parse(chatUrl) : null;
  if (url?.protocol === 'https:' && /(^|\.)reddit\.com$/.test(url.hostname)) return url.href;
  return typeof id === 'string' && /^\w+$/.test(id) ? `${CHAT}user/${id}` : undefined;
}

/** Reads the address of the chat from the person's profile. */
export async function findChatUrl(page: Page, name: string): Promise<string | undefined> {
  const [button, account] = ['a[data-testid="private-chat-button"]', 'follow-button[redditor-id]'];
  await visit(page, profileUrl(name), `${button}, ${account}`);
  const read = (dom: Dom, button: string, account: string) => ({
    chatUrl: dom.find(button)?.getAttribute('href'),
    t2_id: dom.find(account)?.getAttribute('redditor-id'),
  });
  const address = await readPage(page, read, button, account);
  return chatUrlOf(address);
}

/** Opens the conversation. Throws when no editor for this person appears. */
export async function openConversation(page: Page, name: string, address: string): Promise<Conversation> {
  const conversation = conversationWith(page, name, address);
  await navigate(page, address, { timeout: LOAD_MS });
  await pause(2500 + Math.random() * 1500);
  const view = await waitFor(() => conversation.read(), { ms: 20_000, everyMs: 800 });
  if (view) return conversation;
  const text = await readPage(page, (dom) => dom.allText());
  const isBlocked = /blocked by network security|whoa there|too many requests/i.test(text);
  throw isBlocked
    ? new SendError('Reddit blocked the request — try again later', 'rate-limited')
    : new SendError('chat composer did not load (their chat may be closed)', 'no-composer');
}

const LOOKS = 12;
const CLOSED = /isn['’]?t accepting|not accepting chat|can['’]?t start (a )?chat|unable to (start|send)/i;

/**
 * Whether the person accepts messages. Every profile has a button for messages, so only an editor that opens
 * is proof. Undefined when neither an editor nor a refusal appears. Throws when the page does not load, and a
 * `SoftLimitError` for a block page.
 */
export async function takesMessages(page: Page, address: string): Promise<boolean | undefined> {
  await navigate(page, address, { timeout: LOAD_MS });
  await pause(1300 + Math.random() * 2400);
  for (let look = 0; look < LOOKS; look++) {
    if (look > 0) await pause(700);
    const { hasEditor, notices } = await readPage(
      page,
      (dom, composer, messages) => ({
        hasEditor: dom.find(composer) !== null,
        notices: dom.allText(document.body, messages),
      }),
      COMPOSER,
      MESSAGES,
    );
    if (hasEditor) return true;
    if (isBlockText(notices)) throw new SoftLimitError('opening a chat');
    if (CLOSED.test(notices)) return false;
  }
  return undefined;
}

export function conversationWith(page: Page, name: string, address: string): Conversation {
  const person = userName(name);
  // "mila" is also part of "milan" and of other words.
  const named = new RegExp(`(?<![\\w-])${RegExp.escape(person)}(?![\\w-])`, 'i');
  return {
    person: `u/${person}`,
    async read() {
      const { written, ...view } = await readPage(page, room, COMPOSER, MESSAGES);
      if (written === null) return undefined;
      if (!named.test(view.notices)) {
        throw new SendError('The open conversation belongs to someone else. Draft kept.', 'other-person');
      }
      return { ...view, written };
    },
    findEditor: () => findElement(page, (dom, composer) => dom.find(composer), COMPOSER),
    ways: [
      (page) => page.keyboard.press('Enter'),
      async (page) => (await findElement(page, sendButton))?.click(),
      (page) => pressShortcut(page, 'Enter'),
    ],
    reload: () => navigate(page, address, { timeout: LOAD_MS }),
    tooMuch: {
      words: /doing that too much|ratelimit|try again later/,
      error: 'Reddit rate-limited the send — resting; draft kept',
    },
    /** A first message can be sent as a request, which the conversation does not show. */
    accepted: /(invite|request) sent/,
  };
}

function room(dom: Dom, composers: string, messages: string) {
  const composer = dom.find(composers) as HTMLTextAreaElement | null;
  return {
    written: composer && dom.isVisible(composer) ? composer.value.trim() : null,
    messages: dom
      .findAll(messages)
      .filter((message) => dom.allText(message) || dom.find('img, video', message))
      .map((message) => dom.allText(message)),
    notices: dom.allText(document.body, `${messages}, ${composers}`),
    around: dom.allText(document.body, composers),
  };
}

function sendButton(dom: Dom): HTMLElement | undefined {
  return dom
    .findAll('*')
    .filter((element) => element.localName.includes('button') && !element.matches(':disabled'))
    .find(
      (button) =>
        button.dataset.testid?.includes('send') || dom.says(button.ariaLabel ?? '', 'reddit.send') === 'yes',
    );
}
