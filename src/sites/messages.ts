// Sends a message in a conversation with one person. This is the same on every site; each site defines how to
// read a conversation and which keys send. Nothing is sent twice: even if the text is still in the editor
// afterwards, it may have arrived. So the conversation is loaded again before the next attempt.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { dmTokenOverlap } from '../shared/shared.ts';
import { type Editor, emptyEditor, readEditor } from './editor.ts';
import { insertText, lettersOf } from './keyboard.ts';
import { type Outgoing, SendError } from './outgoing.ts';
import { waitFor } from './polling.ts';
import { isComplete } from './requests.ts';

export interface Conversation {
  /** The person's name in messages to the user, such as "@mila". */
  person: string;
  /**
   * What the conversation shows; undefined while there is no usable editor. Throws a `SendError` when it is
   * the conversation with somebody else, and any other error when the page cannot be read.
   */
  read(): Promise<ConversationView | undefined>;
  findEditor(): Promise<Editor | null>;
  /**
   * The ways to send, such as a key or a click, best first. The next one is used only if the text was
   * certainly not sent.
   */
  ways: ((page: Page, editor: Editor) => Promise<unknown>)[];
  /** Loads the conversation again. */
  reload(): Promise<unknown>;
  /** The site's message when the account writes too much, and the error for the user. */
  tooMuch?: { words: RegExp; error: string };
  /** The site's message when it has accepted the text, for sites that may not show the text itself. */
  accepted?: RegExp;
  /**
   * Errors for the user: the two have already written to each other, or the text could not be entered or
   * sent.
   */
  errors?: { known?: string; notInserted?: string; notSent?: string };
}

export interface ConversationView {
  /** The messages, oldest first, as far as the page shows them. */
  messages: string[];
  /** The text in the editor. */
  written: string;
  /** The whole conversation as text. It is also searched, because sites change how they show a message. */
  thread?: string;
  /** All text of the page, for when it is not clear which part is the conversation. */
  around?: string;
  /** What the page shows in addition to the messages, such as errors. */
  notices?: string;
}

/** What the conversation shows about a message that was sent. */
export interface SentMessage {
  finalText: string;
  conversationUrl: string;
  unconfirmed?: boolean;
  alreadySent?: boolean;
}

const LIKE_DRAFT = 0.5;
const CONFIRM_MS = 20_000;
/** Pages show a message at once, and an error of the site a moment later. */
const LOOKS = 3;
/** A text with at least this many letters is distinctive enough to be searched for. */
const DISTINCT = 20;
const COMPARED = 80;

/** Sends a text in the open conversation. `isAnswer`: the two have already written to each other. */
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
    // The last attempt left the text in the editor. Another attempt could send it twice, if the first message
    // appears late.
    if (tries > 0 && !isWhole) break;
    if (before.messages.length > 0 && !isAnswer) throw knowEachOther(conversation);
    first ??= before;
    const editor = await fill(page, conversation, before.written, text);
    await releaseWhole(page, conversation, outgoing, { editor, before, isAgain: tries > 0 });
    await way(page, editor);
    const outcome = await confirm(page, conversation, text, before);
    if (outcome instanceof SendError) {
      // Sites use the same words for other errors. If the message has arrived after all, it counts as sent.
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

/** Throws when the user cannot write a first message here, or has already written this one. */
export async function readyForFirstMessage(
  page: Page,
  conversation: Conversation,
  text: string,
): Promise<number> {
  // The user is waiting, and can see the conversation, so a short wait is enough.
  const view = await settledView(page, conversation, { patienceMs: 2000 });
  if (shows(view, text)) {
    throw new SendError(
      `This message stands in the conversation with ${conversation.person} already. Mark it as sent.`,
      'conversation',
    );
  }
  return view.messages.length;
}

/**
 * Returns a function that checks whether the user has sent the draft. `count` is the number of messages so
 * far.
 */
export function watchForMessage(draft: string, count: number) {
  return async (page: Page, conversation: Pick<Conversation, 'read'>): Promise<SentMessage | undefined> => {
    const view = await conversation.read();
    if (!view || view.messages.length <= count || view.written) return undefined;
    const newest = withoutStatus(view.messages.at(-1) ?? '');
    if (lettersOf(newest) === lettersOf(draft)) return sentAs(page, draft);
    // The user may have changed the draft before sending it.
    if (dmTokenOverlap(draft, newest) >= LIKE_DRAFT) return sentAs(page, newest);
    // The new message is from the other person.
    count = view.messages.length;
    return undefined;
  };
}

/** What the conversation shows once it has finished loading. */
export async function settledView<View extends ConversationView>(
  page: Page,
  conversation: { read(): Promise<View | undefined> },
  options?: { patienceMs?: number },
): Promise<View> {
  return (await settle(page, conversation, options)).view;
}

/**
 * Older messages load after the editor. Once the page has received everything it requested, and two reads in
 * a row are equal, the whole conversation is shown. Some pages never stop loading; then `isWhole` is false.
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

/** Deletes only text that an earlier attempt of ours has left, never the user's own text. */
async function fill(page: Page, conversation: Conversation, left: string, text: string): Promise<Editor> {
  const isOurs = lettersOf(text).startsWith(lettersOf(left)) || dmTokenOverlap(text, left) >= LIKE_DRAFT;
  if (left && !isOurs) {
    const error = 'Another unsent text stands in this conversation. Send or delete it first. Draft kept.';
    throw new SendError(error, 'not-empty');
  }
  // Enter alone would send the first line.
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
    // Some sites replace their editor shortly after it appears.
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
    } catch {} // each attempt looks for the editor again
  }
  throw notInserted(conversation);
}

