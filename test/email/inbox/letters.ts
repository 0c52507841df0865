// E-mails like those with which people and mail servers answer ours.

export interface LetterOptions {
  from?: string;
  subject?: string;
  /** Headers in addition to the usual ones. */
  headers?: Record<string, string>;
  body?: string;
  /** Null: it has none. */
  messageId?: string | null;
}

let count = 0;

export function letter({
  from = 'Bob <bob@cafe.example>',
  subject = 'Re: Coffee',
  headers = {},
  body = 'Thanks, tell me more.',
  messageId = `<${++count}@cafe.example>`,
}: LetterOptions = {}): string {
  const all: Record<string, string> = {
    From: from,
    To: 'ada@shop.example',
    Subject: subject,
    Date: new Date().toUTCString(),
    ...(messageId ? { 'Message-ID': messageId } : {}),
    ...headers,
  };
  const lines = Object.entries(all).map(([name, value]) => `${name}: ${value}`);
  return `${lines.join('\r\n')}\r\n\r\n${body}\r\n`;
}

export const answerTo = (messageId: string, more: LetterOptions = {}) =>
  letter({ ...more, headers: { 'In-Reply-To': messageId, References: messageId, ...more.headers } });

interface ReturnedMail {
  messageId: string;
  to: string;
  status?: string;
  action?: string;
}

/** The answer of a mail server that could not deliver a mail, with this mail attached. */
export function bounce({ messageId, to, status = '5.1.1', action = 'failed' }: ReturnedMail): string {
  const part = (type: string, text: string) => `--part\r\nContent-Type: ${type}\r\n\r\n${text}\r\n`;
  return letter({
    from: 'MAILER-DAEMON@mx.cafe.example (Mail Delivery System)',
    subject: 'Undelivered Mail Returned to Sender',
    headers: { 'Content-Type': 'multipart/report; report-type=delivery-status; boundary=part' },
    body: [
      part('text/plain', 'Your mail could not be delivered.'),
      part(
        'message/delivery-status',
        `Reporting-MTA: dns; mx.cafe.example\r\n\r\nFinal-Recipient: rfc822; ${to}\r\nAction: ${action}\r\nStatus: ${status}`,
      ),
      part('message/rfc822', `Message-ID:\r\n ${messageId}\r\nSubject: Coffee\r\n\r\nunsubscribe`),
      '--part--',
    ].join(''),
  });
}
