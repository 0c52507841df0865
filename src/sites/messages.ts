// Sending a message in a conversation with one person, the same on every site. What it shows, and which key sends,
// each site says itself. Nothing is sent twice: a text that still stands in the editor afterwards may have arrived
// all the same, so the conversation is loaded again before anybody tries once more.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { dmTokenOverlap } from '../shared/shared.ts';
import { type Editor, emptyEditor, readEditor } from './editor.ts';
import { insertText, lettersOf } from './keyboard.ts';
import { type Outgoing, SendError } from './outgoing.ts';
import { waitFor } from './polling.ts';
import { isComplete } from './requests.ts';

export interface Conversation {
  /** For lines to the user: "@mila". */
  person: string;
  /**
   * Undefined while there is no usable editor. Throws a `SendError` when the conversation is somebody else's, and
   * any other error when the page cannot be read.
   */
  read(): Promise<ConversationView | undefined>;
  findEditor(): Promise<Editor | null>;
  /** The keys or clicks that send, the best first. Another one is tried when the text has demonstrably stayed. */
  ways: ((page: Page, editor: Editor) => Promise<unknown>)[];
  /** Loads it again from the site. */
  reload(): Promise<unknown>;
  /** How the site says that the account writes too much, and what the user hears then. */
  tooMuch?: { words: RegExp; error: string };
  /** How the site says that it took the message, where it may not show it. */
  accepted?: RegExp;
  /** What the user hears on this site when the two know each other, or the text does not get in, or not out. */
  errors?: { known?: string; notInserted?: string; notSent?: string };
}

export interface ConversationView {
  /** The newest last, each as far as it is shown. */
  messages: string[];
  /** What stands in the editor. */
  written: string;
  /** The whole conversation as text: sites change how they draw a message. */
  thread?: string;
  /** All that the page says, where nothing tells for certain which part of it is the conversation. */
  around?: string;
  /** What the page says beside the messages. */
  notices?: string;
}

/** What the conversation shows of a message that is out. */
export interface SentMessage {
  finalText: string;
  conversationUrl: string;
  unconfirmed?: boolean;
  alreadySent?: boolean;
}

const LIKE_DRAFT = 0.5;
const CONFIRM_MS = 20_000;
/** Pages show a message at once, and what the site has against it a moment later. */
const LOOKS = 3;
/** Letters of a text that is not in every second conversation. */
const DISTINCT = 20;
const COMPARED = 80;

/** From the open conversation. `isAnswer`: the two have written to each other before. */
export async function sendMessage(
  page: Page,
  conversation: Conversation,
  outgoing: Outgoing,
  { isAnswer = false } = {},
): Promise<SentMessage> {
  const { text } = outgoing;
  let first: ConversationView | undefined;
  for (const [tries, way] of conversation.ways.entries()) {
    const { view: before, isWhole } = await settle(page, conversation);
    if (isOut(before, text, first)) {
      return { ...sentAs(page, text), ...(tries === 0 && { alreadySent: true }) };
    }
    // The last key left the text in the editor. Another one could bring a second message, if the first shows late.
    if (tries > 0 && !isWhole) break;
    if (before.messages.length > 0 && !isAnswer) throw knowEachOther(conversation);
    first ??= before;
    const editor = await fill(page, conversation, before.written, text);
    await releaseWhole(page, conversation, outgoing, { editor, before, isAgain: tries > 0 });
    await way(page, editor);
    const outcome = await confirm(page, conversation, text, before);
    if (outcome instanceof SendError) {
      // Sites say the same of other things that went wrong, and a message that has arrived all the same is out.
      if (await hasArrived(page, conversation, text, first).catch(() => false)) return sentAs(page, text);
      throw outcome;
    }
    if (outcome) return outcome;
    await conversation.reload();
  }
  const { view: after, isWhole } = await settle(page, conversation);
  if (isOut(after, text, first)) return sentAs(page, text);
  const editor = after.written ? await conversation.findEditor() : null;
  if (editor) await emptyEditor(page, editor).catch(() => {});
  if (!isWhole) return { ...sentAs(page, text), unconfirmed: true };
  const { notSent = 'the message never left the composer — nothing was sent' } = conversation.errors ?? {};
  throw new SendError(notSent, 'not-sent', { isRefused: true });
}

