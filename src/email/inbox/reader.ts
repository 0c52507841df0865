// What the readers of mailboxes share: the sync that they serve, and how they make text of what came.

import addressParser from 'nodemailer/lib/addressparser';
import type { InboundMessage } from './message.ts';
import type { SentIndex } from './sent-messages.ts';

/**
 * What a reader gets for one sync. It throws when it cannot go on, with `reconnect` when a login was refused
 * for good.
 */
export interface InboxSyncContext<State = Record<string, unknown>> {
  /** How far the mailbox has been read; empty at first. */
  state: Partial<State>;
  /** When the first e-mail left. */
  since: string;
  sent(): SentIndex;
  /** Asked before each step: throws when the sync is no longer wanted. */
  check(): void;
  /** Sets what happens at once when the sync is cancelled. */
  onCancel(action: () => void): void;
  /** Hands over one page of mail with the place reached so far: an empty one only moves on. */
  commit(messages: InboundMessage[], state: Partial<State>): void;
  /** The mailbox had to be read from the beginning once already. */
  resetAttempted?: boolean;
}

/** Headers that mark an automatic answer. Only the first is a standard. */
export const AUTOMATIC_HEADERS = ['auto-submitted', 'x-autoreply', 'x-autorespond'];

export interface Part {
  type: string;
  charset?: string;
  encoding?: string;
}

/** The kinds of parts that can show an answer or a bounce. */
export const READ_TYPES = ['text/plain', 'text/html', 'message/delivery-status', 'text/rfc822-headers'];

/** A mail can have thousands of parts, and each may be a question to the server. */
export const MOST_PARTS = 50;

/** The largest part that is read, and the most that is read of one mail's text. */
export const MAX_PART = 512 * 1024;
/** Answers stand on top, and a long newsletter would hold everybody up. */
const LONGEST_HTML = 40_000;

const TEXT = { skipTextToHtml: true, skipImageLinks: true };

/** The address without the name before it, which may look like an address as well. */
export function firstAddress(from = ''): string {
  return addressParser(from, { flatten: true })[0]?.address ?? '';
}

/** The text of one part of a mail, which itself is in HTML when the part is. */
export async function decodePart({ type, charset, encoding }: Part, bytes: Buffer): Promise<string> {
  const head = [
    `Content-Type: ${type}; charset="${word(charset) ?? 'utf-8'}"`,
    `Content-Transfer-Encoding: ${word(encoding) ?? '8bit'}`,
  ];
  const entity = Buffer.concat([Buffer.from(`${head.join('\r\n')}\r\n\r\n`), bytes]);
  const { simpleParser } = await import('mailparser');
  const { text, html } = await simpleParser(entity, { ...TEXT, skipHtmlToText: true });
  return (type === 'text/html' ? html : text) || '';
}

/** What its author wrote, above and below the mails that it quotes. */
export async function textOfHtml(html: string): Promise<string> {
  const body = html.slice(Math.max(0, html.search(/<body\b/i)));
  const own = withoutQuotes(body).slice(0, LONGEST_HTML);
  const { simpleParser } = await import('mailparser');
  const { text } = await simpleParser(`Content-Type: text/html; charset=utf-8\r\n\r\n${own}`, TEXT);
  return (text ?? '').replace(/\s*>\s*$/, '');
}

const QUOTE_MARK = '<p>&gt;</p>';

/**
 * Each quoted mail leaves a mark like that of plain text, which tells the line before it from what somebody
 * wrote.
 */
function withoutQuotes(html: string): string {
  let own = '';
  let end = 0;
  let depth = 0;
  for (const { 0: tag, 1: closing, index } of html.matchAll(/<(\/?)blockquote\b[^<>]{0,2000}>?/gi)) {
    if (depth === 0 && !closing) own += `${html.slice(end, index)}${QUOTE_MARK}`;
    depth = Math.max(0, depth + (closing ? -1 : 1));
    end = index + tag.length;
  }
  if (depth === 0) own += html.slice(end);
  // Without any such mark, whatever follows here is quoted.
  const unmarked = own.search(/<div\b[^<>]{0,2000}(?:gmail_quote|\btype\s*=\s*["']?cite\b)/i);
  return unmarked < 0 || own.includes(QUOTE_MARK, unmarked) ? own : own.slice(0, unmarked);
}

/** A single word, or nothing: these values come from the sender, and could begin headers of their own. */
const word = (value = '') => /^[\w.:+-]+$/.exec(value)?.[0];
