// Reads one mail, and only the parts that show whether and how somebody answered us.

import type { FetchMessageObject, ImapFlow } from 'imapflow';
import { parseDeliveryStatus, returnedMessageId } from '../delivery-report.ts';
import { type InboundMessage, norm, threadOf } from '../message.ts';
import { AUTOMATIC_HEADERS, decodePart, firstAddress, MAX_PART, MAX_PARTS, textOfHtml } from '../reader.ts';
import { isAbout, type SentIndex } from '../sent-messages.ts';
import { type ListedPart, partsToRead } from './parts.ts';

type Row = Pick<FetchMessageObject, 'uid' | 'headers' | 'bodyStructure'>;

/** Null when the mail has nothing to do with our e-mails, or was sent by us. */
export async function normalize(
  client: Pick<ImapFlow, 'fetchOne'>,
  row: Row,
  folder: string,
  validity: string,
  ours: SentIndex,
  ownAddress: string,
): Promise<InboundMessage | null> {
  const fields = fieldsOf(row.headers);
  const field = (name: string) => fields.get(name)?.[0];
  // Both headers are collected, including repeated ones, because a mail program may fill in only
  // one of them.
  const references = threadOf(...['in-reply-to', 'references'].flatMap((name) => fields.get(name) ?? []));
  const from = firstAddress(field('from'));
  // Without the first test, an empty own address would equal the empty sender of a mail that has
  // no From, and that mail would be dropped.
  if (norm(ownAddress) && norm(from) === norm(ownAddress)) return null;
  const isReport = /^multipart\/report\b/i.test(field('content-type') ?? '');
  // A report passes without this test: it usually comes from a mail server's address, and may name
  // our mail only in its parts, which are not read yet.
  if (!isReport && !isAbout(ours, from, references)) return null;

  // The parser gets just these two fields, to decode the subject and the date. The blank line at
  // the end closes the header.
  const readable = `Subject: ${field('subject') ?? ''}\r\nDate: ${field('date') ?? ''}\r\n\r\n`;
  const { simpleParser } = await import('mailparser');
  const { subject = '', date } = await simpleParser(readable);
  const messageId = field('message-id');
  // A UID is unique only within one folder and one UIDVALIDITY, so without a Message-ID all three
  // form the id: folder INBOX, validity 7 and UID 42 give "INBOX:7:42".
  const message: InboundMessage = {
    providerId: messageId ? `mid:${messageId}` : [folder, validity, row.uid].join(':'),
    from,
    references,
    inReplyTo: field('in-reply-to'),
    messageId,
    subject,
    date: date?.toISOString(),
    autoSubmitted: AUTOMATIC_HEADERS.map(field).find(Boolean),
    precedence: field('precedence'),
    listUnsubscribe: field('list-unsubscribe'),
    isReport,
    text: '',
    dsn: [],
  };
  await readParts(client, row, message);
  return message;
}

async function readParts(
  client: Pick<ImapFlow, 'fetchOne'>,
  row: Row,
  message: InboundMessage,
): Promise<void> {
  /**
   * Some text could not be read, and a person may have written it. Marked as automatic, the mail is left to
   * the user.
   */
  const giveUp = () => {
    message.autoSubmitted = 'auto-generated';
  };
  let returnedId: string | undefined;
  let html = '';

  const read = async (part: ListedPart) => {
    const bytes = await fetchPart(client, row.uid, part.part);
    if (!bytes) return;
    // The size in the mail's structure may be missing or wrong, so the bytes themselves are
    // measured too. An oversized part is dropped whole, not cut.
    if (bytes.length > MAX_PART) giveUp();
    else if (part.type === 'message/delivery-status')
      message.dsn.push(...parseDeliveryStatus(bytes.toString()));
    else if (part.type === 'text/rfc822-headers') returnedId ??= returnedMessageId(bytes.toString());
    else if (part.type === 'text/html') html += await decodePart(part, bytes);
    else message.text += await decodePart(part, bytes);
  };

  const all = row.bodyStructure ? partsToRead(row.bodyStructure) : [];
  // A part without a stated size counts as 0 and passes here.
  const parts = all.slice(0, MAX_PARTS).filter(({ size }) => size <= MAX_PART);
  if (parts.length < all.length) giveUp();
  for (const part of parts.filter(({ type }) => type !== 'text/html')) {
    if (message.text.length > MAX_PART) giveUp();
    else await read(part);
  }
  // HTML is fetched only when the plain parts gave nothing but white space, as it usually repeats
  // the same text.
  if (!message.text.trim()) {
    for (const part of parts.filter(({ type }) => type === 'text/html')) {
      if (html.length > MAX_PART) giveUp();
      else await read(part);
    }
    if (html) message.text = await textOfHtml(html);
  }
  // Done last, since the returned header usually follows the delivery status in a report. An id
  // that the status itself gave is kept.
  for (const report of message.dsn) report.originalMessageId ??= returnedId;
}

async function fetchPart(
  client: Pick<ImapFlow, 'fetchOne'>,
  uid: number,
  part: string,
): Promise<Buffer | undefined> {
  // One byte more than allowed is requested, so that the caller can tell a part that is too long
  // from one that just fits.
  const query = { bodyParts: [{ key: part, start: 0, maxLength: MAX_PART + 1 }] };
  const row = await client.fetchOne(String(uid), query, { uid: true });
  const found = (row || undefined)?.bodyParts;
  // The key may come back in another case than requested, such as "2.header" for "2.HEADER".
  return found?.get(part) ?? found?.get(part.toLowerCase()) ?? found?.get(part.toUpperCase());
}

/** The header fields by name, with broken lines joined. Most mail is judged by these alone. */
function fieldsOf(header?: Buffer): Map<string, string[]> {
  // A line that starts with a space or tab continues the one before: "Subject: a", then " b",
  // becomes "Subject: a b".
  const lines = (header?.toString() ?? '').replace(/\r?\n[ \t]+/g, ' ').split(/\r?\n/);
  const named = lines.filter((line) => line.indexOf(':') > 0);
  const name = (line: string) => line.slice(0, line.indexOf(':')).trim().toLowerCase();
  return new Map(
    [...Map.groupBy(named, name)].map(([key, all]) => [
      key,
      all.map((line) => line.slice(line.indexOf(':') + 1).trim()),
    ]),
  );
}