/** Throws when the user cannot write a first message here, or has written it already. */
export async function readyForFirstMessage(
  page: Page,
  conversation: Conversation,
  text: string,
): Promise<number> {
  // The user waits, and sees the conversation himself.
  const view = await settledView(page, conversation, { patienceMs: 2000 });
  if (shows(view, text)) {
    throw new SendError(
      `This message stands in the conversation with ${conversation.person} already. Mark it as sent.`,
      'conversation',
    );
  }
  return view.messages.length;
}

/** Gives what looks whether the user has sent the draft since the conversation held `count` messages. */
export function watchForMessage(draft: string, count: number) {
  return async (page: Page, conversation: Pick<Conversation, 'read'>): Promise<SentMessage | undefined> => {
    const view = await conversation.read();
    if (!view || view.messages.length <= count || view.written) return undefined;
    const newest = withoutStatus(view.messages.at(-1) ?? '');
    if (lettersOf(newest) === lettersOf(draft)) return sentAs(page, draft);
    // He may have changed it before he sent it.
    if (dmTokenOverlap(draft, newest) >= LIKE_DRAFT) return sentAs(page, newest);
    // The other person has written.
    count = view.messages.length;
    return undefined;
  };
}

/** What the conversation shows once nothing more comes. */
export async function settledView<View extends ConversationView>(
  page: Page,
  conversation: { read(): Promise<View | undefined> },
  options?: { patienceMs?: number },
): Promise<View> {
  return (await settle(page, conversation, options)).view;
}

/**
 * Older messages load after the editor: once the page has all that it asked for, what is read twice alike is all
 * there is. While it goes on loading, as some pages always do, that is not certain, and the view not `isWhole`.
 */
async function settle<View extends ConversationView>(
  page: Page,
  conversation: { read(): Promise<View | undefined> },
  { patienceMs = 10_000 } = {},
): Promise<{ view: View; isWhole: boolean }> {
  const isWhole = await isComplete(page, { ms: patienceMs });
  let last = -1;
  const view = await waitFor(
    async () => {
      const now = await conversation.read();
      const isSettled = now !== undefined && now.messages.length === last;
      last = now?.messages.length ?? -1;
      return isSettled && now;
    },
    { ms: 15_000, everyMs: 1500 },
  );
  if (!view) throw new SendError('The conversation could not be read. Draft kept.', 'no-composer');
  return { view, isWhole };
}

const knowEachOther = ({ person, errors }: Conversation) =>
  new SendError(
    errors?.known ??
      `You and ${person} have written to each other before. Answer in the conversation itself. Draft kept.`,
    'conversation',
  );

/** Only what an attempt of ours has left is ours to delete. */
async function fill(page: Page, conversation: Conversation, left: string, text: string): Promise<Editor> {
  const isOurs = lettersOf(text).startsWith(lettersOf(left)) || dmTokenOverlap(text, left) >= LIKE_DRAFT;
  if (left && !isOurs) {
    const error = 'Another unsent text stands in this conversation. Send or delete it first. Draft kept.';
    throw new SendError(error, 'not-empty');
  }
  // A bare Enter would send the first line.
  const nextLine = () => pressWith(page, 'Shift', 'Enter');
  const ways = [
    (isPlain: boolean) =>
      isPlain ? page.keyboard.sendCharacter(text) : insertText(page, text, { nextLine }),
    async () => {
      for (const [index, line] of text.split('\n').entries()) {
        if (index > 0) await nextLine();
        await page.keyboard.type(line, { delay: 15 });
      }
    },
  ];
  for (const write of ways) {
    // Some sites draw their editor anew once it is there.
    const editor = await conversation.findEditor();
    if (!editor) continue;
    try {
      await editor.click();
      await pause(500 + Math.random() * 400);
      await emptyEditor(page, editor);
      await write(await editor.evaluate((element) => element instanceof HTMLTextAreaElement));
      await pause(900);
      const written = await readEditor(editor);
      if (written && lettersOf(written) === lettersOf(text)) return editor;
      await emptyEditor(page, editor);
    } catch {} // the next way has its own editor
  }
  throw notInserted(conversation);
}