/**
 * Checks the text one last time. If it must not be sent, it is deleted, since the next Enter would send it.
 */
async function releaseWhole(
  page: Page,
  conversation: Conversation,
  outgoing: Outgoing,
  { editor, before, isAgain }: { editor: Editor; before: ConversationView; isAgain: boolean },
): Promise<void> {
  try {
    const now = await conversation.read();
    if (now?.messages.length !== before.messages.length) throw knowEachOther(conversation);
    // Some sites replace their editor. An empty new one would look as if the text had been sent.
    if (lettersOf(now.written) !== lettersOf(outgoing.text)) throw notInserted(conversation);
    await outgoing.release().catch((error) => {
      // The page showed that the first attempt sent nothing, so the text is certainly not sent.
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
 * The result of sending: undefined when the text is still in the editor, an error when the site refuses it.
 * If the page cannot be read, nothing is known about the message.
 */
async function confirm(
  page: Page,
  conversation: Conversation,
  text: string,
  before: ConversationView,
): Promise<SentMessage | SendError | undefined> {
  const { tooMuch, accepted } = conversation;
  /** Ignores words that the page showed before, and words that are part of the message. */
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

/** Whether the conversation already shows the text. */
export const shows = ({ messages, thread = '' }: ConversationView, text: string) =>
  messages.some((message) => isText(withoutStatus(message), text)) ||
  (lettersOf(text).length >= DISTINCT && isText(thread, text));

/** Like `shows`, but also true when the text has appeared anywhere on the page since `before`. */
function isOut(view: ConversationView, text: string, before?: ConversationView): boolean {
  const wanted = lettersOf(text).toLowerCase().slice(0, COMPARED);
  const timesIn = ({ around = '' }: ConversationView) => lettersOf(around).toLowerCase().split(wanted).length;
  const hasComeUp = () => before && wanted.length >= DISTINCT && timesIn(view) > timesIn(before);
  return shows(view, text) || hasComeUp() === true;
}

/**
 * Compares only the beginnings, since long messages are cut off. Short ones must be equal, since many begin
 * with "Hi".
 */
function isText(message: string, text: string): boolean {
  const [shown, wanted] = [message, text].map((one) => lettersOf(one).toLowerCase());
  if (wanted.length < DISTINCT) return wanted ? shown === wanted : message === text.trim();
  return shown.includes(wanted.slice(0, COMPARED));
}

/** Removes the status that sites write below a message. */
const withoutStatus = (message: string) =>
  message.replace(/\n\s*(sent|seen|delivered)\b[\s\S]*$/i, '').trim();

const sentAs = (page: Page, finalText: string): SentMessage => ({ finalText, conversationUrl: page.url() });
