// The conversation with one person, in a small window at the bottom of the page. Others may be open at the
// same time.

import type { Page } from 'puppeteer-core';
import type { Conversation, ConversationView } from '../messages.ts';
import { personGone, SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { plainSlug } from './account.ts';
import { navigate, RestrictionError, readRestriction } from './navigation.ts';
import { click, findOnCard, isGone, openProfile, readTopCard } from './top-card.ts';

const PARTS = {
  composer: '.msg-form__contenteditable[contenteditable="true"], div[contenteditable="true"][role="textbox"]',
  messages: '.msg-s-message-list__event, .msg-s-event-listitem, [data-view-name="message-bubble"]',
  /** The text of the message, without author and time. */
  said: '.msg-s-event-listitem__body',
  /** The element that contains exactly one conversation. */
  around: '.msg-overlay-conversation-bubble, .msg-convo-wrapper, [class*="msg-thread"], [role="dialog"]',
  send: '.msg-form__send-button:enabled',
};

interface Person {
  /** A regular expression for the name on the profile. It does not match inside a longer word. */
  named: string;
  /** Paths of the profile, in lower case. */
  paths: string[];
}

/** Opens the conversation from the person's profile. Throws when no editor for this person appears. */
export async function openConversation(
  page: Page,
  profileUrl: string,
  options?: Parameters<typeof openProfile>[2],
): Promise<Conversation> {
  await openProfile(page, profileUrl, options);
  const { name = '', degree } = (await readTopCard(page)) ?? {};
  // Without a connection, this button leads to paid messages. If the page shows no name, it cannot be used to
  // decide.
  if (degree !== '1st' && (await isGone(page))) throw personGone(plainSlug(profileUrl), 'LinkedIn');
  if (degree !== '1st') throw name ? notConnected() : new SendError(UNREAD, 'no-profile');
  // The address of a profile can contain an id, and redirect to the address with the name.
  const slugs = [profileUrl, page.url()].map(plainSlug);
  const person = {
    named: name && `(?<![\\p{L}\\p{N}])${RegExp.escape(name)}(?![\\p{L}\\p{N}])`,
    paths: slugs
      .flatMap((slug) => [slug, encodeURIComponent(slug)])
      .map((one) => `/in/${one}/`.toLowerCase()),
  };
  await openChat(page, person);
  const findEditor = () => findElement(page, editorFor, PARTS, person);
  return {
    person: name,
    findEditor,
    async read() {
      const editor = await findEditor();
      if (editor) return editor.evaluate(readChat, PARTS);
      if (await readPage(page, (dom, { composer }) => dom.findAll(composer).some(dom.isVisible), PARTS)) {
        throw new SendError('The open conversation belongs to someone else. Draft kept.', 'other-person');
      }
      return undefined;
    },
    ways: [
      async (_page, editor) => {
        // Users who have chosen to send with Enter see no button.
        if (!(await editor.evaluate(clickSend, PARTS))) await editor.press('Enter');
      },
    ],
    async reload() {
      await navigate(page, profileUrl);
      await openChat(page, person);
    },
    errors: {
      known: 'Existing LinkedIn conversation found. First-touch send blocked',
      notInserted: NOT_INSERTED,
      notSent: 'Could not confirm the LinkedIn message was sent',
    },
  };
}

const NOT_INSERTED = 'Could not place the LinkedIn message in the composer';

const UNREAD = 'The LinkedIn profile could not be read. Draft kept.';

const notConnected = () =>
  new SendError('Prospect is no longer a messageable first-degree connection', 'no-message');

async function openChat(page: Page, person: Person): Promise<void> {
  const message = await findOnCard(page, 'linkedin.message');
  if (!message) throw notConnected();
  await click(message);
  const editor = await waitFor(() => findElement(page, editorFor, PARTS, person), { ms: 12_000 });
  const phrase = await readRestriction(page);
  if (phrase) throw new RestrictionError(phrase);
  if (!editor) throw new SendError(NOT_INSERTED, 'no-composer');
}

/**
 * The editor of the conversation that links to the profile. Without such a link, the editor of the only
 * conversation that contains the name.
 */
function editorFor(dom: Dom, parts: typeof PARTS, { named, paths }: Person): HTMLElement | undefined {
  const composers = dom.findAll(parts.composer).filter(dom.isVisible);
  const isLinked = (composer: HTMLElement) => {
    const around = dom.enclosing(parts.around, composer);
    // Comments use the same kind of editor.
    if (!around) return composer.matches('.msg-form__contenteditable');
    const links = dom.findAll('a[href*="/in/"]', around) as HTMLAnchorElement[];
    return links.some(({ pathname }) => paths.includes(`${pathname.replace(/\/$/, '')}/`.toLowerCase()));
  };
  const isNamed = (composer: HTMLElement) => {
    const around = dom.enclosing(parts.around, composer);
    const title = around ? dom.allText(around, `${parts.messages}, ${parts.composer}`) : '';
    return named !== '' && new RegExp(named, 'u').test(title);
  };
  const linked = composers.find(isLinked);
  if (linked) return linked;
  const [only, ...others] = composers.filter(isNamed);
  return others.length === 0 ? only : undefined;
}

function readChat(editor: Element, parts: typeof PARTS): ConversationView {
  const textOf = (element: Element) => element.textContent.trim();
  const around = editor.closest(parts.around) ?? document.body;
  const events = [...around.querySelectorAll(parts.messages)].filter(
    (event) =>
      !event.parentElement?.closest(parts.messages) && (textOf(event) || event.querySelector('img, video')),
  );
  return {
    messages: events.map((event) => textOf(event.querySelector(parts.said) ?? event)),
    written: textOf(editor),
  };
}

function clickSend(editor: Element, parts: typeof PARTS): boolean {
  const button = (editor.closest(parts.around) ?? document.body).querySelector<HTMLElement>(parts.send);
  button?.click();
  return button !== null;
}