/** The last look. What must not go out does not stay in the editor either, where the next Enter would send it. */
async function releaseWhole(
  page: Page,
  conversation: Conversation,
  outgoing: Outgoing,
  { editor, before, isAgain }: { editor: Editor; before: ConversationView; isAgain: boolean },
): Promise<void> {
  try {
    const now = await conversation.read();
    if (now?.messages.length !== before.messages.length) throw knowEachOther(conversation);
    // Some sites draw their editor anew. An empty one would look as if the text had left.
    if (lettersOf(now.written) !== lettersOf(outgoing.text)) throw notInserted(conversation);
    await outgoing.release().catch((error) => {
      // The first key did nothing, as was seen.
      const isOurs = isAgain && error instanceof SendError;
      throw isOurs ? new SendError(error.message, error.code, { isRefused: true }) : error;
    });
  } catch (error) {
    await emptyEditor(page, editor).catch(() => {});
    throw error;
  }
}

const notInserted = ({ errors }: Conversation) =>
  new SendError(errors?.notInserted ?? 'could not place the draft in the composer', 'not-inserted');

async function hasArrived(
  page: Page,
  conversation: Conversation,
  text: string,
  before: ConversationView,
): Promise<boolean> {
  await conversation.reload();
  return isOut(await settledView(page, conversation), text, before);
}

/**
 * Undefined when the text has stayed in the editor, an error when the site speaks against it. A page that cannot be
 * read says nothing of the message.
 */
async function confirm(
  page: Page,
  conversation: Conversation,
  text: string,
  before: ConversationView,
): Promise<SentMessage | SendError | undefined> {
  const { tooMuch, accepted } = conversation;
  /** What stood there before does not count, nor what the message itself says. */
  const says = (words: RegExp | undefined, view: ConversationView) => {
    const all = words && new RegExp(words, 'gi');
    const count = (shown = '') => (all ? (shown.match(all) ?? []).length : 0);
    return count(text) === 0 && count(view.notices) > count(before.notices);
  };
  let hasLeft = false;
  let wasRead = false;
  let timesSeen = 0;
  const end = await waitFor(
    async () => {
      const view = await conversation.read().catch(() => undefined);
      if (!view) return undefined;
      wasRead = true;
      if (tooMuch && says(tooMuch.words, view)) {
        return new SendError(tooMuch.error, 'rate-limited', { isRefused: true });
      }
      hasLeft = !view.written;
      if (!hasLeft || !(isOut(view, text, before) || says(accepted, view))) return undefined;
      timesSeen++;
      return timesSeen >= (tooMuch ? LOOKS : 1);
    },
    { ms: CONFIRM_MS, everyMs: 1000 },
  );
  if (end instanceof SendError) return end;
  if (timesSeen > 0) return sentAs(page, text);
  return hasLeft || !wasRead ? { ...sentAs(page, text), unconfirmed: true } : undefined;
}

async function pressWith(page: Page, held: 'Shift', key: 'Enter'): Promise<void> {
  await page.keyboard.down(held);
  try {
    await page.keyboard.press(key);
  } finally {
    await page.keyboard.up(held);
  }
}

/** Whether the text stands in a conversation already. */
export const shows = ({ messages, thread = '' }: ConversationView, text: string) =>
  messages.some((message) => isText(withoutStatus(message), text)) ||
  (lettersOf(text).length >= DISTINCT && isText(thread, text));

/** The same, and whether the text has come up on the page since `before`. */
function isOut(view: ConversationView, text: string, before?: ConversationView): boolean {
  const wanted = lettersOf(text).toLowerCase().slice(0, COMPARED);
  const timesIn = ({ around = '' }: ConversationView) => lettersOf(around).toLowerCase().split(wanted).length;
  const hasComeUp = () => before && wanted.length >= DISTINCT && timesIn(view) > timesIn(before);
  return shows(view, text) || hasComeUp() === true;
}

/** By its beginning, since long ones are cut; short ones must be alike, for many begin with "Hi". */
function isText(message: string, text: string): boolean {
  const [shown, wanted] = [message, text].map((one) => lettersOf(one).toLowerCase());
  if (wanted.length < DISTINCT) return wanted ? shown === wanted : message === text.trim();
  return shown.includes(wanted.slice(0, COMPARED));
}

/** Sites write below a message what became of it. */
const withoutStatus = (message: string) =>
  message.replace(/\n\s*(sent|seen|delivered)\b[\s\S]*$/i, '').trim();

const sentAs = (page: Page, finalText: string): SentMessage => ({ finalText, conversationUrl: page.url() });
