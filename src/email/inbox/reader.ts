// What the readers for all kinds of mailboxes share: the interface of a sync, and the conversion of mail to
// text.

import addressParser from 'nodemailer/lib/addressparser';
import type { InboundMessage } from './message.ts';
import type { SentIndex } from './sent-messages.ts';

/**
 * What a reader gets for one sync. The reader throws when it cannot continue, with `reconnect` when the login
 * was finally refused.
 */
export interface InboxSyncContext<State = Record<string, unknown>> {
  /** The position up to which the mailbox has been read; empty at first. */
  state: Partial<State>;
  /** The first sync reads mails from this time on. It lies days before our first e-mail, since clocks differ. */
  since: string;
  sent(): SentIndex;
  /** Call this before each step. Throws when the sync was cancelled. */
  check(): void;
  /** Sets a function that is called as soon as the sync is cancelled. */
  onCancel(action: () => void): void;
  /** Stores one page of mails together with the new position. Without mails, it only stores the position. */
  commit(messages: InboundMessage[], state: Partial<State>): void;
  /** The mailbox has already been read again from the beginning once, which must not repeat for ever. */
  resetAttempted?: boolean;
}

/** Headers that mark an automatic answer. Only the first one is a standard. */
export const AUTOMATIC_HEADERS = ['auto-submitted', 'x-autoreply', 'x-autorespond'];

export interface Part {
  type: string;
  charset?: string;
  encoding?: string;
}

/** The content types that can contain an answer or a bounce. */
export const READ_TYPES = ['text/plain', 'text/html', 'message/delivery-status', 'text/rfc822-headers'];

/** A mail can have thousands of parts, and each may need a request to the server. */
export const MAX_PARTS = 50;

/** The largest part that is read, and the most that is read of one mail's text. */
export const MAX_PART = 512 * 1024;
/** Answers are at the top, and long newsletters would take too long to convert. */
const LONGEST_HTML = 40_000;

const TEXT = { skipTextToHtml: true, skipImageLinks: true };

/** Reads the address only. The name before it may look like an address too. */
export function firstAddress(from = ''): string {
  return addressParser(from, { flatten: true })[0]?.address ?? '';
}

/** The decoded text of one part of a mail. HTML stays HTML. */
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

/** What the author of an HTML mail wrote, above and below the quoted mails. */
export async function textOfHtml(html: string): Promise<string> {
  const body = html.slice(Math.max(0, html.search(/<body\b/i)));
  const own = withoutQuotes(body).slice(0, LONGEST_HTML);
  const { simpleParser } = await import('mailparser');
  const { text } = await simpleParser(`Content-Type: text/html; charset=utf-8\r\n\r\n${own}`, TEXT);
  return (text ?? '').replace(/\s*>\s*$/, '');
}

const QUOTE_MARK = '<p>&gt;</p>';

/**
 * Replaces each quoted mail by the mark that plain text uses, so that the line that introduces a quote is
 * recognised.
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
  // Some programs quote without `<blockquote>`. Then everything from this element on is quoted.
  const unmarked = own.search(/<div\b[^<>]{0,2000}(?:gmail_quote|\btype\s*=\s*["']?cite\b)/i);
  return unmarked < 0 || own.includes(QUOTE_MARK, unmarked) ? own : own.slice(0, unmarked);
}

/** A single word or nothing. These values come from the sender and could otherwise add headers. */
const word = (value = '') => /^[\w.:+-]+$/.exec(value)?.[0];
